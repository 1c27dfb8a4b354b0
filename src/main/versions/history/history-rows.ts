// The rows of a history. They come from three sources that disagree while a cloud drive is syncing:
// the files on this disk, the tip's cached history, and its change log.

import { finiteOrNull, textOrNull } from '../../../shared/plain.ts';
import type { HistoryRow } from '../../../shared/requests/versions.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { entriesOf, type StoredEntry } from '../changes/change-log.ts';
import { type LineageNode, placeholderNode, type StoredLayer } from '../lineage/nodes.ts';

type Told = Pick<HistoryRow, 'change' | 'version_kind' | 'modified_by' | 'date'>;

export type HistoryNode = LineageNode & Told & Pick<HistoryRow, 'historyCached'>;

/**
 * Entries without a valid id are skipped, and of several with the same id the last one stays.
 */
const byVersionId = (list: unknown) =>
  new Map(
    entriesOf(list).flatMap((entry) => (isValidDocId(entry.version_id) ? [[entry.version_id, entry] as const] : [])),
  );

/**
 * Gives undefined where textOrNull would give null, because the told fields are optional in a row.
 */
const textOrNothing = (value: unknown) => (typeof value === 'string' ? value : undefined);

const toldBy = ({ change, version_kind, modified_by, date }: { [Key in keyof Told]?: unknown }): Told => ({
  change: textOrNothing(change),
  version_kind: textOrNothing(version_kind),
  modified_by: textOrNothing(modified_by),
  date: textOrNothing(date),
});

/**
 * Version, number and title fall back on the node when the cache has none. The parent does not: a
 * cached entry without one makes the version a first one. The cache calls the person `user`, and
 * an empty date gives way to the node's created_at.
 */
function fromCache(node: LineageNode, entry: StoredEntry): HistoryNode {
  return {
    ...node,
    version: textOrNull(entry.version) ?? node.version,
    version_seq: finiteOrNull(entry.version_seq) ?? node.version_seq,
    parent_version_id: textOrNull(entry.parent_version_id),
    title: textOrNull(entry.title) ?? node.title,
    ...toldBy({ ...entry, modified_by: entry.user, date: entry.date || node.created_at }),
    historyCached: true,
  };
}

/** A version whose file is in the cloud, or not on this computer at all, is told from the cache. */
export function composeHistoryNodes(nodes: readonly LineageNode[], versionHistory: unknown): HistoryNode[] {
  const cached = byVersionId(versionHistory);
  const absent = [...cached.keys()].filter((id) => !nodes.some((node) => node.id === id));
  // A placeholder counts as syncing, and that is what lets the next step fill it from the cache. A
  // node whose file could be read keeps its own values, whatever the cache says.
  return [...nodes, ...absent.map((id) => placeholderNode(id))].map((node) => {
    const entry = node.syncing && cached.get(node.id);
    return entry ? fromCache(node, entry) : node;
  });
}

/**
 * A log entry replaces all four told fields together. If it has a change but no date, the date
 * stays empty and is not filled from the cache.
 */
export function attachChangelogToNodes(ordered: readonly HistoryNode[], changelog: unknown): HistoryRow[] {
  const logged = byVersionId(changelog);
  return ordered.map((node) => {
    const {
      id,
      parent_version_id,
      version_seq,
      created_at,
      version,
      title,
      isTip,
      prior_lineage_id,
      syncing,
      historyCached,
      author,
    } = node;
    // Fields are named one by one so that what only the main process needs, such as a node's path,
    // stays out of the reply.
    const row = {
      id,
      parent_version_id,
      version_seq,
      created_at,
      version,
      title,
      isTip,
      prior_lineage_id,
      syncing,
      historyCached,
      author,
    };
    return { ...row, ...toldBy(logged.get(id) ?? node) };
  });
}

export function withMergeOrigin(row: HistoryRow, layers: readonly StoredLayer[], lineageId: string | null): HistoryRow {
  // The last matching layer counts, should the same lineage have been merged in more than once.
  const layer = layers.findLast(({ consumed_lineage_id }) => consumed_lineage_id === row.prior_lineage_id);
  // Versions of the SOP's own lineage have no merge to undo, and a file still syncing is not yet
  // marked.
  if (!layer || row.syncing || row.prior_lineage_id === lineageId) return row;
  const unmergeTitle = textOrNull(layer.consumed_title) ?? row.title;
  return { ...row, mergedIn: true, unmergeLineageId: layer.consumed_lineage_id, unmergeTitle };
}
