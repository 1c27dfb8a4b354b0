// Turns the text of a process file into a record. In our own format a wrong value gives way to its default;
// in a newer release's file, whatever we would have to change is kept exactly as it was read.

import { isDeepStrictEqual } from 'node:util';
import { fieldsOf, isRecord, listOf, type PlainRecord, textOr } from '../../shared/plain.ts';
import {
  MAX_PROCESS_STEPS,
  type Process,
  type ProcessHistoryEntry,
  type ProcessIntro,
  type ProcessStep,
  type ReadOnlyReason,
  type SopStep,
  type UnsupportedStep,
} from '../../shared/process.ts';
import { docIdOrNull, isValidDocId } from '../packages/ids.ts';
import { type KeptProcess, keepsContent, MARKER_KEYS, VERBATIM, withExtras } from './kept-content.ts';
import { isNewerProcessSchema, isWorthKeeping, makeTextStep, PROCESS_SCHEMA_FAMILY } from './process-format.ts';

/**
 * Reading past a limit doesn't fail. The rest is cut off and the process is marked read-only, so
 * that the shortened record can't replace the fuller file.
 */
const MAX_HISTORY_ENTRIES = 20_000;
const MAX_FIELDS_PER_OBJECT = 1000;

/**
 * One object for a whole file, passed to every reader and changed by them: it numbers the
 * placeholders and remembers the first limit passed.
 */
interface Reading {
  newer: boolean;
  unsupportedSteps: number;
  /** The first limit that the file went past. */
  readOnly?: ReadOnlyReason;
}

/** Throws when the text is not a process. */
export function parseProcess(text: string): Process {
  const file: unknown = JSON.parse(text);
  if (!isRecord(file)) throw new Error('Not a process: expected a JSON object');
  const schema = textOr(file.schema);
  if (!schema.startsWith(PROCESS_SCHEMA_FAMILY)) throw new Error('Not a process: missing ostrel.process schema tag');
  if (!isValidDocId(file.id)) throw new Error('Not a process: missing or invalid id');

  // The steps are read before the history, then the intro, then the top fields, and the first
  // limit passed names the reason. A file with 5001 steps and too many fields is “too-many-steps”.
  const reading: Reading = { newer: isNewerProcessSchema(schema), unsupportedSteps: 0 };
  const steps = atMost(listOf(file.steps), MAX_PROCESS_STEPS, 'too-many-steps', reading)
    .map((step) => readStep(step, reading))
    .filter(isWorthKeeping);
  const history = atMost(listOf(file.history), MAX_HISTORY_ENTRIES, 'too-many-history-entries', reading)
    .filter((entry) => reading.newer || isRecord(entry))
    .map((entry) => readHistoryEntry(entry, reading));
  const known: Process = {
    schema,
    id: file.id,
    title: textOr(file.title),
    intro: readIntro(file.intro, reading),
    department: textOr(file.department),
    steps,
    created_at: textOr(file.created_at),
    updated_at: textOr(file.updated_at),
    author: textOr(file.author),
    history,
    ...(typeof file.place === 'string' && { place: file.place }),
  };
  const process = withUnknownFields(known, file, reading);

  // Our marks are set only after the unknown fields were taken over. That step drops marks of the
  // same names in the file, so a file can't declare itself read-only.
  if (reading.newer) process._newerFormat = true;
  if (reading.readOnly) process._readOnly = reading.readOnly;
  if (reading.readOnly === 'too-many-steps') {
    process._tooManySteps = true;
    // Counted in the file, because the steps on the record have been cut to the limit.
    process._stepCount = listOf(file.steps).length;
  }
  return process;
}

function atMost<T>(list: T[], most: number, reason: ReadOnlyReason, reading: Reading): T[] {
  if (list.length > most) reading.readOnly ??= reason;
  return list.slice(0, most);
}

/**
 * The limit counts all fields of the object, known ones included. Names already on the known part
 * are left out, so a wrong value that gave way to its default doesn't come back as an unknown
 * field.
 */
