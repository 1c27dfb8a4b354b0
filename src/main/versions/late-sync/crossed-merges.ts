// One computer merged A into B, another B into A, before they heard of each other. Then two SOPs hold the same versions.
// The lineage with the smaller id takes in the other, so every computer comes to the same SOP by itself.

import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import type { Sibling } from '../../library/index-tables.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { moveIntoArchive } from '../lineage/archive.ts';
import type { StoredLayer } from '../lineage/nodes.ts';
import { archivedFileOf, readLineageVersions, seeSibling, seeVisible } from '../lineage/read-lineage.ts';
import { hashOrNull } from '../merging/merge.ts';
import { fieldsNamed, MERGE_FIELDS } from '../removing/tip-lists.ts';
import { changedElsewhere, removeSeen, type Store, tipOf } from '../store.ts';
import { fieldsOfCopy } from './overtaken-edits.ts';
import { addsNothing, mergesOf } from './same-text.ts';
import { visibleVersion } from './stray-versions.ts';

export interface VisibleLineage {
  lineageId: string;
  siblings: readonly Sibling[];
}

/** The lineages that were merged into this one and are visible all the same. */
export async function consumedBy(store: Store, { lineageId, siblings }: VisibleLineage): Promise<string[]> {
  const consumed = (await seeVisible(store, lineageId, siblings)).flatMap(mergesOf);
  return [...new Set(consumed.map((id) => textOr(id)))];
}

async function mergedTip(
  store: Store,
  { lineageId, siblings }: VisibleLineage,
  consumed: string,
): Promise<SeenPackage | null> {
  const visible = await seeVisible(store, lineageId, siblings);
  return visible.find((seen) => mergesOf(seen).includes(consumed)) ?? null;
}

/** Of two merges that crossed each other, the event log's record of the one that gives way. */
export async function recordGivingWay(
  store: Store,
  into: VisibleLineage,
  leaving: VisibleLineage,
): Promise<string | null> {
  const other = await mergedTip(store, leaving, into.lineageId);
  if (!other || !(await mergedTip(store, into, leaving.lineageId))) return null;
  const layers = listOf(other.manifest.merge_layers).map(fieldsOf<StoredLayer>);
  return hashOrNull(layers.find((layer) => layer.consumed_lineage_id === into.lineageId)?.merge_record);
}

interface Joining {
  into: VisibleLineage;
  /** Holds the merged SOP. */
  tip: SeenPackage;
  leaving: VisibleLineage;
  /**
   * Only where every computer moves the versions the same way may one go because the other is there: else each of two
   * computers could remove the other's. Besides, a person may have put a second file there on purpose.
   */
  keepsTwins?: boolean;
  /** Nobody has put the visible files there: a merge met a move, or another change of the same SOP. */
  cameBack?: boolean;
}

/** A file that holds more than the SOP does stays visible, as a copy of it. */
async function joinVisible(
  store: Store,
  seen: SeenPackage,
  { into, tip, keepsTwins, cameBack }: Joining,
): Promise<void> {
  const { id } = seen.manifest;
  const lineage_id = into.lineageId;
  const archived = archivedFileOf(store, { lineage_id }, id);
  const twin =
    (await visibleVersion(store, id, lineage_id, into.siblings)) ??
    (archived === null ? null : await store.packages.seePackage(archived));
  if (twin && (!keepsTwins || cameBack) && addsNothing(seen, twin)) return removeSeen(store, seen);
  const fields = { lineage_id, ...fieldsNamed(tip.manifest, MERGE_FIELDS), ...(twin && (await fieldsOfCopy(seen))) };
  await store.packages.stampInto(seen.file, seen, fields, seen.signature);
}

/** False while something of it is still on its way. Work that is cut off can be done again: the visible files come last. */
async function takeIn(store: Store, joining: Joining, other: SeenPackage): Promise<boolean> {
  const { into, leaving, keepsTwins } = joining;
  const lineage = await readLineageVersions(store, tipOf(other));
  if (lineage.unlisted || lineage.skippedSyncing > 0) return false;
  const inSight = await seeVisible(store, into.lineageId, into.siblings);
  for (const { path, archived, id } of lineage.nodes) {
    if (!archived) continue;
    const visible = inSight.find(({ manifest }) => manifest.id === id) ?? null;
    const version = await store.packages.seePackage(path);
    const moved = await moveIntoArchive(store, version, { lineageId: into.lineageId, visible, keepsTwins });
    if (!moved.ok) throw changedElsewhere();
  }
  for (const seen of await seeVisible(store, leaving.lineageId, leaving.siblings))
    await joinVisible(store, seen, joining);
  for (const folder of versionsLineageSourceDirs(store.root, leaving.lineageId))
    await store.files.rmdir(folder).catch(() => {});
  return true;
}

/** The second file of one SOP that a sync client kept, because one person merged the SOP while another edited it. */
const shareAnId = (a: VisibleLineage, b: VisibleLineage): boolean =>
  a.siblings.some(({ id }) => b.siblings.some((sibling) => sibling.id === id));

/** All that its visible files hold is in the history of the SOP into which it was merged. */
async function addsNothingTo(store: Store, { lineageId: lineage_id }: VisibleLineage, back: VisibleLineage) {
  for (const { path, id } of back.siblings) {
    const slot = archivedFileOf(store, { lineage_id }, id);
    if (slot === null) return false;
    const [seen, archived] = await Promise.all([path, slot].map(store.packages.seePackage));
    if (!seen || !archived || !addsNothing(seen, archived)) return false;
  }
  return true;
}

/**
 * Answers whether there was anything to do. The caller holds both locks. An SOP that came back whole may be meant to
 * stay, unless it is only back because it was moved from this computer.
 */
export async function settleCrossedMerge(
  store: Store,
  into: VisibleLineage,
  leaving: VisibleLineage,
  wasMovedHere: (file: string) => boolean,
): Promise<boolean> {
  const [tip, other] = [
    await mergedTip(store, into, leaving.lineageId),
    await mergedTip(store, leaving, into.lineageId),
  ];
  if (tip && other) return takeIn(store, { into, tip, leaving }, other);
  const [keeper, back] = tip ? [into, leaving] : [leaving, into];
  if (!tip && !other) return false;
  const isOnlyMoved = () => back.siblings.every(({ path }) => wasMovedHere(path)) && addsNothingTo(store, keeper, back);
  if (!shareAnId(into, leaving) && !(await isOnlyMoved())) return false;
  return (await mergeAgain(store, keeper, back, { cameBack: true })) !== null;
}

/**
 * An SOP that was merged away is back, because a colleague had edited it meanwhile. When a person merges it again, that
 * edit becomes a copy of the merged SOP. Answers its current version; null when it never was merged into this one.
 */
export async function mergeAgain(
  store: Store,
  into: VisibleLineage,
  back: VisibleLineage,
  how: Pick<Joining, 'cameBack'> = {},
): Promise<SeenPackage | null> {
  const tip = await mergedTip(store, into, back.lineageId);
  const file = tip && back.siblings[0]?.path;
  // The index may still name a file that has joined the merged SOP meanwhile.
  const other = file ? await seeSibling(store, file, back.lineageId) : null;
  return tip && other && (await takeIn(store, { into, tip, leaving: back, keepsTwins: true, ...how }, other))
    ? tip
    : null;
}
