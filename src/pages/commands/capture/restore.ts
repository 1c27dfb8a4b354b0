// At the start of the program: the screenshots that an earlier run left behind.

import type { RestoreOffer } from '../../../shared/capture.ts';
import { counted } from '../../../shared/counted.ts';
import { hasStagedWork } from '../../rules/capture/draft.ts';
import type { App } from '../app.ts';
import { leavePlace } from '../leave.ts';
import { draftOfNotes, openDraft } from './staging.ts';
import { isTypedKept, keepTyped } from './typed.ts';

const TOAST_DELAY_MS = 600;
const LONG_TOAST_MS = 8000;
const MOST_NAMED = 3;
const TYPED_KEPT = 'What you typed for a new SOP is kept. “New SOP” leads back to it.';

async function offerBackup(app: App, { frame_count }: RestoreOffer): Promise<void> {
  const answer = await app.ask({
    title: 'Restore your previous captures?',
    description: `Ostrel kept ${counted(frame_count, 'capture')} from a session that was replaced before it became an SOP. Bring them back now, discard them for good, or leave them — "Not now" keeps them and stops asking.`,
    confirmLabel: 'Restore them',
    extraLabel: 'Discard them',
    cancelLabel: 'Not now',
  });
  if (answer === 'cancel') return void (await app.bridge.captureDeclineBackup());
  if (answer === 'extra') {
    // The shortcut may have begun a session behind the question, and a discard would then take that one's frames.
    const isIdle = !app.stores.capture.get().sessionActive;
    const isGone = isIdle && (await app.bridge.captureDiscard()).ok;
    return app.toast(isGone ? 'Previous captures discarded' : 'Could not discard the previous captures');
  }
  if (!(await leavePlace(app))) return;
  const reply = await app.bridge.captureRestoreBackup();
  if (!reply.ok) return app.toast(reply.error || 'Could not restore the previous session');
  await openDraft(app);
  app.toast(`${counted(reply.frame_count, 'capture')} restored`);
}

/** Lays what was typed where New SOP finds it. Answers the names of the files, whose content was only in the page. */
export async function restoreTyped(app: App): Promise<string[]> {
  const { capture } = app.stores;
  if (capture.get().keptTyped !== null) return [];
  const status = await app.bridge.captureStatus();
  if (!status.ok) return [];
  const { text, staged, files } = status.typed;
  const draft = draftOfNotes(staged);
  capture.typedCameBack(text, hasStagedWork(draft) ? draft : null);
  capture.typedKept(JSON.stringify(status.typed));
  if (!isTypedKept(app)) await keepTyped(app);
  return files;
}

export async function captureRestoreOnStart(app: App): Promise<void> {
  const isUndisturbed = app.latest('move');
  const files = await restoreTyped(app);
  const named = files.length > MOST_NAMED ? `your ${files.length} files` : files.map((name) => `“${name}”`).join(', ');
  const toldFiles = named && `Add ${named} again: files are not kept.`;
  // New SOP may have been pressed already. The session that it starts is known in its turn, and is not a leftover.
  const status = await app.stores.capture.inTurn(app.bridge.captureStatus);
  if (!status.ok || app.stores.capture.get().sessionActive) return;
  const { frames, recoverable } = status;
  const mayCreate = app.stores.library.get().rights.create;

  // What was captured for an SOP's edit has lost its place with that edit, but can still become a new SOP.
  if (frames.length > 0 && mayCreate && isUndisturbed()) {
    await openDraft(app);
    const restored = `${counted(frames.length, 'capture')} from your last session restored`;
    app.clock.after(TOAST_DELAY_MS, () => app.toast([restored, toldFiles].filter(Boolean).join('. '), LONG_TOAST_MS));
    return;
  }
  const { setAside, textValue } = app.stores.capture.get();
  const told = [setAside || textValue ? TYPED_KEPT : '', toldFiles].filter(Boolean).join(' ');
  if (told && mayCreate) app.toast(told, LONG_TOAST_MS);
  if (status.active) await app.captureBridge.stopSession();
  if (frames.length === 0 && recoverable && mayCreate) await offerBackup(app, recoverable);
}
