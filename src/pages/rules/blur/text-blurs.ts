// A blur's words in the texts of an SOP. They are not masked at once: the blur holds the fields in which they stand,
// and the masks are laid over when drawing, and enter the record only when the blurs are written.

import { maskBlurPhrases } from '../../../shared/blur-phrases.ts';
import type { BlurRow } from '../../../shared/requests/step-blur.ts';
import type { DocumentView, StepView } from '../../../shared/sop-view.ts';
import { type StepText, stepTexts } from '../../../shared/step-texts.ts';

/**
 * "title", "overview", "warnings", "tags", or `textBlurKey`. Texts that stand in a list share one path, for their
 * places in it change while they are held.
 */
export type TextBlurPath = string;
export type StepField = StepText | 'labels';

export interface TextEntry {
  path: TextBlurPath;
  value: string;
}

/** By row id. */
export type HeldPaths = ReadonlyMap<string, readonly TextBlurPath[]>;
export type PhrasesByPath = ReadonlyMap<TextBlurPath, readonly string[]>;
type Row = Pick<BlurRow, 'id' | 'on' | 'texts'>;
type Rewrite = (text: string, path: TextBlurPath) => string;

export interface TextHits {
  /** Hits that are not replaced, and those that are. */
  n: number;
  heldN: number;
}

export const textBlurKey = (stepId: string, field: StepField): TextBlurPath => `s:${stepId}:${field}`;

function rewriteStep<Step extends StepView>(step: Step, rewrite: Rewrite): Step {
  let isChanged = false;
  function to(text: string, field: StepField): string {
    const next = rewrite(text, textBlurKey(step.id, field));
    isChanged ||= next !== text;
    return next;
  }
  const next = {
    ...step,
    ...stepTexts(step, (field) => to(step[field] ?? '', field)),
    annotations: step.annotations.map((mark) =>
      mark.type === 'text' && mark.text ? { ...mark, text: to(mark.text, 'labels') } : mark,
    ),
  };
  return isChanged ? next : step;
}

/** The one list of an SOP's texts: whatever reads or masks them goes through here. */
function rewriteTexts<Doc extends DocumentView>(doc: Doc, rewrite: Rewrite): Doc {
  return {
    ...doc,
    title: rewrite(doc.title, 'title'),
    overview: rewrite(doc.overview, 'overview'),
    warnings: doc.warnings.map((warning) => rewrite(warning, 'warnings')),
    tags: doc.tags.map((tag) => rewrite(tag, 'tags')),
    steps: doc.steps.map((step) => rewriteStep(step, rewrite)),
  };
}

export function listTextPaths(doc: DocumentView): TextEntry[] {
  const entries: TextEntry[] = [];
  rewriteTexts(doc, (value, path) => {
    if (value) entries.push({ path, value });
    return value;
  });
  return entries;
}

export function countTextBlurHits(entries: readonly TextEntry[], { texts }: Row, held: readonly TextBlurPath[] = []) {
  const hits = { n: 0, heldN: 0, paths: new Set<TextBlurPath>() };
  for (const { path, value } of texts.length > 0 ? entries : []) {
    const count = maskBlurPhrases(value, texts).hits;
    hits[held.includes(path) ? 'heldN' : 'n'] += count;
    if (count > 0) hits.paths.add(path);
  }
  return hits;
}

/** A row that is switched off masks nothing, but keeps its paths. */
export function heldPhrasesByPath(held: HeldPaths, rows: readonly Row[]): PhrasesByPath {
  const byPath = new Map<TextBlurPath, string[]>();
  for (const { id, texts } of rows.filter(({ on }) => on)) {
    for (const path of held.get(id) ?? []) byPath.set(path, [...(byPath.get(path) ?? []), ...texts]);
  }
  return byPath;
}

export function maskAt(byPath: PhrasesByPath, path: TextBlurPath, text: string): string {
  const phrases = byPath.get(path);
  return phrases ? maskBlurPhrases(text, phrases).masked : text;
}

/** The very same record when no text changes. */
export function applyTextBlurs<Doc extends DocumentView>(doc: Doc, byPath: PhrasesByPath): Doc {
  if (listTextPaths(doc).every(({ path, value }) => maskAt(byPath, path, value) === value)) return doc;
  const masked = rewriteTexts(doc, (text, path) => maskAt(byPath, path, text));
  return { ...masked, tags: [...new Set(masked.tags)] };
}

/** Writing blurs changes neither the past, the SOP's details nor its file's name, and texts only on request. */
export function stillShownNotices(doc: DocumentView, phrases: string[], hasEarlierVersions: boolean): string[] {
  const holds = (text: string) => maskBlurPhrases(text, phrases).hits > 0;
  return [
    countTextBlurHits(listTextPaths(doc), { id: '', on: true, texts: phrases }).n > 0 &&
      'The text still shows what you blurred on the pictures.',
    hasEarlierVersions && 'Earlier versions still show what you blurred. Delete them in History if nobody may see it.',
    doc.changelog.some(({ change }) => holds(change)) && 'The change log still shows what you blurred.',
    holds(doc.imported_history ?? '') && 'The file still holds what you blurred, in the history imported with it.',
    [doc.author, doc.department, doc.category].some(holds) &&
      'The author, department or category still shows what you blurred.',
    holds(doc.slug.replaceAll('_', ' ')) && 'The file’s name still shows what you blurred.',
  ].filter((notice) => notice !== false);
}

/** What masking one field of a capture did. Those are masked at once, and the change is kept for Undo. */
export interface MaskChange {
  path: string;
  before: string;
  after: string;
  n: number;
}

export function previewBlurMasks(entries: readonly TextEntry[], { texts }: Row): MaskChange[] {
  return entries.flatMap(({ path, value }) => {
    const { masked, hits } = maskBlurPhrases(value, texts);
    return hits > 0 ? [{ path, before: value, after: masked, n: hits }] : [];
  });
}

/** A field that was edited since stays as it is. */
export function revertBlurMasks(entries: readonly TextEntry[], changes: readonly MaskChange[]): TextEntry[] {
  return changes
    .filter(({ path, after }) => entries.some((entry) => entry.path === path && entry.value === after))
    .map(({ path, before }) => ({ path, value: before }));
}
