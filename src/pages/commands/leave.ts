// Moving the reader and leaving the editor. Every road out of an SOP that is being edited runs through here:
// it saves first, asks when that fails, and only then lets the record go.

import {
  dropSaveEffects,
  type HasContent,
  type NavEffect,
  type NavEntry,
  type NavResult,
  navBack,
  navCloseAll,
  navJump,
  navRenameId,
  navReplaceTop,
  navTop,
  type ReaderNavStack,
} from '../rules/nav-stack.ts';
import type { ProcessNav } from '../rules/process/process-nav.ts';
import { hasUnsavedChanges, isBlankSop, type LeaveAnswer, saveBeforeLeave } from '../rules/save.ts';
import type { SettleOptions } from '../state/open-sop/saver.ts';
import type { Place } from '../state/places.ts';
import type { ConfirmRequest } from '../ui/question.ts';
import type { App } from './app.ts';
import { captureLeaveCheck, isCapturing, mayAbandonUnbuiltWork } from './capture/ending.ts';
import { refreshLibrary } from './library.ts';
import { mayAbandonProcess, mayLeaveProcess } from './process/guard.ts';
import { mayStopUnderWay } from './under-way.ts';

/** The window would seem not to have heard the click. */
const SLOW_CLOSING_MS = 1000;

type Move = (nav: ReaderNavStack, closing: { hasContent: HasContent }) => NavResult;

const USUAL_REASON =
  'Ostrel could not write your latest changes to disk — this usually means a cloud sync app (Proton Drive, OneDrive, Dropbox, iCloud) has the file open for a moment.';

const SIGNED_OUT_REASON = 'You are signed out. Sign in again, and your latest changes are saved.';

function whyNotSaved({ saver, stores }: App): string {
  // The main process would speak of a missing role.
  return stores.session.get().authState === 'unauthenticated' ? SIGNED_OUT_REASON : (saver.lastError() ?? USUAL_REASON);
}

/** An autosave has written the pictures without their blurs. */
const whatStaysReadable = ({ saver }: App) =>
  saver.leavesBlurs() ? ' What you blurred then stays readable in the SOP.' : '';

const notSavedYet = (app: App): ConfirmRequest => ({
  title: 'Your changes aren’t saved yet',
  description: `${whyNotSaved(app)} Try saving again, or leave and lose these changes.${whatStaysReadable(app)}`,
  confirmLabel: 'Leave and lose changes',
  cancelLabel: 'Keep editing',
  extraLabel: 'Try saving again',
  danger: true,
});

/** Begins a move. An SOP that is still loading for an earlier move will not open after all. */
export function beginMove(app: App): () => boolean {
  app.stores.reader.setOpenAfterDownload(null);
  return app.latest('move');
}

/** The one road out: closes the reader and the panel for a new SOP. False when the user stays. */
export function leavePlace(app: App): Promise<boolean> {
  return navigateWithLeave(app, navCloseAll);
}

/** To a place over the library; with null, to the library itself. False when the user stays. */
export async function goToPlace(app: App, place: Place | null): Promise<boolean> {
  app.stores.overlays.close();
  if (!(await leavePlace(app))) return false;
  app.stores.places.showPlace(place);
  return true;
}

export async function readerBack(app: App): Promise<boolean> {
  const { reader } = app.stores;
  const { length } = reader.get().nav.entries;
  while (isSettling(app)) if (!(await editorIsFree(app))) return false;
  // A second press during a slow save was the same press: it goes back once.
  if (reader.get().nav.entries.length !== length) return false;
  return navigateWithLeave(app, navBack);
}

export function jumpInReader(app: App, id: string): Promise<boolean> {
  return app.stillOpen(id) ? Promise.resolve(true) : navigateWithLeave(app, (nav) => navJump(nav, id));
}

export function renameReaderTop(app: App, fromId: string, toId: string): void {
  dispatchNav(app, (nav) => navRenameId(nav, fromId, toId));
  app.stores.process.renameInNav(fromId, toId);
}

