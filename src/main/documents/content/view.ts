// A working copy as the pages see it: every field has its type, whatever another program wrote into the file.

import { DEFAULT_GROUP, type StoredManifest, type StoredStep, stepsOf } from '../../../shared/manifest.ts';
import type { Mark } from '../../../shared/marks.ts';
import { fieldsOf, finiteOrNull, isRecord, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import type { ChangelogView, CropView, DocumentView, StepView } from '../../../shared/sop-view.ts';
import { stepTexts } from '../../../shared/step-texts.ts';
import type { Files } from '../../kit/files.ts';
import { sanitizeBlurStrokes } from '../../packages/blur-strokes.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { hasEditedImage, inlineImageDataUri, resolveStepFramePaths } from '../../packages/step-image.ts';
import type { WorkingManifest } from '../working/working-manifest.ts';
import { findEditedImage } from './edited-picture.ts';
import { stepIdsOf } from './step-ids.ts';

/**
 * Both the width/height and the w/h spelling are copied under their own keys; cropView converts
 * neither into the other.
 */
const CROP_NUMBERS = ['x', 'y', 'width', 'height', 'w', 'h'] as const;

/** The value as text, without halves of a character that have lost their other half. */
export function stripSurrogates(value: unknown): string {
  // A number is turned into text first, so a stored version of 2 reads "2". With the u flag,
  // \p{Surrogate} matches only a lone half, so a whole emoji stays as it is.
  return (typeof value === 'number' ? String(value) : textOr(value)).replace(/\p{Surrogate}/gu, '');
}

/**
 * One original frame is enough even without a frames_dir. The answer serves the document's
 * is_illustrated and, through stepView, every step that has no has_screenshot of its own.
 */
const isIllustrated = (doc: StoredManifest) => Boolean(doc.frames_dir) || listOf(doc.original_frames).length > 0;

/** Kinds that a newer release made go to the page too: it sends them back, and so they are kept. */
const isStoredMark = (value: unknown): value is Mark => isRecord(value);

/**
 * Reads each field on its own, so one bad value falls back without spoiling its neighbours. The
 * preferences fill in author and department only where the file leaves no text, and the disk is
 * touched only by way of stepViews. Keys added by a conditional spread are absent, not undefined,
 * when there is nothing to show.
 */
export async function getDocument(
  { wd, slug, doc }: WorkingManifest & { wd: string },
  preferences: Preferences,
  files: Files,
): Promise<DocumentView> {
  const text = stripSurrogates;
  // The default group stands in only for a list that is empty before blank tags are dropped: []
  // gives [DEFAULT_GROUP], while ['a', ' '] gives ['a'].
  const tags = listOf(doc.tags);
  // Read before the object is built, because an empty text must leave imported_history out of the
  // view.
  const importedHistory = text(fieldsOf(doc.provenance).source_changelog_raw);
  return {
    ok: true,
    slug,
    id: docIdOrNull(doc.id),
    lineage_id: docIdOrNull(doc.lineage_id),
    parent_version_id: textOrNull(doc.parent_version_id),
    version_seq: finiteOrNull(doc.version_seq) ?? 1,
    version_kind: textOrNull(doc.version_kind),
    version_pending: Boolean(doc.version_pending),
    pending_publish: doc.pending_publish === true,
    proposed_by: doc.pending_publish === true ? text(doc.proposed_by) : '',
    updated_at: textOrNull(doc.updated_at) ?? textOr(doc.created_at),
    title: text(doc.title) || slug,
    author: text(doc.author) || text(preferences.default_author),
    department: text(doc.department) || text(preferences.default_department),
    category: text(doc.category) || DEFAULT_GROUP,
    created_at: textOr(doc.created_at),
    version: text(doc.version) || '1.0',
    ...(typeof doc.authoring_language === 'string' && { authoring_language: doc.authoring_language }),
    is_illustrated: isIllustrated(doc),
    overview: text(doc.overview),
    warnings: listOf(doc.warnings).map(text),
    changelog: listOf(doc.changelog).map(changelogView),
    ...(importedHistory && { imported_history: importedHistory }),
    tags: tags.length > 0 ? tags.map(text).filter((tag) => tag.trim() !== '') : [DEFAULT_GROUP],
    steps: await stepViews(doc, wd, files),
  };
}

/**
 * The three texts are present for any entry, while the two version fields appear only when the
 * file holds them as strings.
 */
function changelogView(entry: unknown): ChangelogView {
  const { version, date, change, version_id, version_kind } = fieldsOf<ChangelogView>(entry);
  return {
    version: stripSurrogates(version),
    date: stripSurrogates(date),
    change: stripSurrogates(change),
    ...(typeof version_id === 'string' && { version_id }),
    ...(typeof version_kind === 'string' && { version_kind }),
  };
}

/**
 * Ids, frame paths and edited paths are lists parallel to the steps and are joined by position.
 * Filtering or sorting one of them alone would give a step another step's picture or id.
 */
async function stepViews(doc: StoredManifest, wd: string, files: Files): Promise<StepView[]> {
  const steps = stepsOf(doc);
  const ids = stepIdsOf(doc);
  // The document is passed with the same step list that is mapped below, so that position n means
  // the same step in both.
  const framePaths = resolveStepFramePaths({ ...doc, steps });
  // The lookups run side by side, and Promise.all returns their results in step order, whichever
  // finishes first.
  const editedPaths = await Promise.all(steps.map((step) => findEditedImage(step.edited_path, wd, files)));
  return steps.map((step, position) => {
    // Gaps become empty texts here; an empty edited_path then makes stepView leave that key out.
    const shown = {
      id: ids[position] ?? '',
      frame_path: framePaths[position] ?? '',
      edited_path: editedPaths[position] ?? '',
    };
    return stepView(step, shown, isIllustrated(doc));
  });
}

function stepView(
  step: StoredStep,
  { id, frame_path, edited_path }: Pick<StepView, 'id' | 'frame_path' | 'edited_path'>,
  illustrated: boolean,
): StepView {
  // Worked out ahead of the object, since a result that is empty-handed must leave the key out.
  const blur_strokes = sanitizeBlurStrokes(step.blur_strokes);
  return {
    id,
    step_number: finiteOrNull(step.step_number) ?? 0,
    frame_path,
    ...stepTexts(step, (field) => stripSurrogates(step[field])),
    has_screenshot:
      typeof step.has_screenshot === 'boolean' ? step.has_screenshot : hasEditedImage(step) || illustrated,
    crop_hint: cropView(step.crop_hint),
    image_data: inlineImageDataUri(step),
    ...(edited_path && { edited_path }),
    image_edited: hasEditedImage(step),
    annotations: listOf(step.annotations).filter(isStoredMark),
    ...(blur_strokes && { blur_strokes }),
    is_section_header: Boolean(step.is_section_header),
  };
}

/** A number that is none stays behind: sent back, it would make every save invalid. */
function cropView(hint: unknown): CropView {
  // Only a hint that is no record gets this fixed rectangle; a record without one usable number
  // gives an empty view instead.
  if (!isRecord(hint)) return { x: 0, y: 0, width: 1, height: 1 };
  const view: CropView = {};
  for (const key of CROP_NUMBERS) {
    const value = finiteOrNull(hint[key]);
    // Compared with null rather than tested for truth, because 0 is a valid position: { x: 0, y:
    // null, w: 0.5 } gives { x: 0, w: 0.5 }.
    if (value !== null) view[key] = value;
  }
  return typeof hint.source === 'string' ? { ...view, source: hint.source } : view;
}
