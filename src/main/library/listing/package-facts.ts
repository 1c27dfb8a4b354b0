// The little that a listing needs to know of a manifest. Other programs write these files too, so every
// value is brought to its type here, once: a title of 5 or a date of {} is simply not there.

import { isLibraryCopyToken } from '../../../shared/listing.ts';
import {
  type ChangelogEntry,
  type DeletedVersion,
  type MergeLayer,
  type StoredManifest,
  TAG_SANITY_CEILING,
  type VersionHistoryEntry,
} from '../../../shared/manifest.ts';
import { fieldsOf, integerOrNull, listOf } from '../../../shared/plain.ts';
import { shownOrNull, shownText } from '../../kit/shown-text.ts';
import { docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import { keptCopyFields } from '../../packages/kept-copy.ts';

export type PackageFacts = ReturnType<typeof factsOf>;

const MOST_ABSORBED = 200;
/** Files that meet have parted lately, and every SOP of the library has these in memory. */
const SESSIONS_KNOWN = 8;

/** Of the SOPs that were merged into this one, and whose processes now mean it. */
function absorbedLineages(manifest: StoredManifest): string[] {
  const layers = listOf(manifest.merge_layers).map((layer) => fieldsOf<MergeLayer>(layer).consumed_lineage_id);
  const versions = [manifest, ...listOf(manifest.version_history)].map(
    (version) => fieldsOf<VersionHistoryEntry>(version).prior_lineage_id,
  );
  const ids = new Set([...layers, ...versions].filter(isValidDocId));
  return [...ids].filter((id) => id !== manifest.lineage_id).slice(0, MOST_ABSORBED);
}

/** The versions that somebody has deleted before their files had come. */
export const deletedUnseen = ({ deleted_versions }: StoredManifest): string[] =>
  listOf(deleted_versions)
    .map(fieldsOf<DeletedVersion>)
    .flatMap(({ version_id, updated_at }) => (isValidDocId(version_id) && !updated_at ? [version_id] : []));

export function factsOf(manifest: StoredManifest) {
  const absorbed = absorbedLineages(manifest);
  return {
    // An id that looks like the token of a place would send requests to whatever file lies there.
    id: isLibraryCopyToken(manifest.id) ? null : docIdOrNull(manifest.id),
    title: shownText(manifest.title),
    created_at: shownText(manifest.created_at),
    manifest_updated_at: shownOrNull(manifest.updated_at),
    department: shownText(manifest.department),
    category: shownText(manifest.category),
    author: shownText(manifest.author),
    tags: listOf(manifest.tags).map(shownText).filter(Boolean).slice(0, TAG_SANITY_CEILING),
    lineage_id: docIdOrNull(manifest.lineage_id),
    parent_version_id: docIdOrNull(manifest.parent_version_id),
    version: shownText(manifest.version),
    version_kind: shownText(manifest.version_kind),
    version_seq: integerOrNull(manifest.version_seq),
    manifest_rev: integerOrNull(manifest.manifest_rev),
    parent_manifest_rev: integerOrNull(manifest.parent_manifest_rev),
    parent_opened_updated_at: shownOrNull(manifest.parent_opened_updated_at),
    /** Not finished yet. */
    pending: Boolean(manifest.version_pending),
    ...keptCopyFields(manifest),
    place: shownText(manifest.place),
    /** The states from which it was last written on. */
    sessions: listOf(manifest.edit_sessions).slice(-SESSIONS_KNOWN).map(shownText),
    merged: listOf(manifest.merge_layers).length > 0 || absorbed.length > 0,
    absorbed,
    deletedUnseen: deletedUnseen(manifest),
    historyLength: listOf(manifest.version_history).length,
    /** How each version was made, as this manifest's change log tells it. */
    loggedKinds: listOf(manifest.changelog).flatMap((entry): [versionId: string, kind: string][] => {
      const { version_id, version_kind } = fieldsOf<ChangelogEntry>(entry);
      return isValidDocId(version_id) && typeof version_kind === 'string'
        ? [[version_id, shownText(version_kind)]]
        : [];
    }),
  };
}
