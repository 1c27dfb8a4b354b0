// The program's frame: its window and menu, what the system hands to it from outside, and the requests
// that concern this computer rather than the library.

import path from 'node:path';
import type { Desktop, DeskWindow } from '../../desktop/desktop.ts';
import { errorMessage } from '../../shared/errors.ts';
import type { ManagedSettingsView } from '../../shared/requests/accounts.ts';
import type { Gate } from '../gate/gate.ts';
import { createSetupWindow } from './first-run/setup-window.ts';
import { createDeepLinks, findLinkArg, parseDeepLink } from './opening/deep-links.ts';
import { findOpenFileArg } from './opening/file-association.ts';
import { createFileOpener, type OpenFileDeps } from './opening/open-file.ts';
import { registerOsRequests } from './os-actions.ts';
import { serveAppScheme } from './pages/app-scheme.ts';
import { restrictFileRequests } from './pages/file-requests.ts';
import { type FrameServing, serveFrames } from './pages/frame-protocol.ts';
import { type Run, runFolders } from './run.ts';
import { registerAgreementRequests } from './settings/agreement.ts';
import { registerLogoRequests, type SanitizeImage } from './settings/branding-logo.ts';
import { type FavoritesDeps, registerFavoriteRequests } from './settings/favorites.ts';
import { registerPreferenceRequests } from './settings/preference-requests.ts';
import { type ReplaceShortcuts, registerShortcutRequests } from './settings/shortcut-requests.ts';
import { appMenu } from './window/app-menu.ts';
import { openFirstWindow } from './window/launch.ts';
import { createMainWindow } from './window/main-window.ts';
import { bringBack } from './window/window-placement.ts';

export interface ShellDeps
  extends FavoritesDeps,
    Pick<OpenFileDeps, 'idOfPackage'>,
    Pick<FrameServing, 'swapOver' | 'fileToShow'> {
  desktop: Desktop;
  run: Run;
  gate: Gate;
  frameRoots(): readonly string[];
  managedView(): ManagedSettingsView;
  serviceAddress(): string | null;
  replaceShortcuts: ReplaceShortcuts;
  sanitizeImage: SanitizeImage;
}

/**
 * Runs while the shell is being created, so the handlers are in place before any window opens. The
 * agreement's registration comes last only because its result, which holds `whenAgreed`, is handed
 * back.
 */
function registerRequests(deps: ShellDeps) {
  const { guardedHandle } = deps.gate;
  const folders = runFolders(deps.desktop.life);
  registerPreferenceRequests(guardedHandle, deps.preferences, deps.managedView);
  registerFavoriteRequests(guardedHandle, deps);
  registerShortcutRequests(guardedHandle, { ...deps, print: deps.run.print });
  registerLogoRequests(guardedHandle, folders.branding, deps.sanitizeImage);
  registerOsRequests(guardedHandle, deps);
  return registerAgreementRequests(guardedHandle, path.join(folders.userData, 'eula_acceptance.json'), deps.run);
}

function servePages({ desktop, run, frameRoots, swapOver, fileToShow }: ShellDeps): void {
  const folders = runFolders(desktop.life);
  const profile = desktop.profiles.standard;
  serveAppScheme(profile, folders.app, run.log);
  restrictFileRequests(profile, {}, run.log);
  // A function and not a value, so `frameRoots()` is asked again whenever the folders are needed.
  const frameFolders = () => ({ roots: frameRoots(), baseDir: folders.resources });
  serveFrames(profile, { folders: frameFolders, swapOver, fileToShow, print: run.print });
}

export type Shell = ReturnType<typeof createShell>;

/**
 * Puts the parts together and subscribes to the system's events at once, but opens no window: that
 * waits for `launch`. Events that come earlier are held or ignored, depending on their kind.
 */
