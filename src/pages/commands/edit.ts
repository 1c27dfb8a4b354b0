// Edit, Done, Cancel and Delete, and what has to follow the open SOP for as long as the window lives.

import { allDocs } from '../../shared/listing.ts';
import { shownTitle } from '../../shared/manifest.ts';
import type { EditCancelReply } from '../../shared/requests/documents.ts';
import { navBack, navTop } from '../rules/nav-stack.ts';
import { processEditRight, versionEditRight } from '../rules/rights.ts';
import { editCancelReasonText } from '../rules/save.ts';
import { holdsUnsavedWork } from '../state/open-sop/open-sop.ts';
import { hasUnsavedProcess } from '../state/process.ts';
import { watchStore } from '../state/store.ts';
import type { App } from './app.ts';
import { watchUnbuiltWork } from './capture/ending.ts';
import {
  beginMove,
  changeTop,
  closeEditor,
  dispatchNav,
  leaveOpenSop,
  leavePlace,
  renameReaderTop,
  standingNotices,
  whileSettling,
} from './leave.ts';
import { deleteSop, refreshLibrary, refreshUnlessEditing } from './library.ts';
import { enterEditor, loadSop, openSop as openInEditor } from './open.ts';
import { couldLoseWork } from './open-work.ts';
import { runsOn, watchUnderWay } from './under-way.ts';

const REFUSAL_MS = 9000;
const NO_RIGHT = 'The editor has closed, because you may no longer edit this SOP.';

const CANCEL_CHANGES = {
  title: 'Cancel your changes?',
  description: 'This SOP goes back to how it was when you pressed Edit.',
  confirmLabel: 'Discard changes',
  cancelLabel: 'Keep editing',
  danger: true,
};

export async function beginEdit(app: App): Promise<boolean> {
  const { reader } = app.stores;
  const top = navTop(reader.get().nav);
  if (!top || top.mode === 'edit' || reader.get().beginningEdit === top.id) return false;
  const isLatest = beginMove(app);
  const isWanted = () => isLatest() && app.stillOpen(top.id);
  reader.setBeginningEdit(top.id);
  const doc = await loadSop(app, top.id, isWanted);
  if (reader.get().beginningEdit === top.id) reader.setBeginningEdit(null);
  if (!doc || !isWanted()) return false;
  const entered = enterEditor(app, top.id, doc);
  // The fresh read is a version that this user may not edit: the reader shows it, and no longer offers Edit.
  if (!entered) reader.reload();
  return entered;
}

/** A download has landed, named by its id or by its file’s stem. An Edit that waited for just that goes on. */
export async function openAfterDownload(app: App, landed: string): Promise<void> {
  const { reader, library } = app.stores;
  const id = reader.get().openAfterDownload;
  if (id === null) return;
  const { listing } = library.get();
  const row = listing && allDocs(listing.tree).find((sop) => sop.id === id);
  if (landed !== id && `${landed}.json` !== row?.filename) return;
  reader.setOpenAfterDownload(null);
  await (app.stillOpen(id) ? beginEdit(app) : openInEditor(app, id));
}

export async function doneEditing(app: App): Promise<boolean> {
  const { openSop, reader } = app.stores;
  if (!openSop.get().marker) return false;
  return whileSettling(app, async () => {
    const answer = await leaveOpenSop(app, { closes: true });
    if (answer === 'stay') return false;
    const { activeId: id, activeDoc: doc } = openSop.get();
    reader.setHandback(answer === 'leave' && id && doc ? { id, doc } : null);
    closeEditor(app, { written: answer === 'leave' });
    // The edit may have gone on in Review.
    if (doc?.held) changeTop(app, { held: true });
    reader.reload();
    return true;
  });
}

