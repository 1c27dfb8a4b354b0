// How a session and a draft end. Only the user's own "Discard" deletes screenshots; every other way out stops the
// session and leaves them waiting.

import { counted } from '../../../shared/counted.ts';
import { type AiProcessDraft, hasStagedWork } from '../../rules/capture/draft.ts';
import type { CaptureState } from '../../state/capture.ts';
import { watchStore } from '../../state/store.ts';
import type { ConfirmRequest } from '../../ui/question.ts';
import type { App } from '../app.ts';
import { outdateStatus } from './frames.ts';
import { isTypedKept, keepTyped, typedIn } from './typed.ts';

export const DISCARD_CAPTURES_CONFIRM: ConfirmRequest = {
  title: 'Discard these captures?',
  description: "All captures in this session will be lost. This can't be undone.",
  confirmLabel: 'Discard captures',
  cancelLabel: 'Keep capturing',
  danger: true,
};

const DISCARD_ADDITIONS: ConfirmRequest = {
  title: 'Discard what you added?',
  description: "The notes and files that you added here will be lost. This can't be undone.",
  confirmLabel: 'Discard them',
  cancelLabel: 'Keep them',
  danger: true,
};

const NOTHING_REMOVED = 'The steps that you marked for removal stay in the SOP.';
const LEAVE_STEPS_IN: ConfirmRequest = {
  title: 'Leave these steps in?',
  description: NOTHING_REMOVED,
  confirmLabel: 'Leave them in',
  cancelLabel: 'Keep editing',
};

const KEPT_MS = 6000;

/** Frames that the main process holds stay there. */
export async function stopCaptureSession(app: App): Promise<void> {
  const { capture } = app.stores;
  // A note that was typed last is still on its way.
  await capture.inTurn(async () => {});
  outdateStatus(app);
  capture.forgetSession();
  await app.captureBridge.stopSession().catch(() => {});
}

/** False, after a toast, when the screenshots are still there. */
export function discardFrames(app: App): Promise<boolean> {
  return app.stores.capture.inTurn(async () => {
    const status = await app.bridge.captureStatus().catch(() => null);
    // Asked to discard nothing, the main process would throw away the session in its backup.
    const discarding =
      status?.ok && (status.frames.length > 0 ? app.bridge.captureDiscard() : app.captureBridge.stopSession());
    const reply = await Promise.resolve(discarding || null).catch(() => null);
    if (!reply?.ok) {
      app.toast(reply?.error || 'Could not discard the captures');
      return false;
    }
    outdateStatus(app);
    app.stores.capture.forgetSession();
    return true;
  });
}

export function releasePreviews({ items }: Pick<AiProcessDraft, 'items'>): void {
  for (const item of items) if (item.kind === 'upload' && item.previewUrl) URL.revokeObjectURL(item.previewUrl);
}

/** Back to the editor that the draft lay over, or else to the library. The session is the caller's to end. */
export function closeDraft(app: App): void {
  const { places, openSop } = app.stores;
  const draft = places.get().aiProcess;
  if (!draft) return;
  releasePreviews(draft);
  places.closeDraft();
  places.showScreen(openSop.get().activeId === null ? 'library' : 'sop');
}

function whatIsLost(draft: AiProcessDraft, frames: number): ConfirmRequest | null {
  const hasItems = hasStagedWork(draft);
  if (frames === 0) return hasItems ? DISCARD_ADDITIONS : null;
  if (!hasItems) return DISCARD_CAPTURES_CONFIRM;
  const description = "The captures, notes and files that you added here will be lost. This can't be undone.";
  return { ...DISCARD_CAPTURES_CONFIRM, description };
}

/** Asks first when something would be lost, and in `words` if given. False when the draft stays. */
export async function cancelAiDraft(app: App, words?: ConfirmRequest): Promise<boolean> {
  const { places, capture } = app.stores;
  const draft = places.get().aiProcess;
  if (!draft) return true;
  const loss = whatIsLost(draft, capture.get().frames.length);
  if (loss && ((await app.ask(words ?? loss)) !== 'confirm' || !(await discardFrames(app)))) return false;
  if (!loss && draft.deletedRefs.length > 0 && (await app.ask(LEAVE_STEPS_IN)) !== 'confirm') return false;
  closeDraft(app);
  if (!loss) await stopCaptureSession(app);
  return true;
}

