// When two people change one SOP, the sync client keeps the second file under the name of a conflict. It becomes a copy
// with an ordinary name, that people can see and delete. Only where both have written no more than notes it is joined.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { parseConflictName } from '../../storage/cloud/conflict-names.ts';
import { giveOrdinaryName } from '../../storage/cloud/ordinary-names.ts';
import { isUserNote, logWithNotes, type StoredEntry, updateChangelogText } from '../changes/change-log.ts';
import { isSameState } from '../commit/version-fields.ts';
import type { StoredLayer } from '../lineage/nodes.ts';
import { removeSeen, type Store } from '../store.ts';

const notesIn = ({ manifest }: SeenPackage): StoredEntry[] => logWithNotes(manifest).filter(isUserNote);
const mergesOf = ({ manifest }: SeenPackage): unknown[] =>
  listOf(manifest.merge_layers).map((layer) => fieldsOf<StoredLayer>(layer).consumed_lineage_id);

/** The lists of `kept` with the notes of both; null when one of the other's has no place there. */
function listsWithNotes(kept: SeenPackage, other: SeenPackage): StoredManifest | null {
  let lists: StoredManifest = {};
  for (const { version_id, version, change } of notesIn(other)) {
    const own = notesIn(kept).find((one) => one.version_id === version_id);
    if (textOr(own?.change).includes(textOr(change))) continue;
    // In the same order on every computer.
    const both = [textOr(change), textOr(own?.change)].filter(Boolean).sort().join(' / ');
    const tipManifest = { ...kept.manifest, ...lists };
    const names = { versionId: textOr(version_id), version: textOr(version) };
    const changed = updateChangelogText({ tipManifest, ...names, change: both, byUser: true });
    if (!changed) return null;
    lists = { ...lists, ...changed };
  }
  return lists;
}

/** Answers whether the file beside it, which had the name before, is the same version with the same text. */
async function joinNotes(store: Store, file: string): Promise<boolean> {
  const { dir, name, ext } = path.parse(file);
  const beside = path.join(dir, (parseConflictName(name)?.base ?? name) + ext);
  const seen = await store.packages.seePackage(file);
  const kept = await store.packages.seePackage(beside).catch(() => null);
  const isSame = kept?.manifest.id === seen.manifest.id && kept?.manifest.lineage_id === seen.manifest.lineage_id;
  if (!kept || !isSame || !isSameState(seen, kept) || mergesOf(seen).join() !== mergesOf(kept).join()) return false;
  const lists = listsWithNotes(kept, seen);
  if (!lists) return false;
  if (Object.keys(lists).length > 0) await store.packages.stampInto(beside, kept, lists, kept.signature);
  await removeSeen(store, seen);
  return true;
}

/** Answers whether the file has its name no more. The caller holds the lineage's lock. */
export const settleConflictName = async (store: Store, file: string): Promise<boolean> =>
  (await joinNotes(store, file)) || (await giveOrdinaryName(file, store.files)) !== null;
