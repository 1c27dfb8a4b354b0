// The one reader of an SOP that a model wrote. It takes the fields that were asked for, each with its type, and
// nothing else: a picture or a document can talk a model into writing an id or a path.

import { localDay } from '../../../shared/local-day.ts';
import type { ChangelogEntry, Manifest, Step } from '../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, textOr } from '../../../shared/plain.ts';

const TEXT_FIELDS = ['title', 'overview', 'category', 'subcategory', 'author', 'department', 'version'] as const;

export type ModelDetails = Partial<
  Pick<Manifest, (typeof TEXT_FIELDS)[number] | 'created_at' | 'tags' | 'warnings' | 'changelog'>
>;
export type ModelStep = Required<Pick<Step, 'instruction' | 'notes' | 'image_caption'>>;
export type ModelSop = ModelDetails & { steps: (ModelStep & { step_number: number })[] };

const textsOf = (list: unknown) => listOf(list).flatMap((entry) => textOr(entry).trim() || []);
const isDate = (value: unknown): value is string => typeof value === 'string' && !Number.isNaN(Date.parse(value));

function readChange(entry: unknown): ChangelogEntry[] {
  const { version, change, date } = fieldsOf(entry);
  if (typeof version !== 'string' || typeof change !== 'string') return [];
  return [{ version, change, ...(isDate(date) && { date: localDay(date) }) }];
}

/** A field that is missing, or of another type, stays missing. */
export function readModelDetails(value: unknown): ModelDetails {
  const given = fieldsOf(value);
  const details: ModelDetails = {};
  for (const field of TEXT_FIELDS) {
    const text = given[field];
    if (typeof text === 'string') details[field] = text.trim();
  }
  if (isDate(given.created_at)) details.created_at = given.created_at;
  if (Array.isArray(given.tags)) details.tags = textsOf(given.tags);
  if (Array.isArray(given.warnings)) details.warnings = textsOf(given.warnings);
  if (Array.isArray(given.changelog)) details.changelog = given.changelog.flatMap(readChange);
  return details;
}

export function readModelStep(entry: unknown): ModelStep {
  const { instruction, notes, image_caption } = fieldsOf(entry);
  return { instruction: textOr(instruction), notes: textOr(notes), image_caption: textOr(image_caption) };
}

/** Entries that are no records are dropped, and the steps are numbered by their place. */
export function readModelSop(value: unknown): ModelSop {
  const steps = listOf(fieldsOf(value).steps).filter(isRecord);
  return {
    ...readModelDetails(value),
    steps: steps.map((step, at) => ({ step_number: at + 1, ...readModelStep(step) })),
  };
}
