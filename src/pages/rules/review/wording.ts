// The hall's heading, its questions, and the sentences that tell how a decision went.

import { counted } from '../../../shared/counted.ts';
import type {
  Admitted,
  ArrivalItem,
  EditedParent,
  HeldFolder,
  ProcessAdmitReply,
  ProcessAdmitted,
  ReviewScope,
} from '../../../shared/requests/review.ts';
import { BIN, IT_GOES_TO_BIN, THEY_GO_TO_BIN } from '../recycle-bin.ts';
import type { ArrivalGroup } from './cards.ts';
import { countedProcesses } from './tab.ts';

/** How the approval of one SOP went, or of a process that had none waiting. */
export type Outcome = Partial<Admitted> & { ok: boolean; process?: true };

export const NOTHING_WAITS = 'Nothing is waiting for review.';

const sops = (count: number) => counted(count, 'SOP');
const changes = (count: number) => counted(count, 'change');
/**
 * A list of one phrase or none, so that callers can spread it and a count of zero leaves no gap in
 * the sentence.
 */
const ifAny = (count: number, say: (count: number) => string) => (count > 0 ? [say(count)] : []);
/**
 * Two SOPs and one process give “2 SOPs and 1 process”; with either at zero the “and” goes too.
 */
const both = (sopCount: number, processCount: number) =>
  [...ifAny(sopCount, sops), ...ifAny(processCount, countedProcesses)].join(' and ');

export const arrivalsHeading = (sopCount: number, processCount: number): string =>
  sopCount + processCount > 0 ? `${both(sopCount, processCount)} ready` : NOTHING_WAITS;

export function arrivalsSharedNote(scope: ReviewScope | null): string {
  // Without a scope, or in a library that is not shared, there is nothing to tell.
  if (!scope?.shared) return '';
  return `Drafts here are shared with ${scope.managed ? 'this library’s editors' : 'everyone who works in this library'}.`;
}

/** `sops` counts the changes too. */
export function approveAllTitle(land: boolean, count: { sops: number; processes: number; changes: number }): string {
  // Processes are named only when no SOP is among them: 3 SOPs and 1 process ask “Send 3 SOPs for
  // approval?”.
  if (!land)
    return `Send ${count.sops > 0 || count.processes === 0 ? sops(count.sops) : countedProcesses(count.processes)} for approval?`;
  if (count.changes === 0) return `Add ${both(count.sops, count.processes)} to your library?`;
  // The changes are taken out of `sops` so that none is named twice. When all are changes, this
  // phrase drops out.
  const fresh = ifAny(count.sops - count.changes, (n) => counted(n, 'new SOP'));
  const parts = [...fresh, changes(count.changes), ...ifAny(count.processes, countedProcesses)];
  return `Approve ${new Intl.ListFormat('en-GB').format(parts)}?`;
}

/**
 * An entry with neither folder nor kind is an older draft. A change without a folder must not
 * bring up that sentence, hence the test of `kind`.
 */
export function approveAllFolderText(all: { folder?: HeldFolder; kind?: string }[]): string {
  return [
    'Each joins the folder it was made for.',
    all.some(({ folder, kind }) => !folder && !kind) && 'Older drafts join the folder you have open.',
    all.some(({ folder }) => folder && folder.state !== 'ok') &&
      'Any whose folder is gone go to the top of the library.',
  ]
    .filter(Boolean)
    .join(' ');
}

export function approveAllQuestion(land: boolean, items: ArrivalItem[], groups: ArrivalGroup[]) {
  const changeCount = items.filter(({ kind }) => kind).length;
  // `items` must be those outside the groups, since the members are added here and would otherwise
  // count twice. Changes are counted among `items` alone.
  const sopCount = items.length + groups.flatMap(({ members }) => members).length;
  const title = approveAllTitle(land, { sops: sopCount, processes: groups.length, changes: changeCount });
  if (!land)
    return { title, description: 'They wait here until an editor approves them.', confirmLabel: 'Send for approval' };
  const description = approveAllFolderText([...items, ...groups]);
  return { title, description, confirmLabel: changeCount > 0 ? 'Approve all' : 'Add to library' };
}

/** Without a title the question is about the SOP on screen. */
export function discardSopQuestion({ title, kind }: Partial<Pick<ArrivalItem, 'title' | 'kind'>>) {
  // Undefined and empty differ: no title at all says “It”, an empty one says “This SOP”.
  const it = title === undefined ? 'It' : `“${title || 'This SOP'}”`;
  const description = kind
    ? `${it} in your library stays as it is. The change goes to ${BIN}, where you can restore it.`
    : `${it} has not been added to your library. ${IT_GOES_TO_BIN}`;
  return {
    title: kind ? 'Discard this change?' : 'Discard this SOP?',
    description,
    confirmLabel: 'Discard',
    danger: true,
  };
}

