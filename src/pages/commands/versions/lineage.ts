// Commands that rearrange an SOP's versions. Each acts on the SOP that it was asked for, wherever the reader is
// by the time the answer comes.

import { counted } from '../../../shared/counted.ts';
import { allDocs } from '../../../shared/listing.ts';
import type { Reply } from '../../../shared/reply.ts';
import type {
  HistoryRow,
  MergedLineages,
  Split,
  TipDeleted,
  Unmerged,
  Waits,
} from '../../../shared/requests/versions.ts';
import { checkNewSopTitle } from '../../../shared/sop-title.ts';
import { BIN } from '../../rules/recycle-bin.ts';
import { copySplitLabels, defaultNewSopName } from '../../rules/versions.ts';
import type { ConfirmRequest } from '../../ui/question.ts';
import { answerOf } from '../answer-of.ts';
import type { App } from '../app.ts';
import { jumpInReader, renameReaderTop } from '../leave.ts';
import { refreshLibrary } from '../library.ts';
import { viewCurrent } from './history.ts';
import { whileBusy } from './new-version.ts';

/**
 * The token names the SOP in requests; the title serves for wording and for the suggested name of
 * a new SOP.
 */
interface Sop {
  token: string;
  title: string;
}

const LONG_TOAST_MS = 9000;
const RESTORE_HELD_TEXT = 'This restore is waiting in Review. The SOP changes once it’s approved.';

/**
 * Any answer but `confirm` counts as a no.
 */
const confirmed = async (app: App, question: ConfirmRequest) => (await app.ask(question)) === 'confirm';

/** Reader and listing are read again whatever the answer: a command that failed half-way may have changed them too. */
function change<Done>(
  app: App,
  request: () => Promise<Reply<Done>>,
  fallback: string,
  then: (done: Done) => void,
): Promise<boolean> {
  // The shared road of the commands below. `then` runs on success only, and before the reload, so
  // that a reader entry it renamed is already in place when the reader is read again. The result
  // tells whether the request succeeded, not whether the refresh did.
  return whileBusy(app, async () => {
    const reply = await answerOf(request(), fallback);
    if (reply.ok) then(reply);
    else app.toast(reply.error, LONG_TOAST_MS);
    app.stores.reader.reload();
    await refreshLibrary(app);
    return reply.ok;
  });
}

export function restoreAsCurrent(app: App, token: string, versionId: string): Promise<boolean> {
  async function request() {
    const reply = await app.bridge.documentRevertToVersion(token, versionId, undefined, undefined, app.signer());
    // Nobody is at work on it, so there is nothing for which it would stay a draft.
    if (reply.ok && !reply.heldForReview) await app.bridge.documentFinalizeVersion(reply.id, false).catch(() => {});
    // The reply to the restore itself decides. A finalizing step that failed was swallowed above,
    // because the version is restored by then.
    return reply;
  }
  return change<Waits>(app, request, 'Could not restore that version', ({ id, heldForReview }) => {
    // Nothing has changed yet, so the version on the desk and the reader's entry stay as they are.
    if (heldForReview) return app.toast(RESTORE_HELD_TEXT, LONG_TOAST_MS);
    app.toast('Restored as the current version');
    viewCurrent(app, token);
    renameReaderTop(app, token, id);
  });
}

export async function extractVersion(
  app: App,
  { token, title }: Sop,
  { id, version }: HistoryRow,
  isTip: boolean,
): Promise<boolean> {
  // `mode` only shapes the suggested name; the other labels word the dialog. For the tip the toast
  // below speaks of a copy, for an earlier version of a move.
  const { mode, ...labels } = copySplitLabels({ isTip, versionLabel: version });
  const { listing } = app.stores.library.get();
  // Until a listing has come, the name is checked against no other titles.
  const titles = listing ? allDocs(listing.tree).map((row) => row.title) : [];
  function refusal(name: string): string | null {
    const checked = checkNewSopTitle(name, titles);
    return checked.ok ? null : checked.error;
  }
  const input = { label: 'Name of the new SOP', value: defaultNewSopName(title, mode, version, titles), refusal };
  const name = await app.stores.dialogs.askForText({ ...labels, input });
  // Null means that the dialog was given up, and nothing is requested.
  if (name === null) return false;

  return change<Split>(
    app,
    () => app.bridge.lineageSplit(token, id, name.trim()),
    'Could not make the new SOP',
    ({ extractedId }) => {
      app.toast(isTip ? 'Copied to a new SOP' : 'Moved to a new SOP');
      // Whoever has left the source SOP meanwhile is not pulled away to the new one.
      if (app.stillOpen(token)) void jumpInReader(app, extractedId);
    },
  );
}