/** Makes the open SOP whole and stays in it, unless the user gives the changes up. False when they stay instead. */
export async function settleOpenSop(app: App): Promise<boolean> {
  if (isSettling(app) && !(await editorIsFree(app))) return false;
  return whileSettling(app, async () => {
    const answer = await leaveOpenSop(app);
    if (answer === 'discard') {
      closeEditor(app);
      app.stores.reader.reload();
    }
    // Whoever gives up a blur has not agreed to an export that shows what it hid.
    return answer !== 'stay' && !app.saver.leavesBlurs();
  });
}

/** `processNav`: the process that the SOP at the end of the move is read in. */
export async function navigateWithLeave(app: App, move: Move, processNav?: ProcessNav): Promise<boolean> {
  while (isSettling(app)) if (!(await editorIsFree(app))) return false;
  if (app.stores.process.get().edit && !(await mayLeaveProcess(app))) return false;
  if (isCapturing(app) && !(await captureLeaveCheck(app))) return false;
  const go = (to: Move) => {
    beginMove(app);
    app.stores.places.showScreen('library');
    app.stores.process.reset({ processNav: processNav ?? null });
    dispatchNav(app, to);
    return true;
  };
  if (app.stores.openSop.get().activeId === null) return go(move);

  return whileSettling(app, async () => {
    const { effects } = move(app.stores.reader.get().nav, closingOf(app));
    const finalize = effects.some((effect) => effect.type === 'finalize' && app.stillOpen(effect.id));
    const answer = await leaveOpenSop(app, { finalize, closes: true });
    if (answer === 'stay') return false;
    const finalizedId = app.saver.hasFinalized() ? app.stores.openSop.get().activeId : null;
    closeEditor(app, { written: answer === 'leave' });
    return go((...args) => (finalizedId ? dropSaveEffects(move(...args), finalizedId) : move(...args)));
  });
}

/** As `leavePlace`, but changes that are not written yet may be discarded instead. No autosave runs meanwhile. */
export async function leavePlaceAfterAsking(app: App, description: string): Promise<boolean> {
  const { openSop } = app.stores;
  while (isSettling(app)) if (!(await editorIsFree(app))) return false;
  if (!hasUnsavedChanges(openSop.get())) return leavePlace(app);
  const agreed = await whileSettling(app, async () => {
    await app.saver.drain();
    if (!hasUnsavedChanges(openSop.get())) return true;
    const labels = { confirmLabel: 'Discard', cancelLabel: 'Keep Editing', extraLabel: 'Save' };
    const answer = await app.ask({ title: 'Unsaved Changes', description, ...labels, danger: true });
    if (answer === 'confirm') closeEditor(app);
    return answer !== 'cancel';
  });
  return agreed && leavePlace(app);
}

/** The window is about to close. The main process waits for exactly one decision; "discard" only means "close now". */
export async function quitWithUnsaved(app: App): Promise<void> {
  const endSettling = app.stores.openSop.beginSettling();
  let mayClose = false;
  const stopTelling = app.clock.after(SLOW_CLOSING_MS, () => app.toast('Ostrel closes once your changes are saved.'));
  try {
    const isSaved = await app.saver.settle().finally(stopTelling);
    mayClose = isSaved ? await hasReadNotices(app) : await askBeforeQuit(app);
    mayClose &&= await mayAbandonUnbuiltWork(app);
    mayClose &&= await mayAbandonProcess(app);
    mayClose &&= await mayStopUnderWay(app);
    // Otherwise they stay kept, for whatever the rescue finds of the edit.
    if (mayClose && !app.saver.leavesBlurs()) app.stores.blurs.sop.close();
  } finally {
    app.bridge.sendQuitDecision(mayClose ? 'discard' : 'cancel');
    endSettling();
  }
}

/** What a save has told and still stands on the screen: a toast would close with the window. */
export function standingNotices({ saver, stores }: App): string[] {
  const { shown, message } = stores.dialogs.get().toast;
  return shown ? saver.told().filter((notice) => message.includes(notice)) : [];
}

async function hasReadNotices(app: App): Promise<boolean> {
  const { saver, ask } = app;
  const notices = standingNotices(app);
  if (notices.length === 0) return true;
  saver.markRead();
  const labels = { confirmLabel: 'Close Ostrel', cancelLabel: 'Keep Ostrel open' };
  return (
    (await ask({ title: 'Your changes are saved', description: notices.join(' '), ...labels, first: true })) ===
    'confirm'
  );
}

