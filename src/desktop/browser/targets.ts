// Opens the browser's pages ("targets"), one at a time, and closes every page that we did not open.

import type { Protocol } from 'devtools-protocol';
import { codedError } from '../../shared/errors.ts';
import { createQueue } from '../../shared/queue.ts';
import type { Size } from '../desktop.ts';
import { createEmitter, type Emitter } from '../emitter.ts';
import { within } from '../within.ts';
import { askForBareWindow } from './bare-window.ts';
import type { DevTools, Session } from './devtools.ts';
import type { BrowserSetup } from './switches.ts';

export interface TargetEvents {
  crashed: [reason: string];
  closed: [];
}

export interface Target {
  /** Also the id of its top frame. */
  id: string;
  /** The empty page with which it opens. */
  firstUrl: string;
  session: Session;
  browser: Session;
  on: Emitter<TargetEvents>['on'];
  close(): void;
}

export interface TargetWish {
  /** Without it the page gets no window. */
  window?: Size & { emptyPage: string };
  browserContextId?: string;
}

export interface Targets {
  open(wish: TargetWish): Promise<Target>;
}

const WINDOW_WAIT_MS = 60_000;

export function createTargets(setup: BrowserSetup, devTools: DevTools, ended: Promise<string>): Targets {
  const { browser } = devTools;
  // Pages that we opened and that still live, each with the emitter through which its Target
  // reports.
  const ours = new Map<string, Emitter<TargetEvents>>();
  // Pages seen but not known to be ours. While a page is opening they are spared, since one of
  // them may be the one we wait for.
  const strangers = new Set<string>();
  let opening: (PromiseWithResolvers<string> & { url: string }) | null = null;
  const inTurn = createQueue();

  // Hears of new pages and of changed addresses, because a page may get the awaited address only
  // after it was created. Our own pages are skipped, so they may navigate freely.
  function notice({ targetInfo: { targetId, type, url } }: { targetInfo: Protocol.Target.TargetInfo }): void {
    if (type !== 'page' || ours.has(targetId) || url.startsWith('devtools:')) return;
    strangers.add(targetId);
    if (!opening) closeStrangers();
    else if (url === opening.url) opening.resolve(targetId);
  }

  function closeStrangers(): void {
    // The page just opened can be in this set too, noted before its id was known to be ours.
    for (const targetId of strangers) if (!ours.has(targetId)) browser.post('Target.closeTarget', { targetId });
    strangers.clear();
  }

  // Removes the page before telling its listeners, so a second call for the same id emits nothing.
  function forget(targetId: string): void {
    const events = ours.get(targetId);
    ours.delete(targetId);
    events?.emit('closed');
  }

  // Here no command returns the id: the window is recognised by its address in notice. If the
  // browser ends first the race gives null, and then, as after the time limit, the request is
  // called off.
  async function openBareWindow(url: string, appeared: Promise<string>): Promise<string> {
    const asked = askForBareWindow(setup, url);
    const outcome = Promise.race([appeared, ended.then(() => null)]);
    const targetId = (await within(WINDOW_WAIT_MS, outcome)) && (await outcome);
    if (targetId) return targetId;
    void asked.then((callOff) => callOff());
    throw codedError('NO_WINDOW', 'The browser opened no window.');
  }

  async function create({ window, browserContextId }: TargetWish, url: string, appeared: Promise<string>) {
    if (window && setup.kind === 'screen') return openBareWindow(url, appeared);
    const shape = window
      ? { newWindow: true, width: window.width, height: window.height }
      : { hidden: true, background: true };
    return (await browser.send('Target.createTarget', { url, ...shape, browserContextId })).targetId;
  }

  async function open(wish: TargetWish): Promise<Target> {
    const events = createEmitter<TargetEvents>();
    const firstUrl = wish.window?.emptyPage ?? 'about:blank';
    // Has to be set before the page is asked for, or notice would take the new page for a stranger
    // and close it.
    opening = { ...Promise.withResolvers<string>(), url: firstUrl };
    try {
      const targetId = await create(wish, firstUrl, opening.promise);
      // Filed before attaching, so that a crash or a closing meanwhile already finds the emitter.
      ours.set(targetId, events);
      const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true });
      const close = () => browser.post('Target.closeTarget', { targetId });
      return { id: targetId, firstUrl, session: devTools.session(sessionId), browser, on: events.on, close };
    } finally {
      // The order counts: with nothing opening any more, the strangers gathered meanwhile can be
      // closed, also after a failure.
      opening = null;
      closeStrangers();
    }
  }

  browser.on('Target.targetCreated', notice);
  browser.on('Target.targetInfoChanged', notice);
  browser.on('Target.targetDestroyed', ({ targetId }) => forget(targetId));
  browser.on('Target.targetCrashed', ({ targetId, status }) => {
    ours.get(targetId)?.emit('crashed', status === 'normal' ? 'clean-exit' : status);
  });
  // When the whole browser ends, no event comes for the single pages, so each is told here: first
  // that it crashed, then that it closed.
  void ended.then(() => {
    for (const [targetId, events] of ours) {
      events.emit('crashed', 'browser-gone');
      forget(targetId);
    }
  });

  // There is one place for the page being opened, so a second wish at the same time would
  // overwrite the first one's address and promise.
  return { open: (wish) => inTurn(() => open(wish)) };
}