export async function deleteEarlierVersion(
  app: App,
  { token, title }: Sop,
  { id, version, missing }: HistoryRow,
): Promise<boolean> {
  const whatHappens = missing
    ? 'Its file isn’t in the library. If it still arrives, it is listed again.'
    : `It goes to ${BIN}. The current version is unaffected and later versions stay linked.`;
  // The trim is for a version without a label: the text then reads “Delete version of …” with no
  // double space.
  const description = `${`Delete version ${version}`.trim()} of “${title}” from this SOP’s history? ${whatHappens}`;
  if (
    !(await confirmed(app, { title: 'Delete this version', description, confirmLabel: 'Delete version', danger: true }))
  )
    return false;
  return change(
    app,
    () => app.bridge.versionDelete(token, id),
    'Could not delete that version',
    () => {
      app.toast('Version deleted');
      // Only when the deleted version is the one on the desk does the desk go back to the current
      // one; another older version stays in view.
      if (app.stores.versions.get().viewed?.id === id) viewCurrent(app, token);
    },
  );
}

export async function deleteCurrentVersion(app: App, { token, title }: Sop, previousLabel: string): Promise<boolean> {
  const description = `This deletes the current version of “${title || 'this SOP'}” and restores version ${previousLabel || 'the previous one'} as the current version. A copy of the deleted version goes to ${BIN}.`;
  if (
    !(await confirmed(app, {
      title: 'Delete the current version?',
      description,
      confirmLabel: 'Delete & restore',
      danger: true,
    }))
  )
    return false;
  return change<TipDeleted>(
    app,
    () => app.bridge.versionDeleteCurrent(token),
    'Could not delete the current version',
    ({ newVersion, newTipId }) => {
      // The label in the reply comes first, then the one the caller knew. With neither, the trim
      // leaves “Restored version”.
      app.toast(`Restored version ${newVersion || previousLabel}`.trim());
      // The current version now has another id, so the reader's entry moves from the old token to
      // it before `change` reloads the reader.
      renameReaderTop(app, token, newTipId);
    },
  );
}

export async function mergeSops(app: App, keeper: Sop, other: Sop): Promise<boolean> {
  // An SOP can't be merged with itself, so this ends before any question is put.
  if (keeper.token === other.token) return false;
  const description = `Merge “${other.title}” into “${keeper.title}” as one version timeline (interleaved by date). The newer one becomes the current version. This can be unmerged.`;
  if (!(await confirmed(app, { title: 'Merge SOPs', description, confirmLabel: 'Merge' }))) return false;
  const { user } = app.stores.session.get();
  // An empty display name falls through to the email address, and without either the request
  // carries null.
  const request = () => app.bridge.lineageMerge(keeper.token, other.token, user?.display_name || user?.email || null);
  return change<MergedLineages>(app, request, 'Could not merge those SOPs', ({ warning }) =>
    warning ? app.toast(warning, LONG_TOAST_MS) : app.toast('Merged into one timeline'),
  );
}

/** The one that was selected first keeps. */
export async function mergeSelected(app: App, ids: string[]): Promise<boolean> {
  // The titles are for the question only; an id that the listing lacks is shown as the id itself.
  const { listing } = app.stores.library.get();
  const rows = listing ? allDocs(listing.tree) : [];
  const [keeper, other, ...more] = ids.map((token) => ({
    token,
    title: rows.find(({ id }) => id === token)?.title ?? token,
  }));
  // Exactly two are merged. With one id `other` is undefined, with three `more` holds one, and
  // both give false without a question.
  return keeper && other && more.length === 0 ? mergeSops(app, keeper, other) : false;
}

/** Without a row, the SOP that was merged in last is taken out. */
export async function unmergeSop(app: App, { token, title }: Sop, row?: HistoryRow): Promise<boolean> {
  // A title of nothing but spaces counts as none, and the question then says “this merged SOP”.
  const named = row?.unmergeTitle?.trim() ? `“${row.unmergeTitle.trim()}”` : 'this merged SOP';
  const description = row
    ? `Pull ${named} back out of “${title}” as its own separate SOP. “${title}” keeps its other merges.`
    : `Pull the most-recently-merged SOP back out of “${title}” as its own separate SOP. “${title}” keeps all of its earlier merges — unmerge again to separate the next one.`;
  if (!(await confirmed(app, { title: 'Unmerge SOP', description, confirmLabel: 'Unmerge' }))) return false;
  const request = () => app.bridge.lineageUnmerge(token, row?.unmergeLineageId);
  return change<Unmerged>(
    app,
    request,
    'This SOP isn’t a merge, or can’t be unmerged',
    ({ poppedTitle, remainingLayers: left }) => {
      // With 0 layers left the toast ends after the title.
      const rest = left > 0 ? ` — ${counted(left, 'more merge')} remain` : '';
      app.toast(`Separated ${poppedTitle ? `“${poppedTitle}”` : 'a separate SOP'}${rest}`);
      // An older version on the desk may belong to the SOP that was just taken out, so the current
      // one is shown again.
      viewCurrent(app, token);
    },
  );
}
