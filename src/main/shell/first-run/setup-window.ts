// The wizard that leads a Mac's user through the permissions, and the requests that only its page may make.

import path from 'node:path';
import type { Desktop, DeskWindow } from '../../../desktop/desktop.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { Gate } from '../../gate/gate.ts';
import { APP_SCHEME, SETUP_ORIGIN } from '../pages/app-scheme.ts';
import { hardenNavigation } from '../pages/navigation.ts';
import { isSchemePage } from '../pages/trusted-pages.ts';
import { type Run, runFolders } from '../run.ts';
import { bringBack } from '../window/window-placement.ts';
import { createPermissions } from './permissions.ts';
import { writeSetupComplete } from './setup-flag.ts';

const SETUP_PAGE = 'setup.html';
const PRIVACY_SETTINGS = 'x-apple.systempreferences:com.apple.preference.security';
const PANES = new Map<unknown, string>([
  ['screenRecording', 'Privacy_ScreenCapture'],
  ['accessibility', 'Privacy_Accessibility'],
]);

interface SetupDeps {
  desktop: Desktop;
  run: Run;
  gate: Gate;
  startApp(): void;
}

export type SetupWindow = ReturnType<typeof createSetupWindow>;

const isSetupPage = (address: string) => isSchemePage(address, SETUP_ORIGIN, SETUP_PAGE);

function openWindow({ desktop, run, gate }: SetupDeps): DeskWindow {
  const window = desktop.windows.open({
    width: 920,
    height: 760,
    resizable: false,
    title: 'Ostrel — Setup',
    titleBar: { kind: 'insetButtons', at: { x: 12, y: 8 } },
    scheme: APP_SCHEME.name,
    page: { bridge: path.join(desktop.life.folder('app'), 'dist', 'preload', 'setup-window.js') },
  });
  gate.windows.register(window, { surface: 'setup', isTrustedUrl: isSetupPage });
  hardenNavigation(window.page, {
    isTrustedPage: isSetupPage,
    openExternal: (url) => desktop.system.openUrl(url),
    log: run.log,
  });
  window.page.load(`${SETUP_ORIGIN}/${SETUP_PAGE}`).catch((error) => run.log(`[setup] ${errorMessage(error)}`));
  return window;
}

function registerSetupRequests({ desktop, run, gate, startApp }: SetupDeps, closeWindow: () => void): void {
  const { guardedHandle } = gate;
  const { life, system } = desktop;
  const folders = runFolders(life);
  const permissions = createPermissions(system, folders, run);
  const complete = (reason: string) => writeSetupComplete(folders.userData, `ipc: ${reason}`, run);

  gate.guardedOn('open-privacy-settings', (_, pane) => {
    if (PANES.has(pane)) system.openUrl(`${PRIVACY_SETTINGS}?${PANES.get(pane)}`).catch(() => {});
  });

  guardedHandle('engage-screen-capture-permission', () => {
    run.log('[ipc] engage-screen-capture-permission (firing screencapture warmup → OS prompt)');
    void permissions.engageScreenCapturePermission();
    return { ok: true };
  });
  guardedHandle('check-screen-recording-status', () => {
    const status = permissions.checkScreenRecordingStatus();
    run.log(`[ipc] check-screen-recording-status → ${status}`);
    if (status === 'granted') complete('screen-recording granted');
    return { ok: true, status };
  });

  guardedHandle('engage-accessibility-permission', () => {
    permissions.engageAccessibilityPermission();
    return { ok: true };
  });
  guardedHandle('check-accessibility-status', () => ({ ok: true, status: permissions.checkAccessibilityStatus() }));

  guardedHandle('engage-apple-events-permission', async () => {
    const granted = await permissions.engageAppleEventsPermission();
    return { ok: true, granted, status: await permissions.checkAppleEventsStatus() };
  });
  guardedHandle('check-apple-events-status', async () => ({
    ok: true,
    status: await permissions.checkAppleEventsStatus(),
  }));

  guardedHandle('continue-to-app', () => {
    run.log('[ipc] continue-to-app → write flag, close setup window, startApp()');
    complete('continue-to-app');
    // In this order: closing the last window ends the program.
    startApp();
    closeWindow();
    return undefined;
  });
  guardedHandle('relaunch-app', () => {
    run.log('[ipc] relaunch-app → write flag, release singleton lock, relaunch + exit');
    complete('relaunch-app');
    life.releaseLock();
    life.startAgainAfterEnd();
    return life.endNow(0);
  });
}

export function createSetupWindow(deps: SetupDeps) {
  let window: DeskWindow | null = null;
  registerSetupRequests(deps, () => window?.close());

  /** False when it is not open. */
  function raise(): boolean {
    if (!window || window.destroyed) return false;
    bringBack(window, deps.desktop.screens);
    return true;
  }

  return {
    raise,
    open(): void {
      if (!raise()) window = openWindow(deps);
    },
  };
}
