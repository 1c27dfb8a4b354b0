// The tag that says which release wrote a process file, and the defaults of new processes and steps.

import { textOr, type Untested } from '../../shared/plain.ts';
import {
  isUnsupportedStep,
  NOTE_TEXTS,
  type NoteText,
  noteText,
  type Process,
  type ProcessStep,
  type SopStep,
  type TextStep,
} from '../../shared/process.ts';
import { docIdOrNull, isValidDocId, mintDocId } from '../packages/ids.ts';
import { PROCESS_EXT } from '../storage/library-names.ts';
import { keepsContent } from './kept-content.ts';

export const PROCESS_SCHEMA_FAMILY = 'ostrel.process/';
const PROCESS_SCHEMA_VERSION = 3;
const PROCESS_SCHEMA = PROCESS_SCHEMA_FAMILY + PROCESS_SCHEMA_VERSION;

export const isProcessFile = (name: string): boolean => name.endsWith(PROCESS_EXT);

export function processSchemaVersion(tag: string): number | null {
  const digits = tag.startsWith(PROCESS_SCHEMA_FAMILY) ? tag.slice(PROCESS_SCHEMA_FAMILY.length) : '';
  return /^\d{1,6}$/.test(digits) ? Number(digits) : null;
}

/** A tag that we cannot number counts as newer. Older ones are read as they are. */
export const isNewerProcessSchema = (tag: string): boolean =>
  (processSchemaVersion(tag) ?? Number.POSITIVE_INFINITY) > PROCESS_SCHEMA_VERSION;

/** False for a blank note, and for a placeholder that has lost what it stood for. */
export function isWorthKeeping(step: ProcessStep): boolean {
  if (keepsContent(step)) return true;
  return !isUnsupportedStep(step) && (step.type === 'sop' || NOTE_TEXTS.some((field) => step[field] !== ''));
}

type NewProcess = Partial<Pick<Process, 'title' | 'intro' | 'department' | 'steps' | 'author' | 'history'>>;

export function createProcess(fields: NewProcess, options: { now?: string; id?: string } = {}): Process {
  const { title = '', intro = null, department = '', steps = [], author = '' } = fields;
  const { now = new Date().toISOString() } = options;
  return {
    schema: PROCESS_SCHEMA,
    id: docIdOrNull(options.id) ?? mintDocId(),
    title,
    intro: intro && (intro.heading || intro.body || keepsContent(intro)) ? intro : null,
    department,
    steps: steps.filter(isWorthKeeping),
    created_at: now,
    updated_at: now,
    author,
    history: fields.history ?? [{ at: now, author, kind: 'created', changes: [] }],
  };
}

/** From a listing row or a manifest. A step follows the SOP's lineage, so it finds every later version. */
export function makeStep(
  sop: { lineage_id?: unknown; title?: unknown; version?: unknown },
  { now = new Date().toISOString() } = {},
): SopStep {
  if (!isValidDocId(sop.lineage_id)) throw new Error('Cannot add SOP to process: missing or invalid lineage id');
  return {
    type: 'sop',
    ref_lineage_id: sop.lineage_id,
    title_snapshot: textOr(sop.title),
    version_snapshot: textOr(sop.version),
    added_at: now,
  };
}

export function makeTextStep(note: Untested<NoteText>, { now = new Date().toISOString() } = {}): TextStep {
  return { type: 'text', ...noteText((field) => textOr(note[field])), added_at: now };
}
