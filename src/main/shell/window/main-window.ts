// The one main window: made hidden, registered and hardened before its page loads, shown when it has something to show.

import path from 'node:path';
import type { Desktop, DeskWindow, WindowSpec } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf } from '../../../shared/plain.ts';
import { appearanceOf, type Preferences } from '../../../shared/preferences.ts';
import type { Gate } from '../../gate/gate.ts';
import type { SendEvent } from '../../gate/handle.ts';
import { APP_SCHEME, RENDERER_INDEX_URL } from '../pages/app-scheme.ts';
import { hardenNavigation } from '../pages/navigation.ts';
import { afterViewStateMove } from '../pages/page-storage/view-state-move.ts';
import { isRendererAsset, isRendererPage } from '../pages/trusted-pages.ts';
import type { Run } from '../run.ts';
import { attachUnsavedQuitGuard, type QuitGuard } from './quit-guard.ts';
import { keepCaptionPinned, titleBarFor } from './title-bar.ts';

/** A page that crashes again this soon after it was brought back would only do so for ever. */
const CRASH_LOOP_MS = 10_000;

export interface MainWindowDeps {
  desktop: Desktop;
  run: Run;
  gate: Gate;
  getPreferences(): Preferences;
  /** The page has finished loading: the first time, and after every reload. */
  onLoaded(): void;
}

function windowFor({ life }: Desktop, platform: NodeJS.Platform, isDark: boolean): WindowSpec {
  const appFolder = life.folder('app');
  return {
    width: 1280,
    height: 840,
    minSize: { width: 900, height: 600 },
    title: 'Ostrel',
    visible: false,
    titleBar: titleBarFor(platform, isDark),
    scheme: APP_SCHEME.name,
    page: { bridge: path.join(appFolder, 'dist', 'preload', 'main-window.js'), devTools: !life.packaged },
  };
}

/**
 * The window has no way to reload by hand, so a crashed page would otherwise stay dead until the next start. Answers the
 * function that loads a page again which was given up.
 */
function reloadAfterCrash(window: DeskWindow, load: () => void, { clock, log }: Run): () => void {
  let lastCrash = Number.NEGATIVE_INFINITY;
  let isGivenUp = false;
  window.page.on('gone', (reason) => {
    if (reason === 'clean-exit' || window.destroyed) return;
    const keepsCrashing = clock.elapsed() - lastCrash < CRASH_LOOP_MS;
    lastCrash = clock.elapsed();
    log(`[startApp] the page is gone (${reason}); ${keepsCrashing ? 'not loading' : 'loading'} it again`);
    isGivenUp = keepsCrashing;
    if (!keepsCrashing) load();
  });
  return () => {
    if (isGivenUp) load();
    isGivenUp = false;
  };
}

interface Opened {
  window: DeskWindow;
  quitGuard: QuitGuard;
  applyTheme(isDark: boolean): boolean;
  revive(): void;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

export function createMainWindow(deps: MainWindowDeps) {
  const { desktop, run, gate } = deps;
  let opened: Opened | null = null;
  const current = (): DeskWindow | null => (opened && !opened.window.destroyed ? opened.window : null);

  function startsDark(): boolean {
    const appearance = appearanceOf(deps.getPreferences());
    return appearance === 'system' ? desktop.screens.darkColours() : appearance === 'dark';
  }

  function open(): DeskWindow {
    const isDark = run.platform === 'win32' && startsDark();
    const window = desktop.windows.open(windowFor(desktop, run.platform, isDark));
    gate.windows.register(window, { surface: 'app', isTrustedUrl: isRendererPage });
    hardenNavigation(window.page, {
      isTrustedPage: isRendererPage,
      isAppAsset: isRendererAsset,
      openExternal: (url) => desktop.system.openUrl(url),
      log: run.log,
    });
    window.on('readyToShow', raise);
    window.page.on('loaded', deps.onLoaded);

    const load = () =>
      void window.page.load(RENDERER_INDEX_URL).catch((error) => {
        run.log(`[startApp] ${errorMessage(error)}`);
        // A window that stays hidden for ever would hold the lock with nothing to close.
        raise();
      });
    opened = {
      window,
      quitGuard: attachUnsavedQuitGuard(window, desktop.prompts),
      applyTheme: keepCaptionPinned(window, run.platform, isDark),
      revive: reloadAfterCrash(window, load, run),
    };
    afterViewStateMove(window.page, desktop, run, load);
    return window;
  }

  /** False when there is no window to raise. */
  function raise(): boolean {
    const window = current();
    if (window?.minimised) window.restore();
    window?.show();
    window?.focus();
    return window !== null;
  }

  const send: SendEvent = (event, ...payload) => {
    try {
      current()?.page.send(event, ...payload);
    } catch {
      // The page is gone; its successor asks for everything anew.
    }
  };

  gate.guardedOn('unsaved-state', (_, hasUnsaved) => opened?.quitGuard.noteUnsaved(Boolean(hasUnsaved)));
  gate.guardedOn('quit-unsaved-decision', (_, decision) => opened?.quitGuard.noteDecision(decision));
  gate.guardedHandle('titlebar-set-theme', (_, payload) => ({
    ok: true,
    applied: opened?.applyTheme(fieldsOf(payload).theme === 'dark') ?? false,
  }));

  return {
    current,
    open,
    raise,
    /** The user asks for the window again: a page that kept crashing gets another try. */
    revive: () => current() && opened?.revive(),
    send,
    hasUnsavedWork: () => opened?.quitGuard.hasUnsavedWork() ?? false,
    editsWereGivenUp: () => opened?.quitGuard.editsWereGivenUp() ?? false,
  };
}