export function isCapturing({ stores: { places, capture } }: App): boolean {
  return places.get().aiProcess !== null || capture.get().sessionActive || capture.get().captureMode === 'file';
}

/** Before another place opens. No session goes on where nobody sees it. */
export async function captureLeaveCheck(app: App): Promise<boolean> {
  const draft = app.stores.places.get().aiProcess;
  const { processing } = app.stores.capture.get();
  if (draft && !processing) return cancelAiDraft(app);
  if (draft?.mode === 'resubmit') {
    app.toast('Ostrel is still adding to this SOP.');
    return false;
  }
  await keepForLater(app);
  return true;
}

function keptSentence(draft: AiProcessDraft | null, capture: CaptureState): string | null {
  const { frames, processing, captureMode } = capture;
  if (processing) return null;
  if (isStaged(draft)) return 'Your new SOP is kept. “New SOP” goes on with it.';
  if (captureMode === 'file' && holdsText(capture)) return 'What you handed in is kept. “New SOP” leads back to it.';
  return frames.length > 0 ? `${counted(frames.length, 'capture')} kept for your next new SOP` : null;
}

/** Puts what is being gathered for a new SOP where New SOP finds it again. Nothing is asked. */
export async function keepForLater(app: App): Promise<void> {
  const { places, capture } = app.stores;
  const draft = places.get().aiProcess;
  const sentence = keptSentence(draft, capture.get());
  if (draft) capture.setDraftAside(draft);
  places.closeDraft();
  if (sentence) app.toast(sentence, KEPT_MS);
  await stopCaptureSession(app);
}

const isStaged = (draft: AiProcessDraft | null) =>
  draft !== null && (hasStagedWork(draft) || draft.deletedRefs.length > 0);
/** Whether the draft on screen has anything in it, screenshots included. */
export const holdsStaged = ({ stores: { places, capture } }: App): boolean =>
  isStaged(places.get().aiProcess) || capture.get().frames.length > 0;
export const holdsText = ({ textValue, textFiles }: Pick<CaptureState, 'textValue' | 'textFiles'>) =>
  textValue.trim() !== '' || textFiles.length > 0;

/** Screenshots and what was typed wait on disk for the next start; chosen files live only in this page. */
export function holdsUnbuiltWork(app: App): boolean {
  const { places, capture } = app.stores;
  const hasMarks = Boolean(places.get().aiProcess?.deletedRefs.length);
  return capture.get().processing || hasMarks || typedIn(app).files.length > 0 || !isTypedKept(app);
}

export function watchUnbuiltWork(app: App, react: () => void): void {
  watchStore(app.stores.places, () => holdsUnbuiltWork(app), react);
  watchStore(app.stores.capture, () => holdsUnbuiltWork(app), react);
}

const CLOSING = { leave: 'Close', confirmLabel: 'Close Ostrel', cancelLabel: 'Keep Ostrel open' };

/** Before this page's memory goes. True when nothing would be lost, or the user gives it up. */
export async function mayAbandonUnbuiltWork(app: App, { leave, ...labels } = CLOSING): Promise<boolean> {
  if (!isTypedKept(app)) await keepTyped(app);
  if (!holdsUnbuiltWork(app)) return true;
  const { processing } = app.stores.capture.get();
  const lost = [isTypedKept(app) ? [] : 'notes and text', typedIn(app).files.length > 0 ? 'files' : []].flat();
  const kept = processing ? 'What you gathered for it is kept.' : NOTHING_REMOVED;
  const answer = await app.ask({
    title: processing ? 'Your SOP is still being built' : 'Your steps aren’t built yet',
    description: lost.length > 0 ? `The ${lost.join(' and ')} that you added will be lost. All else is kept.` : kept,
    ...labels,
    ...(lost.length > 0 && { confirmLabel: `${leave} and lose them` }),
    danger: true,
    first: true,
  });
  return answer === 'confirm';
}
