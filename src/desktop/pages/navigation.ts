// Loads a page and decides where its frames may go. Every document request is held until the program has had its
// say; a refused one is aborted, which leaves the frame as it was.

import type { Protocol } from 'devtools-protocol';
import { codedError } from '../../shared/errors.ts';
import { loadableUrl, programUrl } from '../../shared/page-address.ts';
import type { Target } from '../browser/targets.ts';
import type { NavigationAsked } from '../desktop.ts';
import type { PageServer } from './page-server.ts';
import type { ProfileHost } from './profile.ts';

/** Stands for the loader of a page that has yet to begin anew. */
const NEXT = '';

export interface Navigation {
  installed: Promise<unknown>;
  load(url: string): Promise<void>;
  reload(): void;
  /** True from the start of a navigation until its request: the time in which it asks the page to unload. */
  readonly leaving: boolean;
}

export function controlNavigation(deps: {
  target: Target;
  profile: ProfileHost;
  login: PageServer['login'];
  isStopped(ask: Omit<NavigationAsked, 'stop'>): boolean;
  onDocument(): void;
  onLoaded(): void;
}): Navigation {
  const { target, profile } = deps;
  const { session } = target;
  let started = false;
  let leaving = false;
  /** The next request of the top frame is the program's own wish, about which nobody is asked. */
  let ownWish = false;
  let shown: Protocol.Page.Frame | null = null;
  let loadedId = '';
  let awaited: { loaderId: string; done: PromiseWithResolvers<void> } | null = null;

  function mayPass({ request, frameId, resourceType, redirectedRequestId }: Protocol.Fetch.RequestPausedEvent) {
    const url = programUrl(request.url + (request.urlFragment ?? ''));
    if (resourceType !== 'Document')
      return profile.allows({ url, type: 'other', typeName: resourceType.toLowerCase() });
    const topFrame = frameId === target.id;
    if (topFrame && !shown && request.url === target.firstUrl) return true;
    const unasked = topFrame && ownWish;
    if (topFrame) leaving = ownWish = false;
    const kind = redirectedRequestId ? 'redirect' : 'navigation';
    if (!unasked && deps.isStopped({ url, kind, topFrame })) return false;
    const type = topFrame ? 'mainFrame' : 'subFrame';
    return profile.allows({ url, type, typeName: type }) && !/^https?:/.test(url);
  }

  function failLoad(why: string): void {
    awaited?.done.reject(codedError('LOAD_FAILED', `The page did not load (${why}).`));
    awaited = null;
  }

  function reload(): void {
    ownWish = true;
    session.post('Page.reload', {});
  }

  session.on('Fetch.requestPaused', (paused) => {
    const { requestId } = paused;
    if (mayPass(paused)) session.post('Fetch.continueRequest', { requestId });
    else session.post('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
  });
  session.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    const authChallengeResponse: Protocol.Fetch.AuthChallengeResponse =
      authChallenge.source === 'Proxy' ? { response: 'ProvideCredentials', ...deps.login } : { response: 'CancelAuth' };
    session.post('Fetch.continueWithAuth', { requestId, authChallengeResponse });
  });
  // The browser itself refuses a file to a served page; the filter still hears of the attempt.
  session.on('Log.entryAdded', ({ entry }) => {
    const url = /^Not allowed to load local resource: (file:.*)/.exec(entry.text)?.[1];
    if (url) profile.allows({ url, type: 'other', typeName: 'other' });
  });
  session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === target.id && !/sameDocument/i.test(navigationType)) leaving = true;
  });
  session.on('Page.frameStoppedLoading', ({ frameId }) => {
    if (frameId !== target.id || ownWish) return;
    leaving = false;
    // Until a page is painted, Escape passes it by, and makes the browser stop loading it.
    if (awaited && awaited.loaderId === shown?.loaderId && awaited.loaderId !== loadedId) {
      awaited.loaderId = NEXT;
      reload();
    }
  });
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== target.id || !started || frame.url === target.firstUrl) return;
    leaving = ownWish = false;
    shown = frame;
    if (awaited?.loaderId === NEXT) awaited.loaderId = frame.loaderId;
    if (awaited && awaited.loaderId !== frame.loaderId) failLoad('it went elsewhere');
    deps.onDocument();
  });
  session.on('Page.loadEventFired', () => {
    if (!shown || shown.unreachableUrl) return;
    loadedId = shown.loaderId;
    // Otherwise the mouse's back button would lead to the empty page.
    session.post('Page.resetNavigationHistory');
    deps.onLoaded();
    if (awaited?.loaderId === loadedId) awaited.done.resolve();
  });
  target.on('crashed', failLoad);
  target.on('closed', () => failLoad('closed'));

  return {
    installed: Promise.all([
      session.send('Log.enable'),
      session.send('Fetch.enable', {
        handleAuthRequests: true,
        patterns: [{ resourceType: 'Document' }, { urlPattern: 'file:*' }],
      }),
    ]),
    get leaving() {
      return leaving;
    },
    async load(url) {
      failLoad('another load began');
      started = ownWish = true;
      const { loaderId, errorText } = await session.send('Page.navigate', { url: loadableUrl(url) }).finally(() => {
        leaving = ownWish = false;
      });
      if (errorText) throw codedError('LOAD_FAILED', `The page did not load (${errorText}).`);
      if (!loaderId || loaderId === loadedId) return;
      awaited = { loaderId, done: Promise.withResolvers() };
      await awaited.done.promise;
    },
    reload,
  };
}