export function createShell(deps: ShellDeps) {
  const { desktop, run } = deps;
  const mainWindow = createMainWindow({
    ...deps,
    getPreferences: deps.preferences.getPreferences,
    // `links` is declared below and itself needs `mainWindow`, so it may only be read inside this
    // callback. Passing `links.flushPending` directly would throw here.
    onLoaded: () => links.flushPending(),
  });
  const links = createDeepLinks(mainWindow);
  const files = createFileOpener(deps);
  const setupWindow = createSetupWindow({ ...deps, startApp });
  const windowListeners: ((window: DeskWindow) => void)[] = [];
  // Until the first launch the library is still being prepared: no window may open and no file be looked up in it.
  const firstLaunch = Promise.withResolvers<void>();
  // A plain flag beside the promise, because `activate` has to decide at once and cannot wait.
  let hasLaunched = false;
  const { whenAgreed } = registerRequests(deps);

  // Does nothing more when a main window could be raised, so repeated calls do not open a second
  // one. Listeners run synchronously, in the order they were added, for each newly opened window.
  function startApp(): void {
    if (mainWindow.raise()) return;
    run.log('[startApp] creating main window + loading renderer');
    const window = mainWindow.open();
    for (const listener of windowListeners) listener(window);
  }

  // May run more than once: `activate` calls it again when no window is left. Resolving the
  // promise a second time has no effect, and the first window is then chosen anew.
  function launch(): void {
    hasLaunched = true;
    firstLaunch.resolve();
    desktop.menu.install(appMenu(desktop.life.name, run.platform, { open: activate, showWalkthrough }));
    openFirstWindow({ ...deps, setupWindow, startApp });
  }

  // Brings back what is there, in order: the main window, the setup window, or else a new launch.
  // Before the first launch it opens nothing.
  function activate(): void {
    const window = mainWindow.current();
    // Gives a page that was left crashed another try, now that the user has come back.
    mainWindow.revive();
    if (window) bringBack(window, desktop.screens);
    else if (hasLaunched && !setupWindow.raise()) launch();
  }

  function showWalkthrough(): void {
    mainWindow.send('show-walkthrough');
    mainWindow.raise();
  }

  const openLink = (url: string) => links.dispatch(parseDeepLink(url));

  // Waits for the first launch, so a file opened early is looked up once the library is ready. A
  // failed lookup is only logged. The link found goes the same way as one from the system, so it
  // too waits for the page to load.
  function openFile(file: string): void {
    firstLaunch.promise
      .then(() => files.linkFor(file))
      .then(links.dispatch, (error) => run.log(`[open-file] failed: ${errorMessage(error)}`));
  }

  /** A link wins over a file. */
  function openArguments(args: readonly string[], workingFolder: string): void {
    const link = findLinkArg(args);
    // A file is searched for only when there is no link. Relative names are resolved against the
    // folder of the start that passed them, not this program's own.
    const file = link === null ? findOpenFileArg(args, workingFolder) : null;
    if (link !== null) openLink(link);
    if (file !== null) openFile(file);
  }

  desktop.life.on('activated', activate);
  desktop.life.on('linkOpened', openLink);
  desktop.life.on('fileOpened', openFile);
  // The window is brought up first, even when the second start carries no link or file. Before the
  // launch `activate` does nothing, yet the arguments are still taken and wait for their turn.
  desktop.life.on('secondStart', (args, workingFolder) => {
    activate();
    openArguments(args, workingFolder);
  });

  return {
    send: mainWindow.send,
    mainWindow: mainWindow.current,
    hasUnsavedWork: mainWindow.hasUnsavedWork,
    editsWereGivenUp: mainWindow.editsWereGivenUp,
    looseOpenPath: files.looseOpenPath,
    // Left for the caller to run: creating the shell does not serve any pages by itself.
    servePages: () => servePages(deps),
    launch,
    startApp,
    openArguments,
    whenAgreed,
    /** Tells of every main window, right after it was made. */
    onMainWindow: (listener: (window: DeskWindow) => void): void => void windowListeners.push(listener),
  };
}
