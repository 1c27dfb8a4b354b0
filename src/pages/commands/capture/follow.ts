// Keeps the page in step with the capture session of the main process, for as long as the page lives.

import { type CaptureMode, readCaptureMode } from '../../../shared/capture.ts';
import type { Cancel } from '../../../shared/clock.ts';
import { withCurrentOrder } from '../../rules/capture/draft.ts';
import { frameKey, frameKeysIn } from '../../rules/capture/staged-order.ts';
import { isReady } from '../../rules/gates.ts';
import { watchStore } from '../../state/store.ts';
import type { App } from '../app.ts';
import { leavePlace } from '../leave.ts';
import { outdateStatus, refreshFrames } from './frames.ts';
import { captureRestoreOnStart, restoreTyped } from './restore.ts';
import { watchTyped } from './typed.ts';

const POLL_MS = 1500;
const FAILURE_MS = 8000;
const ignore = () => {};

/** The page's own starts are announced too, before their reply; in their turn they are known already. */
async function sessionStarted(app: App, sessionId: string, mode: CaptureMode): Promise<void> {
  const { capture, places, openSop, process, session, library } = app.stores;
  const isKnown = async () => capture.get().sessionActive && capture.get().sessionId === sessionId;
  if (await capture.inTurn(isKnown)) return;
  if (!isReady(session.get()) || !library.get().rights.create) return void (await app.captureBridge.stopSession());

  // Whoever is writing is not thrown out of it: the session bar appears above their work.
  const isWorking = openSop.get().activeId !== null || process.get().edit || places.get().aiProcess !== null;
  if (capture.get().captureMode === 'file') capture.setCaptureMode('screenshot');
  if (!isWorking && (await leavePlace(app))) {
    app.stores.overlays.close();
    places.showScreen('sop');
  }
  // The shortcut may have taken up screenshots that waited, and those have their places in a draft.
  const status = await app.bridge.captureStatus().catch(() => null);
  if (status?.ok && !status.active) return;
  outdateStatus(app);
  capture.sessionRuns(sessionId, mode, status?.ok && status.session_id === sessionId ? status.frames : []);
}

function pollWhileActive(app: App): void {
  let cancel: Cancel = ignore;
  function poll() {
    cancel = app.clock.after(POLL_MS, poll);
    void refreshFrames(app);
  }
  watchStore(
    app.stores.capture,
    ({ sessionActive }) => sessionActive,
    (isActive) => {
      cancel();
      if (isActive) cancel = app.clock.after(POLL_MS, poll);
    },
  );
}

function keepDraftOrder({ stores: { capture, places } }: App): void {
  function keep() {
    const draft = places.get().aiProcess;
    const { sessionActive, frames } = capture.get();
    // A draft that was kept for later shows before its session is back, and its screenshots hold their places.
    const isAwaited = !sessionActive && frames.length === 0;
    const current = draft && withCurrentOrder(draft, isAwaited ? frameKeysIn(draft.order) : frames.map(frameKey));
    if (current && current !== draft) places.changeDraft(() => current);
  }
  watchStore(places, ({ aiProcess }) => aiProcess, keep);
  watchStore(capture, ({ frames }) => frames, keep);
}

function followModes({ stores: { capture, settings }, captureBridge }: App): void {
  // The page before a reload may have switched the shortcuts off.
  captureBridge.setUiCaptureMode(capture.get().captureMode).catch(ignore);
  watchStore(
    settings,
    ({ prefs }) => prefs.defaultCaptureMode,
    (mode) => capture.setCaptureType(readCaptureMode(mode)),
  );
  watchStore(
    capture,
    ({ captureType }) => captureType,
    (type) => captureBridge.setCaptureMode(type).catch(ignore),
  );
  watchStore(
    capture,
    ({ captureMode }) => captureMode,
    (mode) => captureBridge.setUiCaptureMode(mode).catch(ignore),
  );
}

/** Behind a gate nobody would see the session. */
function followGates(app: App): void {
  let hasRestored = false;
  watchStore(app.stores.session, isReady, (ready) => {
    if (!ready && app.stores.capture.get().sessionActive) app.captureBridge.stopSession().catch(ignore);
    if (!ready) return;
    (hasRestored ? restoreTyped(app) : captureRestoreOnStart(app)).catch(ignore);
    hasRestored = true;
  });
}

export function followCapture(app: App): void {
  const { captureBridge } = app;
  const { capture, places } = app.stores;
  captureBridge.onSessionStarted(({ session_id, mode }) => void sessionStarted(app, session_id, mode).catch(ignore));
  captureBridge.onSessionStopped(capture.sessionStopped);
  captureBridge.onShortcutFailed(({ error }) => app.toast(error, FAILURE_MS));
  captureBridge.onCaptureFrame((frame) => {
    if (!capture.get().sessionActive) return;
    outdateStatus(app);
    capture.frameArrived(frame, places.get().aiProcess?.insertIdx ?? null);
  });
  pollWhileActive(app);
  keepDraftOrder(app);
  followModes(app);
  followGates(app);
  watchTyped(app);
}