async function askBeforeQuit(app: App): Promise<boolean> {
  if (app.saver.isCalledOff()) return false;
  const labels = { confirmLabel: 'Close and lose changes', cancelLabel: 'Keep Ostrel open' };
  const answer = await app.ask({ ...notSavedYet(app), ...labels, first: true });
  if (answer !== 'extra') return answer === 'confirm';
  app.saver.resetRetries();
  return (await app.saver.settle()) && hasReadNotices(app);
}

const isSettling = ({ stores }: App) => stores.openSop.get().settling > 0;

/** What holds the editor now: whether it ended as the user wanted. */
const settlings = new WeakMap<App, Promise<boolean>>();

/**
 * For a click during a slow save, which waits its turn. False when the user has been asked meanwhile and stays, or
 * when the window or the library is about to close.
 */
export async function editorIsFree(app: App): Promise<boolean> {
  while (isSettling(app)) if (!(await settlings.get(app))) return false;
  return true;
}

/** Runs `work` while nothing can be edited. What was meant for an SOP that is closed by then does nothing. */
export async function whileSettling(app: App, work: () => Promise<boolean>): Promise<boolean> {
  const { openSop } = app.stores;
  const { openNo } = openSop.get();
  while (isSettling(app)) if (!(await editorIsFree(app))) return false;
  if (openSop.get().openNo !== openNo) return false;
  const endSettling = openSop.beginSettling();
  const ended = work().finally(() => {
    settlings.delete(app);
    endSettling();
  });
  settlings.set(
    app,
    ended.catch(() => false),
  );
  return ended;
}

/** To be called while settling. The record is still open afterwards, whatever the answer. */
export function leaveOpenSop(app: App, how: SettleOptions = {}): Promise<LeaveAnswer> {
  return saveBeforeLeave({
    save: () => app.saver.settle(how),
    async ask() {
      if (app.saver.isCalledOff()) return 'stay';
      const answer = await app.ask(notSavedYet(app));
      if (answer !== 'extra') return answer === 'confirm' ? 'discard' : 'stay';
      app.saver.resetRetries();
      return 'retry';
    },
  });
}

/** Lets the record go, with whatever is unsaved in it. `written`: the file holds exactly this record. */
export function closeEditor(app: App, { written = false } = {}): void {
  const { openSop, reader, places } = app.stores;
  const { activeId, activeDoc, marker } = openSop.get();
  if (written && activeDoc && navTop(reader.get().nav)?.isNew)
    reader.setBlankDraft(isBlankSop(activeDoc) ? activeId : null);
  openSop.closeRecord();
  places.showScreen('library');
  changeTop(app, { mode: 'read' });
  if (!marker || !activeId) return;
  // After a fork the edit has two ids: the snapshot is kept under the first, the working copy under the second.
  for (const id of new Set([marker.id, activeId])) app.bridge.documentEditEnd(id).catch(() => {});
}

export function changeTop(app: App, change: Partial<NavEntry>): void {
  const top = navTop(app.stores.reader.get().nav);
  if (top) dispatchNav(app, (nav) => navReplaceTop(nav, { ...top, ...change }));
}

/** Applies a move without leaving anything first. */
export function dispatchNav(app: App, move: Move): void {
  const { nav, effects } = move(app.stores.reader.get().nav, closingOf(app));
  app.stores.reader.setNav(nav);
  for (const effect of effects)
    runNavEffect(app, effect).catch((error) => console.warn('Closing an SOP failed:', error));
}

function closingOf(app: App): { hasContent: HasContent } {
  const { activeId, activeDoc } = app.stores.openSop.get();
  const { blankDraftId } = app.stores.reader.get();
  return { hasContent: (id) => (id === activeId && activeDoc ? !isBlankSop(activeDoc) : id !== blankDraftId) };
}

async function runNavEffect(app: App, effect: NavEffect): Promise<void> {
  if (effect.type === 'finalize') await app.bridge.documentFinalizeVersion(effect.id, true);
  if (effect.type !== 'delete-blank-draft') return;
  const reply = await app.bridge.documentDiscardBlank(effect.id);
  if (reply.discarded) await refreshLibrary(app);
}
