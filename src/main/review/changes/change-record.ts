// A held change or a proposal is an ordinary package under a fresh id. These fields tie it to the SOP that it would change.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr, textOrNull } from '../../../shared/plain.ts';
import type { ChangeKind, EditedParent } from '../../../shared/requests/review.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import {
  buildRevertChangeText,
  buildVersionCommitChangeText,
  buildVersionedManifestFields,
  fieldsOfSuccessor,
} from '../../versions/commit/version-fields.ts';
import { resolvePriorHistory } from '../../versions/lineage/cached-history.ts';
import { fieldsNamed, SOP_MEMORY } from '../../versions/removing/tip-lists.ts';
import { tipOf } from '../../versions/store.ts';
import type { WantedVersion } from '../../versions/surroundings.ts';
import type { Area } from '../surroundings.ts';

/** What an approved edit takes from the live SOP. Its `updated_at` stays the edit's. */
export const LIVE_IDENTITY = Object.freeze([
  'id',
  'lineage_id',
  'parent_version_id',
  'version',
  'version_seq',
  'version_kind',
  'version_pending',
  'pending_publish',
  'created_at',
  'changelog',
  'version_history',
  'kept_copy',
  'prior_lineage_id',
  'pre_merge_parent_version_id',
  'merge_layers',
  'deleted_versions',
  'manifest_rev',
]);

export const EDIT_MARKERS = Object.freeze(['edit_of', 'parent_content_sha256', 'parent_updated_at', 'restored_from']);

/** The version that a change is made on, with the hash of its package. */
export interface Basis {
  tip: StoredManifest;
  id: string;
  sha: string;
}

export function heldChangeKind(manifest: StoredManifest | null): ChangeKind | null {
  if (!manifest || manifest.pending_publish === true || textOrNull(manifest.parent_content_sha256) === null)
    return null;
  if (isValidDocId(manifest.edit_of)) return 'edit';
  return manifest.version_pending === true && textOrNull(manifest.parent_version_id) !== null ? 'version' : null;
}

/** `opened` is the state that the editor stood on, which may be older than the live one. */
export function editFields({ tip, id, sha }: Basis, opened: StoredManifest | null): StoredManifest {
  const from = isValidDocId(opened?.id) ? opened : tip;
  return {
    id,
    lineage_id: tip.lineage_id,
    edit_of: from.id,
    version_pending: false,
    parent_content_sha256: sha,
    parent_updated_at: textOrNull(from.updated_at),
  };
}

export function versionFields(
  { tip, id, sha }: Basis,
  { versionKind, origin, author, restored }: WantedVersion,
  moment: { nowIso: string; priorHistory?: unknown[] },
): StoredManifest {
  const versionLabel = bumpVersion(tip.version, versionKind);
  const changeText = restored
    ? buildRevertChangeText(restored.manifest)
    : buildVersionCommitChangeText(origin, versionLabel);
  const made = { tipManifest: tip, newId: id, changeText, versionLabel, versionKind, modifiedBy: author };
  return {
    ...buildVersionedManifestFields({ ...made, ...moment }),
    lineage_id: tip.lineage_id,
    parent_content_sha256: sha,
    parent_updated_at: textOrNull(tip.updated_at),
    ...(author && { author }),
    ...(origin === 'scratch' && { steps: [], original_frames: [] }),
    ...(restored && { ...fieldsNamed(tip, [...SOP_MEMORY, 'title']), restored_from: restored.manifest.id }),
  };
}

/** The hash tells of any change since the hold; the time, of a save between the opening and the hold. */
export function liveMoved(change: StoredManifest, live: StoredManifest, sha: string): boolean {
  const [heldSha, heldTime] = [textOrNull(change.parent_content_sha256), textOrNull(change.parent_updated_at)];
  if (heldSha === null) return Date.parse(textOr(live.updated_at)) > Date.parse(textOr(change.created_at));
  return heldSha !== sha || (heldTime !== null && heldTime !== live.updated_at);
}

/**
 * When an approved version was last changed: later than the one that it replaces, and without a clock, so that two
 * computers that approve it before they hear of each other write the same bytes.
 */
function approvedTime(change: StoredManifest, live: StoredManifest): string {
  const [made = 0, former = 0] = [change, live].map(({ updated_at }) => Date.parse(textOr(updated_at)) || 0);
  return new Date(Math.max(made, former + 1)).toISOString();
}

/** What an approved version takes over from the current one, as that has been archived. */
export async function fieldsInPlaceOf(area: Area, tip: SeenPackage, version: StoredManifest): Promise<StoredManifest> {
  const fields = fieldsOfSuccessor(version, tip.manifest, await resolvePriorHistory(area, tipOf(tip)));
  return { ...fields, updated_at: approvedTime(version, tip.manifest) };
}

export const editedParent = ({ id, version }: StoredManifest): EditedParent => ({
  parentWasEdited: true,
  editedVersion: { id: textOr(id), version: textOr(version) },
});

/** The first reason why the change does not fit the live SOP, or null. */
export function notApprovable(change: StoredManifest, tip: StoredManifest, kind: ChangeKind): string | null {
  const madeFrom = textOrNull(kind === 'edit' ? change.edit_of : change.parent_version_id);
  const isOfKind = madeFrom !== null && (kind === 'edit' || change.version_pending === true);
  if (!isOfKind || change.pending_publish === true) return 'not-a-version';
  if (!isValidDocId(change.id) || !isValidDocId(change.lineage_id)) return 'no-identity';
  if (!isValidDocId(tip.id)) return 'tip-unreadable';
  if (tip.lineage_id !== change.lineage_id) return 'other-guide';
  if (tip.pending_publish === true) return 'tip-unpublished';
  return madeFrom === tip.id ? null : 'stale';
}