/** The record stays open until the file is back as it was, so a refusal loses nothing. */
export async function cancelEditing(app: App): Promise<boolean> {
  const { openSop, reader, blurs } = app.stores;
  const { marker } = openSop.get();
  if (!marker) return false;
  const refuse = (reply: EditCancelReply | null, more = '') => {
    app.toast(editCancelReasonText(reply?.ok === false ? reply.reason : undefined) + more, REFUSAL_MS);
    return false;
  };
  const cancel = (check: boolean) => app.bridge.documentEditCancel(marker.id, check).catch(() => null);

  return whileSettling(app, async () => {
    await app.saver.drain();
    // Before the check: an attempt to close the window may save it meanwhile, and it would then go without a question.
    const hadUnsavedWork = holdsUnsavedWork(openSop.get());
    const checked = await cancel(true);
    if (!checked?.ok) return refuse(checked);
    // When the very first save went into a copy, the file itself was never written and reports no change.
    if (openSop.get().activeId !== marker.id) return refuse({ ok: false, reason: 'kept-copy' });

    if ((checked.changed || hadUnsavedWork) && (await app.ask(CANCEL_CHANGES)) !== 'confirm') return false;
    // Closing the window meanwhile must not save over the file that is just being put back.
    const putBack = async () => {
      const reply = await cancel(false);
      if (!reply?.ok) return refuse(reply, ' Your changes are kept.');
      blurs.sop.close(true);
      closeEditor(app);
      reader.reload();
      void refreshLibrary(app);
      return true;
    };
    return openSop.expect(putBack());
  });
}

export async function deleteWhileEditing(app: App): Promise<boolean> {
  const { openSop } = app.stores;
  if (!openSop.get().marker) return false;
  return whileSettling(app, async () => {
    // First, because the save on its way may still move the SOP to another id.
    await app.saver.drain();
    const { activeId: id, activeDoc } = openSop.get();
    if (!id || !(await deleteSop(app, id, shownTitle(activeDoc?.title ?? '')))) return false;
    closeEditor(app);
    beginMove(app);
    dispatchNav(app, (nav) => ({ ...navBack(nav), effects: [] }));
    return true;
  });
}

/** Its retries may have run out long ago, for want of a folder or of a sign-in that is there again. */
export function saveWhatFailed({ stores: { openSop }, saver }: App): void {
  if (openSop.get().docStatus !== 'save-error') return;
  saver.resetRetries();
  saver.saveIfDue();
}

function mayEditOpenSop({ stores }: App): boolean {
  const { activeDoc, isViewOnly } = stores.openSop.get();
  return !isViewOnly && versionEditRight(stores.library.get().rights, activeDoc);
}

/** Whoever has written nothing yet, when a colleague moves the library, say, must not begin now. */
function leaveUnsavableProcess(app: App): void {
  const { process, library } = app.stores;
  const { edit, ref, saving } = process.get();
  if (!edit || saving || processEditRight(library.get().rights, ref) || hasUnsavedProcess(process.get())) return;
  if (ref) process.stopEdit();
  else void leavePlace(app);
}

export function watchOpenSop(app: App): void {
  const { openSop, library, process, dialogs } = app.stores;
  const isUnread = () => standingNotices(app).length > 0;
  const tellUnsaved = () => app.bridge.setUnsavedState(couldLoseWork(app) || runsOn(app) || isUnread());
  // The page may have been loaded anew while the main process still remembers unsaved work.
  tellUnsaved();
  watchStore(openSop, holdsUnsavedWork, tellUnsaved);
  watchStore(process, hasUnsavedProcess, tellUnsaved);
  watchStore(dialogs, isUnread, tellUnsaved);
  watchUnbuiltWork(app, tellUnsaved);
  watchUnderWay(app, tellUnsaved);
  watchStore(
    library,
    (state) => state.rights,
    () => {
      // While a sign-in is being renewed no right is known; the edit waits behind the form, and goes on after it.
      const isUnsettled = library.get().capabilities?.reason === 'registration-unsettled';
      if (mayEditOpenSop(app)) saveWhatFailed(app);
      else if (!isUnsettled) void doneEditing(app).then((hasEnded) => hasEnded && app.toast(NO_RIGHT, REFUSAL_MS));
      if (!isUnsettled) leaveUnsavableProcess(app);
    },
  );
  watchStore(
    openSop,
    ({ activeId }) => activeId,
    () => library.isStale() && refreshUnlessEditing(app),
  );
  followCopies(app);
  // The browser slows the timers of a hidden page, and a lid that closes stops them.
  globalThis.document?.addEventListener('visibilitychange', () => document.hidden && app.saver.saveIfDue());
}

/** A save that went into a copy takes the reader's entry along. */
function followCopies(app: App): void {
  const { openSop } = app.stores;
  let before = openSop.get();
  openSop.subscribe(() => {
    const [was, now] = [before, openSop.get()];
    before = now;
    if (now.openNo !== was.openNo || now.activeId === was.activeId) return;
    if (was.activeId && now.activeId) renameReaderTop(app, was.activeId, now.activeId);
  });
}
