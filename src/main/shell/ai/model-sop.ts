// The one reader of an SOP that a model wrote. It takes the fields that were asked for, each with its type, and
// nothing else: a picture or a document can talk a model into writing an id or a path. It is lenient with their form,
// for a model has its bad days: names that are nearly right, numbers as texts, a list without its document.

import { localDay } from '../../../shared/local-day.ts';
import type { Manifest, Step } from '../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import type { Assumed } from '../../../shared/requests/capture.ts';

const TEXT_FIELDS = ['title', 'overview', 'category', 'subcategory', 'author', 'department'] as const;

export type ModelDetails = Partial<Pick<Manifest, (typeof TEXT_FIELDS)[number] | 'tags' | 'warnings'>>;
export type ModelStep = Required<Pick<Step, 'instruction' | 'notes' | 'image_caption'>>;
/** As a prompt tells it. */
export type ToldStep = Pick<ModelStep, 'instruction' | 'notes'>;

/** A step with what else was asked of it. */
export interface ReadStep extends ModelStep {
  /** As the model counted; null when it gave none. */
  number: number | null;
  /** The numbers of the pieces that it was written from (`named-pieces.ts`). */
  from: number[];
  /** The model says that its picture shows nothing to be done. */
  isSkipped?: true;
  proposedCrop?: unknown;
}

/** What the program knows of a new SOP before any model is asked. */
export interface KnownFacts {
  author: string;
  department: string;
  /** Of these, what the user has not set: the document itself may know better. */
  assumed?: Readonly<Assumed>;
  /** ISO 8601. */
  createdAt: string;
}

/** The names under which models write what was asked for as the first of them. */
const NAMES = Object.freeze({
  steps: ['steps', 'procedure', 'instructions', 'actions', 'items'],
  instruction: ['instruction', 'text', 'step', 'action', 'instructions', 'title', 'description', 'content'],
  /** All of them are kept. */
  notes: ['description', 'details', 'notes', 'note', 'remark', 'warning', 'warnings'],
  image_caption: ['image_caption', 'caption'],
  number: ['frame', 'step_number', 'number', 'step', 'id'],
});

const textsOf = (list: unknown) => listOf(list).flatMap((entry) => textOr(entry).trim() || []);
/** A list of texts is a text with so many lines. */
const textIn = (value: unknown) => (Array.isArray(value) ? textsOf(value).join('\n') : textOr(value).trim());

/** "3", "3.", "Step 3" or "Frame 3" under one of the names counts the step, and is no word of it. */
const STEP_NUMBER = /^(?:(?:step|frame) )?(\d{1,4})\.?$/i;

const firstText = (record: PlainRecord, names: readonly string[]) =>
  names.map((name) => textIn(record[name])).find((text) => text !== '' && !STEP_NUMBER.test(text)) ?? '';

function numberIn(record: PlainRecord): number | null {
  const digits = NAMES.number.map((name) => STEP_NUMBER.exec(`${record[name]}`.trim())?.[1]);
  const found = digits.find(Boolean);
  return found === undefined ? null : Number(found);
}

/** Some models write them as texts: "12", "{12}". */
const piecesIn = (value: unknown) => listOf(value).flatMap((entry) => `${entry}`.match(/\d{1,6}/)?.map(Number) ?? []);

const headingsIn = (value: unknown): Heading[] =>
  listOf(value).flatMap((entry) => {
    const { number = entry, text } = fieldsOf(entry);
    return piecesIn([number]).map((piece) => ({ piece, words: textIn(text) }));
  });

function readModelStep(entry: unknown): ReadStep {
  if (typeof entry === 'string') {
    return { instruction: entry.trim(), notes: '', image_caption: '', number: null, from: [] };
  }
  const record = fieldsOf(entry);
  const beside = new Set(NAMES.notes.map((name) => textIn(record[name])).filter(Boolean));
  const instruction = firstText(record, NAMES.instruction) || ([...beside][0] ?? '');
  beside.delete(instruction);
  return {
    instruction,
    notes: [...beside].join('\n'),
    image_caption: firstText(record, NAMES.image_caption),
    number: numberIn(record),
    from: piecesIn(record.from),
    ...(record.skip === true && { isSkipped: true }),
    ...(record.crop_hint !== undefined && { proposedCrop: record.crop_hint }),
  };
}

export const isWritten = ({ instruction }: Pick<ModelStep, 'instruction'>): boolean => instruction.trim() !== '';

/** The list of steps in a reply: the reply itself, or under its name or nearly that. Some models number by keys. */
function stepListIn(value: unknown): unknown[] | null {
  if (Array.isArray(value)) return value;
  const record = fieldsOf(value);
  for (const name of NAMES.steps) {
    const found = record[name];
    if (Array.isArray(found)) return found;
    if (isRecord(found)) return stepListIn(found) ?? Object.values(found);
  }
  return null;
}

/** Some models put the document into another: {"sop": {…}}. */
function documentIn(value: unknown): unknown {
  if (stepListIn(value)) return value;
  return Object.values(fieldsOf(value)).find((inner) => isRecord(inner) && stepListIn(inner)) ?? value;
}

/** A field that is missing, or of another type, stays missing. */
function readDetails(given: PlainRecord): ModelDetails {
  const details: ModelDetails = {};
  for (const field of TEXT_FIELDS) {
    const text = given[field];
    if (typeof text === 'string') details[field] = text.trim();
  }
  if (Array.isArray(given.tags)) details.tags = textsOf(given.tags);
  if (given.warnings !== undefined) details.warnings = textsOf([given.warnings].flat());
  return details;
}

export interface Heading {
  piece: number;
  /** Empty when it stays as it is written. */
  words: string;
}

/** The numbers of the pieces from which no step was written. */
export interface Apart {
  /** In another field of the document. */
  elsewhere: number[];
  /** Those that tell nobody what to do, and that no step needs: they stay where they are, as they are written. */
  explains: number[];
  /** Those that say nothing about the procedure, such as a greeting. */
  omitted: number[];
  /** Those that only head a section, in the SOP's own language. */
  headings: Heading[];
  /** Those that tell the source's own earlier versions. */
  history: number[];
}

export interface ModelSop extends Apart {
  details: ModelDetails;
  /** An entry that is no step keeps its place, without words: it may stand for a picture. Null without any list. */
  steps: ReadStep[] | null;
  /** The record itself, for a field that only one road asks for. */
  record: PlainRecord;
}

export function readModelSop(value: unknown): ModelSop {
  const document = documentIn(value);
  const record = fieldsOf(document);
  const steps = stepListIn(document)?.map(readModelStep) ?? null;
  return {
    details: readDetails(record),
    steps,
    record,
    elsewhere: piecesIn(record.elsewhere),
    explains: piecesIn(record.explains),
    omitted: piecesIn(record.omitted),
    headings: headingsIn(record.headings),
    history: piecesIn(record.history),
  };
}

/** What no reply decides: when an SOP was made, its first version, and whatever the user has set. */
export function withKnownFacts(details: ModelDetails, known: KnownFacts) {
  const decide = (field: 'author' | 'department') => (known.assumed?.includes(field) && details[field]) || known[field];
  return {
    ...details,
    author: decide('author'),
    department: decide('department'),
    created_at: known.createdAt,
    version: '1.0',
    changelog: [{ version: '1.0', date: localDay(known.createdAt), change: 'Initial document created.' }],
  };
}
