// Starting a capture session, taking its screenshots, and the session bar's Discard.

import type { CapturePurpose } from '../../../shared/capture.ts';
import type { App } from '../app.ts';
import { DISCARD_CAPTURES_CONFIRM, discardFrames, stopCaptureSession } from './ending.ts';
import { outdateStatus } from './frames.ts';

const NOT_STARTED = 'Failed to start capture';
const NOT_TAKEN = 'Failed to take screenshot';
const LONG_TOAST_MS = 6000;

/** Takes up the screenshots that are waiting, else starts afresh. False, after a toast, when no session runs. */
export function ensureSession(app: App, purpose: CapturePurpose = 'new'): Promise<boolean> {
  const { capture } = app.stores;

  async function begin(): Promise<string | null> {
    const status = await app.bridge.captureStatus();
    // Those for a new SOP, or for an earlier edit, go to the backup when an edit begins, and the next start offers them.
    const isOwn = status.ok && status.purpose === purpose && status.session_id === capture.get().sessionId;
    const isWaiting = status.ok && status.frames.length > 0 && (purpose === 'new' || isOwn);
    const { captureType } = capture.get();
    const reply = await (isWaiting
      ? app.bridge.captureResume()
      : app.captureBridge.startSession(captureType, { purpose }));
    if (!reply.ok) return reply.error || NOT_STARTED;
    outdateStatus(app);
    if (isWaiting) capture.sessionRuns(status.session_id, status.mode, status.frames);
    else if ('session_id' in reply) capture.sessionRuns(reply.session_id, captureType);
    return null;
  }

  return capture.inTurn(async () => {
    const error = capture.get().sessionActive ? null : await begin().catch(() => NOT_STARTED);
    if (error) app.toast(error);
    return error === null;
  });
}

export async function startCaptureSession(app: App): Promise<void> {
  if (await ensureSession(app)) app.toast('Capture session started');
}

/** The frame itself comes as an event. */
export async function takeSessionScreenshot(app: App): Promise<void> {
  const { captureType } = app.stores.capture.get();
  const reply = await app.captureBridge.takeScreenshot(captureType, true).catch(() => ({ error: NOT_TAKEN }));
  if (!reply || !('error' in reply) || reply.error === 'capture_in_flight') return;
  app.toast(reply.error === 'no_active_session' ? NOT_TAKEN : reply.error, LONG_TOAST_MS);
}

export async function discardCaptureSession(app: App): Promise<void> {
  const { capture, places, openSop } = app.stores;
  if (capture.get().frames.length === 0) return stopCaptureSession(app);
  if ((await app.ask(DISCARD_CAPTURES_CONFIRM)) !== 'confirm' || !(await discardFrames(app))) return;
  if (places.get().screen === 'sop' && openSop.get().activeId === null) places.showScreen('library');
  app.toast('Session discarded');
}
