// A process is an ordered group of SOPs and notes, with an optional intro and a history of its edits.
// Fields that begin with an underscore tell what reading the file found; they are never written to it.

export const MAX_PROCESS_STEPS = 5000;

/** Between these, its date of creation is taken. */
export const PROCESS_DAYS = Object.freeze({ first: '1970-01-01', last: '3000-12-31' });
export const isProcessDay = (day: string): boolean =>
  /^\d{4}-\d\d-\d\d$/.test(day) && day >= PROCESS_DAYS.first && day <= PROCESS_DAYS.last;

export interface SopStep {
  type: 'sop';
  /** Null when the file held no valid id: such a step never finds its SOP. */
  ref_lineage_id: string | null;
  title_snapshot: string;
  version_snapshot: string;
  added_at: string;
}

export interface TextStep {
  type: 'text';
  text_title: string;
  text_body: string;
  added_at: string;
}

/** What a person writes in a note. Reading, checking, comparing and saving all go by `noteText` or this list. */
export type NoteText = Omit<TextStep, 'type' | 'added_at'>;

/** The build fails here while a text is missing. */
const NOTE_PARTS: Readonly<Record<keyof NoteText, true>> = { text_title: true, text_body: true };
export const NOTE_TEXTS = Object.keys(NOTE_PARTS) as readonly (keyof NoteText)[];

export const noteText = (textOf: (field: keyof NoteText) => string): NoteText =>
  Object.fromEntries(NOTE_TEXTS.map((field) => [field, textOf(field)])) as unknown as NoteText;

/** Stands for a step that this release does not understand and writes back as it was. */
export interface UnsupportedStep {
  type: string;
  title?: string;
  _unsupported: true;
  /** Its place among the file's unsupported steps, from 0. */
  _unsupportedIndex: number;
}

export type ProcessStep = SopStep | TextStep | UnsupportedStep;

export const isUnsupportedStep = (step: ProcessStep): step is UnsupportedStep => '_unsupported' in step;

/** One that is not understood may bear the same type. */
export const isSopStep = (step: ProcessStep): step is SopStep => !isUnsupportedStep(step) && step.type === 'sop';

export interface ProcessIntro {
  heading: string;
  body: string;
}

export interface ProcessHistoryEntry {
  at: string;
  author: string;
  kind: 'created' | 'edited';
  changes: string[];
  _unsupported?: true;
}

export type ReadOnlyReason = 'too-many-steps' | 'too-many-history-entries' | 'too-many-fields';

export interface Process {
  schema: string;
  id: string;
  title: string;
  intro: ProcessIntro | null;
  department: string;
  steps: ProcessStep[];
  created_at: string;
  updated_at: string;
  author: string;
  /** Oldest first. */
  history: ProcessHistoryEntry[];
  /** A sign of where the program has put the file. A copy that somebody has made lies elsewhere. */
  place?: string;
  _newerFormat?: true;
  /** The file holds more than was read, so writing this record would lose some of it. */
  _readOnly?: ReadOnlyReason;
  _tooManySteps?: true;
  _stepCount?: number;
}

/** Heading and body as one text. */
export const introText = (intro: ProcessIntro | null): string =>
  [intro?.heading.trim(), intro?.body.trim()].filter(Boolean).join('\n');
