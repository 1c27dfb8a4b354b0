// What of an SOP is translated: its free texts, each tagged with its place, so that they find their way back.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, type PlainRecord } from '../../../shared/plain.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';

export const TOP_TEXTS = ['title', 'overview'] as const;

/** The texts of the element at place `i` of a list. */
export type IndexedEntry = { i: number } & PlainRecord;

export interface TranslationPayload {
  steps: IndexedEntry[];
  title?: string;
  overview?: string;
  warnings?: IndexedEntry[];
  changelog?: IndexedEntry[];
}

export const hasContent = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

function textsOf(holder: unknown, fields: readonly string[]): Record<string, string> {
  const values = fieldsOf(holder);
  return Object.fromEntries(fields.flatMap((field) => (hasContent(values[field]) ? [[field, values[field]]] : [])));
}

export function extractTranslatable(doc: StoredManifest): TranslationPayload {
  const warnings = listOf(doc.warnings).flatMap((text, i) => (hasContent(text) ? [{ i, text }] : []));
  const changelog = listOf(doc.changelog)
    .map((entry, i) => ({ i, change: fieldsOf(entry).change }))
    .filter(({ change }) => hasContent(change));
  return {
    steps: listOf(doc.steps).map((step, i) => ({ i, ...textsOf(step, STEP_TEXTS) })),
    ...textsOf(doc, TOP_TEXTS),
    ...(warnings.length > 0 && { warnings }),
    ...(changelog.length > 0 && { changelog }),
  };
}

/** Of two entries for one place the later counts. */
export const entriesByPlace = (entries: readonly IndexedEntry[] = []): Map<number, IndexedEntry> =>
  new Map(entries.map((entry) => [entry.i, entry]));

/** Only a text replaces a text: nothing is wiped, and nothing is filled that was empty. */
function overlay(holder: unknown, translated: unknown, fields: readonly string[]): void {
  if (isRecord(holder)) Object.assign(holder, textsOf(translated, Object.keys(textsOf(holder, fields))));
}

/** A copy of the document in the other language. */
export function applyTranslationToDocument<Doc extends StoredManifest>(
  doc: Doc,
  translated: TranslationPayload | null | undefined,
): Doc {
  const copy = structuredClone(doc);
  if (!translated) return copy;
  overlay(copy, translated, TOP_TEXTS);
  for (const { i, ...texts } of translated.steps) overlay(listOf(copy.steps)[i], texts, STEP_TEXTS);
  for (const { i, ...texts } of translated.changelog ?? []) overlay(listOf(copy.changelog)[i], texts, ['change']);
  const warnings = listOf(copy.warnings);
  for (const { i, text } of translated.warnings ?? []) {
    if (hasContent(warnings[i]) && hasContent(text)) warnings[i] = text;
  }
  return copy;
}
