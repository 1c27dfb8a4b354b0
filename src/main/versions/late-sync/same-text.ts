// Which of two files of one SOP could go, because the other holds all that a person wrote in it.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { holdsSave } from '../../documents/working/ancestry.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { isUserNote, logWithNotes, type StoredEntry, updateChangelogText } from '../changes/change-log.ts';
import { hasSameContent, isSameState } from '../commit/version-fields.ts';
import type { StoredLayer } from '../lineage/nodes.ts';
import { revOf } from '../plans/rewrite-plan.ts';

const notesIn = ({ manifest }: SeenPackage): StoredEntry[] => logWithNotes(manifest).filter(isUserNote);

const isKnownIn =
  (notes: readonly StoredEntry[]) =>
  ({ version_id, change }: StoredEntry): boolean =>
    notes.some((one) => one.version_id === version_id && textOr(one.change).includes(textOr(change)));

/** Beside `other`, which is the same version or has gone on from it, the package holds no text that would be missed. */
export const addsNothing = (seen: SeenPackage, other: SeenPackage): boolean =>
  (hasSameContent(seen, other) || holdsSave(seen.manifest, other.manifest)) &&
  notesIn(seen).every(isKnownIn(notesIn(other)));

/** The lineages that were merged into its own. */
export const mergesOf = ({ manifest }: SeenPackage): unknown[] =>
  listOf(manifest.merge_layers).map((layer) => fieldsOf<StoredLayer>(layer).consumed_lineage_id);

/** Nor has the one version been through a merge or a deletion, which only stamp it, that the other has not heard of. */
export function isHeldBy(seen: SeenPackage, other: SeenPackage): boolean {
  const isFurther = isSameState(seen, other) && revOf(seen.manifest) > revOf(other.manifest);
  return !isFurther && mergesOf(seen).every((id) => mergesOf(other).includes(id)) && addsNothing(seen, other);
}

/** For two files that differ only in their stamps: the one that knows of more merges, and its lists with both's notes. */
export function withNotesOfBoth(a: SeenPackage, b: SeenPackage): { from: SeenPackage; lists: StoredManifest } | null {
  const [from, other] = mergesOf(a).length > mergesOf(b).length ? [a, b] : [b, a];
  if (!isSameState(a, b) || !mergesOf(other).every((id) => mergesOf(from).includes(id))) return null;
  const known = notesIn(from);
  let lists: StoredManifest = {};
  for (const { version_id, version, change } of notesIn(other).filter((note) => !isKnownIn(known)(note))) {
    const own = known.find((one) => one.version_id === version_id);
    // In the same order on every computer.
    const both = [textOr(change), textOr(own?.change)].filter(Boolean).sort().join(' / ');
    const tipManifest = { ...from.manifest, ...lists };
    const names = { versionId: textOr(version_id), version: textOr(version) };
    const changed = updateChangelogText({ tipManifest, ...names, change: both, byUser: true });
    if (!changed) return null;
    lists = { ...lists, ...changed };
  }
  return { from, lists };
}
