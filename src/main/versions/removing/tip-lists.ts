// What a tip remembers of its lineage, and what is left of that when one version goes.
// Whatever becomes the tip takes these lists from the tip that it replaces: an archived version's own are out of date.

import type { DeletedVersion, StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, isRecord, listOf, textOr } from '../../../shared/plain.ts';
import { textsOfManifest } from '../../documents/working/baseline.ts';
import { entriesOf } from '../changes/change-log.ts';
import type { Lineage } from '../lineage/read-lineage.ts';

export const MERGE_FIELDS = ['merge_layers', 'pre_merge_changelog', 'keeper_origin_changelog'] as const;
/** What the current version's successor takes over beside its change log and history. */
export const SOP_MEMORY = [...MERGE_FIELDS, 'deleted_versions'] as const;
export const TIP_LISTS = ['changelog', 'version_history', ...SOP_MEMORY] as const;

/** A field that the manifest lacks is there as undefined, so that a stamp removes it. */
export const fieldsNamed = (manifest: StoredManifest, names: readonly string[]): StoredManifest =>
  Object.fromEntries(names.map((name) => [name, manifest[name]]));

export const NO_MERGE_FIELDS = Object.freeze(fieldsNamed({}, MERGE_FIELDS));
export const NEVER_MERGED: StoredManifest = Object.freeze({
  prior_lineage_id: undefined,
  pre_merge_parent_version_id: undefined,
});

interface Leaving {
  versionId: string;
  /** Its manifest; empty when its file is missing. */
  version: StoredManifest;
  /** The parent that its children have from now on. */
  newParent: string | null;
  keepChangelog: boolean;
  lineage: Lineage;
}

/** Anything but a list stays as it is. */
export const withoutEntriesOf = (list: unknown, versionId: unknown): unknown =>
  Array.isArray(list) ? list.filter((entry) => !isRecord(entry) || entry.version_id !== versionId) : list;

/** A layer goes with its last version. That cannot be told while a version has not been read. */
function mergeFieldsWithout(
  tip: StoredManifest,
  { versionId, lineage }: Leaving,
  trim: (log: unknown) => unknown,
): StoredManifest {
  if (listOf(tip.merge_layers).length === 0) return fieldsNamed(tip, MERGE_FIELDS);
  const staying = lineage.nodes.filter(({ id }) => id !== versionId);
  const isUnread = entriesOf(tip.version_history).some(
    ({ version_id }) => !lineage.nodes.some(({ id }) => id === version_id),
  );
  const layers = listOf(tip.merge_layers)
    .filter(isRecord)
    .filter(
      (layer) =>
        isUnread || staying.some((node) => node.syncing || node.prior_lineage_id === layer.consumed_lineage_id),
    )
    .map((layer, at) => ({
      ...layer,
      seq: at + 1,
      consumed_changelog: trim(layer.consumed_changelog),
      pre_merge_changelog: trim(layer.pre_merge_changelog),
    }));
  if (layers.length === 0) return { ...NO_MERGE_FIELDS, ...NEVER_MERGED };
  return {
    merge_layers: layers,
    pre_merge_changelog: trim(tip.pre_merge_changelog),
    keeper_origin_changelog: trim(tip.keeper_origin_changelog),
  };
}

export function listsWithout(tip: StoredManifest, leaving: Leaving): StoredManifest {
  const { versionId, version, newParent, keepChangelog } = leaving;
  const trim = (log: unknown) => (keepChangelog ? log : withoutEntriesOf(log, versionId));
  const history = entriesOf(withoutEntriesOf(tip.version_history, versionId)).map((entry) =>
    entry.parent_version_id === versionId ? { ...entry, parent_version_id: newParent } : entry,
  );
  /** A version that was deleted unseen has been seen now, or somebody could never take it out of the Trash. */
  const isStill = (one: unknown) => fieldsOf(one).version_id !== versionId || Boolean(fieldsOf(one).updated_at);
  const deleted: DeletedVersion = {
    version_id: versionId,
    updated_at: textOr(version.updated_at),
    edit_sessions: textsOfManifest(version.edit_sessions),
  };
  return {
    changelog: trim(tip.changelog),
    version_history: Array.isArray(tip.version_history) ? history : undefined,
    ...mergeFieldsWithout(tip, leaving, trim),
    deleted_versions: [...listOf(tip.deleted_versions).filter(isStill), deleted],
  };
}
