// What the page does when the main process or the window has news. The subscriptions last as long as the page.

import { watchStore } from '../state/store.ts';
import { refreshAuth, sessionEnded, watchTerms } from './account.ts';
import type { App } from './app.ts';
import { followBlurs } from './blur/follow.ts';
import { followCapture } from './capture/follow.ts';
import { followDuplicates } from './duplicates.ts';
import { openAfterDownload, saveWhatFailed, watchOpenSop } from './edit.ts';
import { greetNewUser, showIntro } from './intro.ts';
import { watchKeepDownloaded } from './keep-downloaded.ts';
import { quitWithUnsaved } from './leave.ts';
import { refreshUnlessEditing } from './library.ts';
import { followLink } from './links.ts';
import { followProcessDownloads, followProcessMembers } from './process/open.ts';
import { followReview } from './review/hall.ts';
import { loadSettings, saveSettings } from './settings.ts';
import { isExporting } from './under-way.ts';
import { followUpdates } from './updates.ts';
import { followVideoImport } from './video.ts';

/**
 * With 1000, a focus 600 ms after the last check is skipped, and one exactly 1000 ms after it
 * checks again.
 */
const FOCUS_CHECK_MS = 1000;

/**
 * Shared by library news and finished downloads. Until the session is verified it does nothing at
 * all, so a failed save is not retried then either; `saveWhatFailed` acts only on the status
 * 'save-error'.
 */
function libraryChanged(app: App) {
  if (app.stores.session.get().authState !== 'authenticated-verified') return;
  refreshUnlessEditing(app);
  app.stores.reader.reload();
  saveWhatFailed(app);
}

function followMainProcess(app: App) {
  const { bridge } = app;
  const { library } = app.stores;
  bridge.onDeepLink((link) => void followLink(app, link));
  bridge.onLibraryChanged(() => libraryChanged(app));
  bridge.onLibraryCapabilitiesChanged((capabilities) => {
    app.latest('capabilities');
    library.setCapabilities(capabilities);
  });
  bridge.onDocumentHydrating(({ slug }) => library.setHydrating(slug));
  // A silent download leaves the hydrating mark alone, but still counts as a library change. Its
  // slug may be an id or a file stem: 'vat' also matches a listed 'vat.json', and an Edit waiting
  // for that SOP then goes on.
  bridge.onDocumentHydrated(({ slug, silent }) => {
    if (!silent) library.setHydrating(null);
    libraryChanged(app);
    void openAfterDownload(app, slug);
  });
  bridge.onLibraryMarkerDownload(({ active }) => app.stores.overlays.setLibraryDownloading(active));
  // Passed without its object, so `setLibraryMove` must not rely on `this`.
  bridge.onLibraryMoveProgress(app.stores.overlays.setLibraryMove);
  bridge.onShowWalkthrough(() => void showIntro(app));
  bridge.onManagedSettingsChanged(() => void loadSettings(app));
  bridge.onOrgPickerChanged(() => void refreshAuth(app));
  bridge.onAuthRequired(() => sessionEnded(app));
  bridge.onAuthError(({ code }) => {
    if (code === 429) app.toast('Slow down — rate limit reached. Try again in a minute.');
  });
  // With a total of 3, the news for 1 and 2 show a toast and the last shows none.
  bridge.onImagePrepProgress(({ done, total }) => {
    // An export from this window has a dialog that says so.
    if (done < total && !isExporting(app)) app.toast(`Preparing images: ${done} of ${total}`);
  });
  bridge.onConfirmQuitUnsaved(() => void quitWithUnsaved(app));
}

function followWindow(app: App, window: EventTarget) {
  // Minus infinity makes the first focus pass the check, however early it comes.
  let checkedAt = Number.NEGATIVE_INFINITY;
  window.addEventListener('focus', () => {
    if (app.clock.elapsed() - checkedAt < FOCUS_CHECK_MS) return;
    // Set before the refresh is sent, so a slow reply does not let a second focus through early.
    checkedAt = app.clock.elapsed();
    void refreshAuth(app);
  });
  window.addEventListener('pagehide', () => {
    void saveSettings(app);
    app.stores.dialogs.cancelQuestions();
  });
}

/**
 * Call it once per page: it hands back nothing to unsubscribe with, and a second call would handle
 * each piece of news twice. The window is a parameter, so a bare `EventTarget` will do in tests.
 */
export function startEvents(app: App, window: EventTarget) {
  followMainProcess(app);
  followWindow(app, window);
  followUpdates(app);
  followDuplicates(app);
  void greetNewUser(app);
  watchTerms(app);
  followCapture(app);
  followVideoImport(app);
  followBlurs(app);
  // The selector gives a boolean, so a move between two signed-in states leaves the overlays open.
  watchStore(app.stores.session, ({ authState }) => authState === 'unauthenticated', app.stores.overlays.closeAll);
  watchOpenSop(app);
  watchKeepDownloaded(app);
  followProcessDownloads(app);
  followProcessMembers(app);
  followReview(app);
}
