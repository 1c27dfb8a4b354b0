// Beginning, saving and giving up the edit of a process, and the picking of SOPs for it.

import { type ListingRow, rowsByLineage } from '../../../shared/listing.ts';
import { isProcessDay } from '../../../shared/process.ts';
import type { Reply } from '../../../shared/reply.ts';
import {
  addNote,
  beginProcessEdit,
  closeAddPane,
  lineagesIn,
  pressStep,
  selectStep,
  togglePick,
} from '../../rules/process/process-edit.ts';
import {
  buildProcessSave,
  formOfProcess,
  newNoteStep,
  newSopStep,
  type ProcessForm,
} from '../../rules/process/process-form.ts';
import type { InlineQuestion, LoadedProcess } from '../../state/process.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { leavePlace } from '../leave.ts';
import { refreshLibrary } from '../library.ts';
import { openArrivalsFor, showArrivalsFor } from '../review/hall.ts';
import { LEAVE_QUESTION, mayLeaveProcess } from './guard.ts';
import { loadProcess } from './open.ts';

const isoNow = (app: App) => new Date(app.clock.now()).toISOString();

export function editProcess(app: App): void {
  const { process, library } = app.stores;
  const { loaded, selection } = process.get();
  const { listing } = library.get();
  if (!loaded) return;
  const rows = listing ? rowsByLineage(listing.tree) : new Map();
  const form = formOfProcess(loaded.process, rows, app.profile().author, app.clock.now());
  process.beginEdit(beginProcessEdit(form, selection));
}

function send(
  app: App,
  form: ProcessForm,
  opened: LoadedProcess | null,
): Promise<Reply<{ id: string; folder?: string; held?: true }> & { overtaken?: true }> {
  const content = buildProcessSave(form, opened?.process);
  if (!opened) return app.bridge.processSave({ ...content, folderRel: app.stores.library.get().libraryRel });
  const { process, slug, folder: folderRel } = opened;
  const update = {
    ...content,
    id: process.id,
    expectUpdatedAt: process.updated_at || null,
    editor: app.signer(),
  };
  return slug === null
    ? app.bridge.arrivalsProcessUpdate(update)
    : app.bridge.processUpdate({ ...update, slug, folderRel });
}

const KEEP_AS_NEW: InlineQuestion = {
  text: 'Keep your edits as a new process?',
  no: 'Not now',
  yes: 'Save as new',
};

/** After a failure every edit stays on screen. Those that no longer fit their process can become one of their own. */
export async function saveProcess(app: App, { asNew = false } = {}): Promise<void> {
  const { process, library, places } = app.stores;
  const { edit, loaded: opened, saving } = process.get();
  if (!edit?.form.title.trim() || saving) return;
  const loaded = asNew ? null : opened;
  const { createdAt } = edit.form;
  if (createdAt !== edit.baseline.createdAt && createdAt && !isProcessDay(createdAt)) {
    return process.saveFailed('Check the year in “Created”.');
  }
  process.saveStarted();
  const reply = await answerOf(send(app, edit.form, loaded), 'Could not save the process.');
  if (!reply.ok) {
    process.saveFailed(reply.error);
    if ('overtaken' in reply && (await process.ask(KEEP_AS_NEW))) await saveProcess(app, { asNew: true });
    return;
  }

  if (loaded) {
    // The form stays until the file has been read again, so that the text before the edit never shows in between.
    await loadProcess(app);
    process.stopEdit();
  } else {
    process.reset();
    if (reply.held) showArrivalsFor(app, reply.id);
    else library.showFolder(reply.folder ?? '');
    places.showScreen('library');
  }
  const made = reply.held ? 'Waiting in Review' : 'Process saved.';
  app.toast(loaded ? 'Process updated.' : made);
  await refreshLibrary(app);
}

/** One level back: out of the adding pane, out of the edit, or off the page. */
export async function backFromProcess(app: App): Promise<void> {
  const { process } = app.stores;
  const { edit, ref, saving, question } = process.get();
  if (saving || question?.text === LEAVE_QUESTION.text) return;
  if (edit?.addPane) {
    if (edit.addPane.added.length === 0 || (await process.ask(LEAVE_QUESTION))) cancelAdding(app);
  } else if (edit && ref) {
    if (await mayLeaveProcess(app)) process.stopEdit();
  } else {
    await (ref?.held ? openArrivalsFor(app, ref.id) : leavePlace(app));
  }
}

export function addNoteAfter(app: App, afterIdx: number): void {
  app.stores.process.change((edit) => addNote(edit, afterIdx, newNoteStep(isoNow(app))));
}

/** A file that is still in the cloud does not tell its lineage, which is what a step refers to. */
export const canBePicked = (row: ListingRow): boolean => !row.syncing && row.lineage_id !== null;

/** Picks the SOP, or takes it out again. */
export async function pickSop(app: App, row: ListingRow): Promise<void> {
  const { process } = app.stores;
  const { edit } = process.get();
  const { id, lineage_id: lineageId } = row;
  if (!edit?.addPane || !canBePicked(row) || lineageId === null) return;
  if (!edit.addPane.added.includes(lineageId) && lineagesIn(edit.form).has(lineageId)) {
    process.closeQuestion();
    const text = `“${row.title || 'That SOP'}” is already in this process. Add it again anyway?`;
    if (!(await process.ask({ text, no: 'Skip', yes: 'Add again' }))) return;
  }
  process.change((now) => togglePick(now, lineageId, id));
}

export function cancelAdding({ stores: { process } }: App): void {
  process.closeQuestion();
  process.change((edit) => closeAddPane(edit));
}

/** A pick that has left the library meanwhile is dropped. */
export function finishAdding(app: App): void {
  const { process, library } = app.stores;
  const { listing } = library.get();
  const listed = listing && rowsByLineage(listing.tree);
  const picked = process.get().edit?.addPane?.added.flatMap((lineageId) => listed?.get(lineageId) ?? []) ?? [];
  const steps = picked.map((row) => newSopStep(row, isoNow(app)));
  process.closeQuestion();
  process.change((edit) => closeAddPane(edit, steps));
}

export function selectProcessStep({ stores: { process } }: App, index: number): void {
  if (process.get().edit) process.change((edit) => selectStep(edit, index));
  else process.select(index);
}

/** A click or Enter: while editing, a note opens for writing. */
export function pressProcessStep({ stores: { process } }: App, index: number): void {
  if (process.get().edit) process.change((edit) => pressStep(edit, index));
  else process.select(index);
}