export function discardProcessQuestion(title: string, memberCount: number) {
  const it = `“${title || 'This process'}”`;
  // With no member waiting, only the process itself is discarded, so the text adds that its SOPs
  // stay. The button names the number of SOPs that go along.
  const description =
    memberCount > 0
      ? `${it} and its ${sops(memberCount)} have not been added to your library. ${THEY_GO_TO_BIN}`
      : `${it} has not been added to your library. ${IT_GOES_TO_BIN} The SOPs it lists stay in your library.`;
  const confirmLabel = memberCount > 0 ? `Discard process and ${sops(memberCount)}` : 'Discard process';
  return { title: 'Discard this process?', description, confirmLabel, danger: true };
}

/**
 * `ifAny` calls this with the count alone, so `one` keeps its default there; the outcome of a
 * single SOP passes “It”.
 */
export const unfinishedText = (count: number, one = 'One'): string =>
  count === 1
    ? `${one} couldn’t be marked finished just now: edit it once and it will be.`
    : `${count} couldn’t be marked finished just now: edit each once and it will be.`;

export function editedParentText({ editedVersion }: EditedParent): string {
  const where = editedVersion?.version ? `as version ${editedVersion.version}` : 'in this SOP’s history';
  return `The current version was edited after this was proposed — that edit is kept ${where}. Review it so nothing is missed.`;
}

/**
 * The kind is asked first, so a lost folder is mentioned only for a new SOP. The sentences carry
 * no full stop, because the caller joins the remarks on with one.
 */
function approvedText({ kind, version, folderGone }: Admitted): string {
  if (kind === 'edit') return 'Approved. The SOP now has this change';
  if (kind === 'version')
    return `Approved. ${version ? `Version ${version}` : 'The new version'} is now the current one`;
  return folderGone ? 'Added to the top of your library, as its folder is gone' : 'Added to your library';
}

export function admitOutcomeText(reply: Admitted): string {
  // Nothing has landed yet, so the remarks about finishing and an edited parent do not apply.
  if (reply.waiting) return 'Sent for approval. It waits here until an editor approves it.';
  const remarks = [reply.unfinished && unfinishedText(1, 'It'), reply.parentWasEdited && editedParentText(reply)];
  return [approvedText(reply), remarks.filter(Boolean).join(' ')].filter(Boolean).join('. ');
}

/**
 * The parts are joined with full stops; the remark about unfinished SOPs, when there is one, is
 * last and brings its own.
 */
export function processAdmitOutcomeText({ admitted, unfinished = 0, folderGone }: ProcessAdmitted): string {
  return [
    `Added the process ${admitted > 0 ? `and ${sops(admitted)} ` : ''}to your library`,
    ...(folderGone ? ['The process is at the top, as its folder is gone'] : []),
    ...ifAny(unfinished, unfinishedText),
  ].join('. ');
}

/** A process counts as its SOPs, and as itself only when it has none. Those that landed before a failure count too. */
export function outcomesOfProcess(reply: ProcessAdmitReply): Outcome[] {
  const { waiting, members = 0, admitted = 0, unfinished = 0 } = reply;
  const sent = waiting && { waiting };
  // A waiting process counts all its members, a landed one only those admitted. The first
  // `unfinished` of them carry the mark; which ones is of no matter, as only their number is told.
  const each = Array.from({ length: waiting ? members : admitted }, (_, at) => ({
    ok: true,
    ...sent,
    unfinished: at < unfinished,
  }));
  // However many SOPs failed, the failure is a single entry. Two admitted before it, one of them
  // unfinished, make three outcomes.
  if (!reply.ok) return [...each, { ok: false }];
  // The process speaks for itself only when no SOP does, so the totals never count both.
  return each.length > 0 ? each : [{ ok: true, ...sent, process: true }];
}

export function arrivalsOutcomeText(outcomes: Outcome[]): string {
  // Failed outcomes are left out here and get their own phrase at the end of the list.
  const count = (holds: (outcome: Outcome) => unknown) => outcomes.filter((one) => one.ok && holds(one)).length;
  // The tests keep the phrases apart, so that no outcome of a process or an SOP is told twice. A
  // change that is still waiting counts among the SOPs sent for approval, not among the approved
  // changes.
  const phrases = [
    ...ifAny(
      count((one) => !one.process && one.waiting),
      (n) => `${sops(n)} sent for approval`,
    ),
    ...ifAny(
      count((one) => !one.process && !one.waiting && !one.kind),
      (n) => `${sops(n)} added to your library`,
    ),
    ...ifAny(
      count((one) => !one.waiting && one.kind),
      (n) => `${changes(n)} approved`,
    ),
    ...ifAny(
      count((one) => one.process && one.waiting),
      (n) => `${countedProcesses(n)} sent for approval`,
    ),
    ...ifAny(
      count((one) => one.process && !one.waiting),
      (n) => `${countedProcesses(n)} added to your library`,
    ),
    ...ifAny(outcomes.filter(({ ok }) => !ok).length, (n) => `${n} could not be added`),
  ];
  if (phrases.length === 0) return 'Nothing was added.';
  // The set merges equal sentences: two edited parents without a version number give one remark,
  // while different versions each keep their own.
  const edited = new Set(outcomes.filter(({ parentWasEdited }) => parentWasEdited).map(editedParentText));
  return [
    `${phrases.join(', ')}.`,
    ...ifAny(
      count((one) => one.unfinished),
      unfinishedText,
    ),
    ...edited,
  ].join(' ');
}
