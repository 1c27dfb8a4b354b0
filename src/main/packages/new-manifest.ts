// Completes what a builder made into the first version of a new SOP.

import { DEFAULT_GROUP, MAX_TAGS, normalizeTags, type StoredManifest, stepsOf } from '../../shared/manifest.ts';
import { textOrNull } from '../../shared/plain.ts';
import { docIdOrNull, mintDocId } from './ids.ts';

/** A draft that names its place in a lineage keeps it; any other becomes a pending first version. */
export function withNewDefaults(draft: StoredManifest, nowIso: string): StoredManifest & { id: string } {
  const id = docIdOrNull(draft.id) ?? mintDocId();
  const tags = normalizeTags(draft.tags, { max: MAX_TAGS });
  return {
    ...draft,
    id,
    lineage_id: docIdOrNull(draft.lineage_id) ?? id,
    parent_version_id: draft.parent_version_id ?? null,
    ...(draft.version_seq === undefined && { version_seq: 1, version_pending: true }),
    created_at: textOrNull(draft.created_at) ?? nowIso,
    updated_at: nowIso,
    tags: tags.length > 0 ? tags : [DEFAULT_GROUP],
  };
}

/** Fills in, in place, the fields that a document built from new material may lack. */
export function standardizeSteps(document: StoredManifest): StoredManifest {
  for (const step of stepsOf(document)) {
    const hasPicture = step.screenshot_b64 || step.image_b64 || step.edited_path;
    const defaults = { image_caption: '', notes: '', crop_hint: null, ...(!hasPicture && { has_screenshot: false }) };
    Object.assign(step, { ...defaults, ...step });
  }
  document.original_frames ||= [];
  document.frames_dir ||= '';
  return document;
}
