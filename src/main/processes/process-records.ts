// The record of a new process and of an edited one, from what a page sent. Nothing is written here.
// Both throw "PROCESS_TOO_MANY_STEPS", whose message is meant for the user.

import { type LibraryTree, rowsByLineage } from '../../shared/listing.ts';
import { isRecord, textOr, textOrNull, type Untested } from '../../shared/plain.ts';
import { isProcessDay, type Process, type ProcessHistoryEntry, type ProcessIntro } from '../../shared/process.ts';
import type { ProcessContent } from '../../shared/requests/processes.ts';
import { diffProcess } from './diff-process.ts';
import { createProcess } from './process-format.ts';
import { cleanPayloadSteps, preserveUnknownFrom, rebaseSteps } from './rebase-steps.ts';

/** The library as it is listed, and the time in ISO form. */
export interface Moment {
  tree: LibraryTree;
  now: string;
}

/** A day without a time means that day's midnight, wherever the file is read. */
function coerceProcessCreatedAt(value: unknown, fallback: string): string {
  const text = textOr(value).trim();
  const day = text.slice(0, 10);
  if (!isProcessDay(day)) return fallback;
  const candidate = text.includes('T') ? text : `${day}T00:00:00`;
  return Number.isNaN(Date.parse(candidate)) ? fallback : candidate;
}

const readIntro = (sent: unknown): ProcessIntro | null =>
  isRecord(sent) ? { heading: textOr(sent.heading), body: textOr(sent.body) } : null;

function contentOf(sent: Untested<ProcessContent>, { tree, now }: Moment, prior: Pick<Process, 'steps'>) {
  const steps = rebaseSteps(prior, cleanPayloadSteps(sent.steps, rowsByLineage(tree), now));
  return { title: textOr(sent.title), intro: readIntro(sent.intro), steps };
}

/** `source` is a record whose history and unknown content the new one takes over. */
export function mintNewProcess(
  sent: Untested<ProcessContent>,
  moment: Moment,
  { keepId, source }: { keepId?: string; source?: Process } = {},
): Process {
  const fields = {
    ...contentOf(sent, moment, source ?? { steps: [] }),
    author: textOr(sent.author),
    department: textOr(sent.department),
    history: source?.history.length ? source.history : undefined,
  };
  const made = createProcess(fields, { now: coerceProcessCreatedAt(sent.createdAt, moment.now), id: keepId });
  const process = { ...made, updated_at: moment.now };
  return source ? preserveUnknownFrom(source, process) : process;
}

export function editedProcess(prior: Process, sent: Untested<ProcessContent & { editor: string }>, moment: Moment) {
  const { now } = moment;
  const createdAt = prior.created_at || now;
  const fields = {
    ...contentOf(sent, moment, prior),
    author: textOr(sent.author, prior.author),
    department: textOr(sent.department, prior.department),
  };
  const next = createProcess(fields, { id: prior.id, now: coerceProcessCreatedAt(sent.createdAt, createdAt) });

  const history: ProcessHistoryEntry[] = [...prior.history];
  if (history.length === 0) history.push({ at: createdAt, author: prior.author, kind: 'created', changes: [] });
  const changes = diffProcess(prior, next);
  const author = textOrNull(sent.editor) ?? textOrNull(sent.author) ?? prior.author;
  if (changes.length > 0) history.push({ at: now, author, kind: 'edited', changes });

  return preserveUnknownFrom(prior, { ...next, history, updated_at: now });
}

/** Of two files of one process: whether the first has had an edit of which the other knows nothing. */
export function hasEditsBeyond(process: Process, other: Process): boolean {
  const last = process.history.findLast(({ kind }) => kind === 'edited');
  return last !== undefined && !other.history.some(({ at, author }) => at === last.at && author === last.author);
}
