// The change log of a merged SOP, and the logs of its parts when one is taken out again.

import { localDay } from '../../../shared/local-day.ts';
import type { Manifest, StoredManifest } from '../../../shared/manifest.ts';
import { textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import type { Renumbered } from '../../../shared/requests/versions.ts';
import { entriesOf, isUserNote, type StoredEntry } from '../changes/change-log.ts';
import type { StoredLayer } from '../lineage/nodes.ts';

type Version = Untested<Manifest>;

const keyOf = ({ version_id, version, change }: StoredEntry) =>
  version_id ? `id:${version_id}` : `gen:${textOr(version)}|${textOr(change)}`;

const byDay = (a: StoredEntry, b: StoredEntry) => textOr(a.date).localeCompare(textOr(b.date));

/** The first entry of each key, oldest first. */
function joined(entries: StoredEntry[], key = keyOf): StoredEntry[] {
  return [...Map.groupBy(entries, key).values()].flatMap((same) => same.slice(0, 1)).sort(byDay);
}

/** The tip's entry says that it is a merge, unless a person wrote it. What it said before is kept in the layer. */
function withMergeNote(
  log: StoredEntry[],
  own: StoredEntry | undefined,
  tip: Version & { version: string; date: string },
  title: unknown,
): StoredEntry[] {
  const told = `Merged with “${textOr(title).trim() || 'another SOP'}”.`;
  const kind = { version_id: tip.id, version_kind: 'merge' };
  if (own && isUserNote(own))
    return log.map((entry) => (entry === own ? { ...own, ...kind, change_generated: told } : entry));
  const note = { ...kind, change: told };
  if (own) {
    const { edited_by_user: _, ...rest } = own;
    return log.map((entry) => (entry === own ? { ...rest, ...note } : entry));
  }
  const added = {
    version: tip.version,
    date: tip.date,
    ...note,
    ...(textOrNull(tip.author) && { modified_by: tip.author }),
  };
  return [...log, added].sort(byDay);
}

/** The tip's `changelog` is one of the two lists itself. */
export function buildMergedChangelog(parts: {
  keeperChangelog: unknown;
  otherChangelog: unknown;
  tipManifest: StoredManifest;
  otherTitle: unknown;
  renumbered: readonly Renumbered[];
}): StoredEntry[] {
  const { keeperChangelog, otherChangelog, tipManifest: tip, otherTitle, renumbered } = parts;
  const byId = new Map<unknown, string>(renumbered.map(({ version_id, to }) => [version_id, to]));
  const byLabel = new Map<unknown, string>(renumbered.map(({ from, to }) => [from ?? '1.0', to]));
  const tipsWithoutId = new Set(entriesOf(tip.changelog).filter((entry) => !entry.version_id));
  const newLabel = (entry: StoredEntry) =>
    tipsWithoutId.has(entry) ? byLabel.get(entry.version) : byId.get(entry.version_id);

  const key = (entry: StoredEntry) =>
    tipsWithoutId.has(entry) && newLabel(entry) ? `tip:${keyOf(entry)}` : keyOf(entry);
  const log = joined([...entriesOf(keeperChangelog), ...entriesOf(otherChangelog)], key);
  const version = textOrNull(tip.version) ?? '1.0';
  const own =
    log.find((entry) => entry.version_id === tip.id) ??
    log.find((entry) => tipsWithoutId.has(entry) && entry.version === version);
  const date = localDay(textOrNull(tip.updated_at) ?? textOr(tip.created_at));
  return withMergeNote(log, own, { ...tip, version, date }, otherTitle).map((entry) => ({
    ...entry,
    version: newLabel(entry) ?? entry.version,
  }));
}

export function rebuildMergedChangelogFromParts(parts: {
  keeperOrigin: unknown;
  survivingLayers: readonly StoredLayer[];
  keeperTipNode: Version;
  versionById: ReadonlyMap<unknown, string> | null;
}): StoredEntry[] {
  const { keeperOrigin, keeperTipNode: tip, versionById } = parts;
  const layers = parts.survivingLayers.filter((layer) => Array.isArray(layer.consumed_changelog));
  if (layers.length === 0) return entriesOf(keeperOrigin);

  const log = joined([keeperOrigin, ...layers.map((layer) => layer.consumed_changelog)].flatMap(entriesOf));
  const own = log.find((entry) => (entry.version_id ? entry.version_id === tip.id : entry.version === tip.version));
  const told = { ...tip, version: textOr(tip.version), date: localDay(textOr(tip.created_at)) };
  return withMergeNote(log, own, told, layers.at(-1)?.consumed_title).map((entry) => ({
    ...entry,
    version: versionById?.get(entry.version_id) ?? entry.version,
  }));
}

/**
 * A lineage's log was put away at the merge. This adds what the merged SOP's log has gained for its versions since:
 * the notes that people wrote, and the entries of newer versions. `labels` holds those versions by their ids.
 */
export function withLaterEntries(
  original: unknown,
  mergedLog: unknown,
  labels: ReadonlyMap<unknown, string>,
): StoredEntry[] {
  const log = entriesOf(original);
  for (const later of entriesOf(mergedLog)) {
    const version = labels.get(later.version_id);
    if (version === undefined) continue;
    const at = log.findIndex((entry) =>
      entry.version_id ? entry.version_id === later.version_id : entry.version === version,
    );
    if (at !== -1 && isUserNote(later)) log[at] = { ...log[at], change: later.change, edited_by_user: true };
    if (at === -1 && (isUserNote(later) || later.version_kind !== 'merge')) log.push({ ...later, version });
  }
  return log;
}