function withUnknownFields<T extends object>(known: T, raw: PlainRecord, reading: Reading): T & KeptProcess {
  const fields = atMost(Object.entries(raw), MAX_FIELDS_PER_OBJECT, 'too-many-fields', reading);
  return withExtras(
    known,
    fields.filter(([name]) => !Object.hasOwn(known, name) && !MARKER_KEYS.has(name)),
  );
}

/**
 * A field missing from the file is no change, although the record now has a default for it. Only a
 * value that is there and reads differently counts, such as a title of 5 that becomes an empty
 * text.
 */
const changedByReading = (known: object, raw: PlainRecord) =>
  Object.entries(known).some(([name, value]) => Object.hasOwn(raw, name) && !isDeepStrictEqual(raw[name], value));

function readIntro(raw: unknown, reading: Reading): ProcessIntro | null {
  if (!isRecord(raw)) return null;
  const intro = withUnknownFields({ heading: textOr(raw.heading), body: textOr(raw.body) }, raw, reading);
  // An intro with neither heading nor body becomes null, unless it carries unknown fields that
  // would be lost.
  return intro.heading || intro.body || keepsContent(intro) ? intro : null;
}

function readStep(raw: unknown, reading: Reading): ProcessStep {
  // A step without a type is read as an SOP. Other kinds, and values that are no objects, become
  // placeholders in any format.
  if (!isRecord(raw) || (raw.type !== undefined && raw.type !== 'sop' && raw.type !== 'text')) {
    return placeholderFor(raw, reading);
  }
  // The file's own time is passed as now, so reading a note doesn't stamp it with the current
  // time.
  const known = raw.type === 'text' ? makeTextStep(raw, { now: textOr(raw.added_at) }) : readSopStep(raw);
  const step = withUnknownFields(known, raw, reading);
  // In a newer file such a step becomes a placeholder. An empty note would otherwise be filtered
  // out by parseProcess, and an SOP reference we can't read would be written back as null.
  const meansNothingHere = known.type === 'sop' ? known.ref_lineage_id === null : !isWorthKeeping(step);
  return reading.newer && (meansNothingHere || changedByReading(known, raw)) ? placeholderFor(raw, reading) : step;
}

function readSopStep(raw: PlainRecord): SopStep {
  return {
    type: 'sop',
    ref_lineage_id: docIdOrNull(raw.ref_lineage_id),
    title_snapshot: textOr(raw.title_snapshot),
    version_snapshot: textOr(raw.version_snapshot),
    added_at: textOr(raw.added_at),
  };
}

/**
 * The raw value under VERBATIM is what gets written; the other fields are only for showing. The
 * numbers start at 0 in each file and follow the order of the steps.
 */
function placeholderFor(raw: unknown, reading: Reading): UnsupportedStep & KeptProcess {
  const { type, title } = fieldsOf(raw);
  return {
    type: textOr(type),
    _unsupported: true,
    _unsupportedIndex: reading.unsupportedSteps++,
    ...(typeof title === 'string' && { title }),
    [VERBATIM]: raw,
  };
}

function readHistoryEntry(raw: unknown, reading: Reading): ProcessHistoryEntry & KeptProcess {
  const { at, author, kind, changes } = fieldsOf<ProcessHistoryEntry>(raw);
  const known: ProcessHistoryEntry = {
    at: textOr(at),
    author: textOr(author),
    kind: kind === 'created' ? 'created' : 'edited',
    changes: listOf(changes).filter((line) => typeof line === 'string'),
  };
  if (!isRecord(raw)) return { ...known, _unsupported: true, [VERBATIM]: raw };
  const entry = withUnknownFields(known, raw, reading);
  // The entry is shown with our reading, so an unknown kind appears as “edited”, but the raw value
  // is what goes back into the file.
  return reading.newer && changedByReading(known, raw) ? { ...entry, [VERBATIM]: raw } : entry;
}
