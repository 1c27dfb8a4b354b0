// The two browsers of a run: the one on the screen, and the one backstage, which starts with its first page.

import path from 'node:path';
import { codedError } from '../../shared/errors.ts';
import { findBrowser } from '../find-browser.ts';
import type { ProfileHost } from '../pages/profile.ts';
import { within } from '../within.ts';
import { type Browser, startBrowser } from './browser.ts';
import type { BrowserSetup } from './switches.ts';
import type { Target, TargetWish } from './targets.ts';

export interface Browsers {
  /** Starts it when asked for the first time. */
  onScreen(): Promise<Browser>;
  openOnScreen(window: TargetWish['window']): Promise<Target>;
  openBackstage(profile: ProfileHost, window: TargetWish['window']): Promise<Target>;
  close(): Promise<void>;
}

interface Backstage {
  browser: Browser;
  contexts: Map<ProfileHost, Promise<string>>;
  /** Settles when it has ended, and the next page would start another. */
  forgotten: Promise<void>;
  /** The browser opens a page without a window only while it has one with a window. */
  standingPage?: Promise<Target>;
}

export const SCREEN_BROWSER_FOLDER = 'browser';
const DYING_MS = 5000;
const STANDING_WINDOW = { width: 100, height: 100, emptyPage: 'about:blank' };

export function createBrowsers(deps: {
  name: string;
  userData: string;
  env: NodeJS.ProcessEnv;
  standard: ProfileHost;
}): Browsers {
  const { name, env } = deps;
  let screen: Promise<Browser> | undefined;
  let backstage: Promise<Backstage> | undefined;
  let closed = false;

  async function start(kind: BrowserSetup['kind'], folderName: string, devToolsPort: boolean): Promise<Browser> {
    if (closed) throw codedError('QUITTING', 'The program is ending.');
    const program = findBrowser({ env });
    if (!program) {
      const named =
        env.OSTREL_BROWSER && `OSTREL_BROWSER names ${env.OSTREL_BROWSER}, which is no program. Name another,`;
      const sentence = named
        ? `${named} or leave it out.`
        : `${name} needs Chromium, Chrome or Edge. Install one and start again.`;
      throw codedError('NO_BROWSER', sentence);
    }
    const proxy = (await deps.standard.server()).address;
    const folder = path.join(deps.userData, folderName);
    const browser = await startBrowser({ program, name, folder, proxy, kind, devToolsPort, env });
    browser.session.post('Browser.setDownloadBehavior', { behavior: 'deny' });
    return browser;
  }

  function onScreen(): Promise<Browser> {
    screen ??= start(
      env.OSTREL_HEADLESS === '1' ? 'headless' : 'screen',
      SCREEN_BROWSER_FOLDER,
      env.OSTREL_DEVTOOLS === '1',
    );
    return screen;
  }

  /** Its death costs the pages in it, no more: the next page starts another. */
  function startBackstage(): Promise<Backstage> {
    const forget = () => {
      backstage = undefined;
    };
    const started = start('backstage', 'browser-backstage', false);
    started.catch(forget);
    return started.then((browser) => ({ browser, contexts: new Map(), forgotten: browser.ended.then(forget) }));
  }

  async function openBackstage(profile: ProfileHost, window: TargetWish['window'], isFirstTry = true): Promise<Target> {
    backstage ??= startBackstage();
    const stage = await backstage;
    const { browser, contexts, forgotten } = stage;
    try {
      const context = contexts.get(profile) ?? createContext(browser, profile);
      contexts.set(profile, context);
      const browserContextId = await context;
      if (profile.permissionsRefused) await refusePermissions(browser, browserContextId);
      if (!window) {
        stage.standingPage ??= browser.open({ window: STANDING_WINDOW });
        await stage.standingPage;
      }
      return await browser.open({ window, browserContextId });
    } catch (error) {
      // Whoever replaces a lost page at once can get here before the browser's own end is known.
      if (isFirstTry && (await within(DYING_MS, forgotten))) return openBackstage(profile, window, false);
      throw error;
    }
  }

  return {
    onScreen,
    async openOnScreen(window) {
      const browser = await onScreen();
      if (deps.standard.permissionsRefused) await refusePermissions(browser);
      return browser.open({ window });
    },
    openBackstage,
    async close() {
      closed = true;
      await Promise.allSettled([screen?.then((it) => it.close()), backstage?.then((it) => it.browser.close())]);
    },
  };
}

/** Storage of its own, kept in memory, behind the profile's own page server. */
async function createContext({ session }: Browser, profile: ProfileHost): Promise<string> {
  const proxy = { proxyServer: (await profile.server()).address, proxyBypassList: '<-loopback>' };
  const { browserContextId } = await session.send('Target.createBrowserContext', proxy);
  session.post('Browser.setDownloadBehavior', { behavior: 'deny', browserContextId });
  return browserContextId;
}

/** Granting none refuses all the others. */
function refusePermissions({ session }: Browser, browserContextId?: string): Promise<void> {
  return session.send('Browser.grantPermissions', { permissions: [], browserContextId });
}
