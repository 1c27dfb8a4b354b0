// Each tip carries a list of its earlier versions, so that the history can be shown while their files are in the cloud.

import { localDay } from '../../../shared/local-day.ts';
import type { Manifest, StoredManifest, VersionHistoryEntry } from '../../../shared/manifest.ts';
import { finiteOrNull, isOneOf, textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import { entriesOf, isUserNote, type StoredEntry } from '../changes/change-log.ts';
import type { Store, Tip } from '../store.ts';
import { type Lineage, readLineageVersions } from './read-lineage.ts';

const KINDS = ['incremental', 'replacement', 'revert', 'merge'] as const;

/** A first version's entry often has no id, and is known by its label. */
function loggedEntryOf(changelog: unknown, { id, version }: Untested<Manifest>): StoredEntry | undefined {
  const entries = entriesOf(changelog);
  return (
    entries.find((entry) => entry.version_id === id) ??
    entries.find((entry) => !entry.version_id && entry.version === version)
  );
}

/** Of a manifest or a node, with what the change log says of it. */
export function historyEntryOf(version: Untested<Manifest>, changelog: unknown): VersionHistoryEntry {
  const logged = loggedEntryOf(changelog, version) ?? {};
  const kind = logged.version_kind || version.version_kind;
  return {
    version_id: textOr(version.id),
    version: textOr(version.version),
    version_seq: finiteOrNull(version.version_seq) ?? 1,
    parent_version_id: textOrNull(version.parent_version_id),
    ...(isOneOf(KINDS, kind) && { version_kind: kind }),
    title: textOr(version.title),
    user: textOrNull(logged.modified_by) ?? textOr(version.author),
    date: textOrNull(logged.date) ?? localDay(textOr(version.created_at)),
    change: textOr(logged.change),
    ...(isUserNote(logged) && { edited_by_user: true }),
  };
}

/** A merge that is still under way has put newer ones into the archive, and may yet take them out again. */
function earlierVersions({ nodes, tipId }: Lineage, tip: StoredManifest): VersionHistoryEntry[] {
  const { changelog, version_seq } = tip;
  return nodes
    .filter((node) => !node.syncing && node.id !== tipId && node.version_seq <= (finiteOrNull(version_seq) || 1))
    .sort((a, b) => a.version_seq - b.version_seq)
    .map((node) => historyEntryOf(node, changelog));
}

/** The tip's own list, or one made from the archive. Oldest first. */
export async function resolvePriorHistory(store: Store, tip: Tip): Promise<unknown[]> {
  const { version_history } = tip.tipManifest;
  return Array.isArray(version_history)
    ? version_history
    : earlierVersions(await readLineageVersions(store, tip), tip.tipManifest);
}

/** A list for a tip that has none, but only from a whole view of the archive. */
export async function backfillTipHistoryIfComplete(store: Store, tip: Tip): Promise<VersionHistoryEntry[] | null> {
  if (Array.isArray(tip.tipManifest.version_history)) return null;
  const lineage = await readLineageVersions(store, tip);
  const history = earlierVersions(lineage, tip.tipManifest);
  return lineage.skippedSyncing > 0 || lineage.unlisted || history.length === 0 ? null : history;
}
