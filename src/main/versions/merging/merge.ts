// Folds the lineage of one SOP into another's. The newer of the two visible packages stays, as the current version;
// it remembers the merge in a layer, from which the other SOP can be taken out again.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import type { Edge, MergedLineages, Renumbered } from '../../../shared/requests/versions.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { logWithNotes } from '../changes/change-log.ts';
import { edgesOf, normalizeMergeLayers } from '../lineage/nodes.ts';
import { type Siblings, slotOf } from '../lineage/read-lineage.ts';
import { type RewritePlan, rewriteOf } from '../plans/rewrite-plan.ts';
import { type Outcome, refuse, type Store } from '../store.ts';
import { copiesJoin } from './copies.ts';
import { endsInItsTip, interleaveLineages, type MergePlanStep, planMergeRenumber } from './merge-rules.ts';
import { buildMergedChangelog } from './merged-changelog.ts';
import {
  clearOwnSlot,
  deriveOriginalChangelog,
  historyOf,
  readWholeLineage,
  type WholeLineage,
} from './whole-lineage.ts';

/** The merge enters the event log only when `payload` is told, and then as the very record that has this hash. */
export interface MergeRecord {
  /**
   * Goes into the new layer as `merge_record`, but only if `hashOrNull` accepts it.
   */
  hash: string;
  payload: PlainRecord;
}

/** Never fails; null when there can be no record just now. */
export type MintMergeRecord = (merge: {
  lineageId: string;
  consumedLineageId: string;
  edges: Edge[] | null;
}) => Promise<MergeRecord | null>;

export interface Merging {
  /**
   * Gives the merged chain its lineage id. Its file need not be the one that stays: that is
   * decided by which visible package comes last in the chain.
   */
  keeper: SeenPackage;
  other: SeenPackage;
  /** The visible files of the other SOP. */
  siblings: Siblings;
  mintMergeRecord?: MintMergeRecord;
}

/**
 * A plan that is yet to be carried out, with the reply as far as it can be known before that.
 */
export interface PlannedMerge {
  plan: RewritePlan;
  result: Omit<MergedLineages, 'archivedOther'>;
}

/**
 * Both lineages as read, and the chain made of them, oldest first. `tipId` is the last step of
 * `ordered`.
 */
interface Pair {
  keeper: WholeLineage;
  other: WholeLineage;
  ordered: MergePlanStep[];
  tipId: string;
}

const SYNCING = refuse('syncing', 'Some versions are still syncing from the cloud — let them finish, then try again.');

/**
 * Exactly 64 lowercase hex digits, or null. Uppercase digits or a shorter text give null, and the
 * layer then has no `merge_record`.
 */
export const hashOrNull = (value: unknown): string | null =>
  /^[0-9a-f]{64}$/.test(textOr(value)) ? textOr(value) : null;

/**
 * Reads both lineages and makes the refusals that depend on their versions. `planMerge` may call
 * it twice, so it must not change files itself.
 */
async function readPair(store: Store, tips: Pick<Merging, 'keeper' | 'other'>): Promise<Outcome<Pair>> {
  const keeper = await readWholeLineage(store, tips.keeper, SYNCING);
  if (!keeper.ok) return keeper;
  const other = await readWholeLineage(store, tips.other, SYNCING);
  if (!other.ok) return other;
  // A node without `prior_lineage_id` counts as native. Both signs are tested because a merge may
  // have left foreign versions without any layers. Only the other is held to this; the keeper may
  // already be a merge.
  const hasForeign = other.nodes.some(({ prior_lineage_id = other.lineageId }) => prior_lineage_id !== other.lineageId);
  if (hasForeign || listOf(other.tip.manifest.merge_layers).length > 0) {
    return refuse(
      'other-stack',
      'The other SOP is itself a merge — unmerge it first, or pick it as the keeper instead.',
    );
  }
  // A merge that had to be given up leaves copies of the other's versions behind.
  const own = keeper.nodes.filter(
    (node) => node.prior_lineage_id !== other.lineageId || !other.nodes.some(({ id }) => id === node.id),
  );
  // The tag decides on which side `interleaveLineages` puts a node. What the keeper took in by
  // earlier merges is tagged as the keeper's, and its first origin stays readable in
  // `prior_lineage_id`.
  const tagged = [
    ...own.map((node) => ({ ...node, lineage_id: keeper.lineageId })),
    ...other.nodes.map((node) => ({ ...node, lineage_id: other.lineageId })),
  ];
  const chain = interleaveLineages(tagged, keeper.lineageId);
  if (!chain.ok) return chain;
  // Were an archived version the last of either lineage, the merged chain could end in a package
  // that isn't visible, and there would be no proper file to stay as current.
  if (!endsInItsTip(own) || !endsInItsTip(other.nodes))
    return refuse('order', 'Unexpected version ordering — a prior is newer than the current versions.');
  const layers = normalizeMergeLayers(keeper.tip.manifest, own, keeper.lineageId);
  return { ...chain, keeper: { ...keeper, nodes: own, layers }, other };
}

/**
 * The fields that each version gets from its place in the chain. The two undefined ones matter for
 * the order of the spread in `planOf`: the tip's own values are laid over them.
 */
function chainFields(step: MergePlanStep, renumbered: readonly Renumbered[]): StoredManifest {
  const { new_lineage_id, new_parent_version_id, new_version_seq, prior_lineage_id, pre_merge_parent_version_id } =
    step;
  const version = renumbered.find(({ version_id }) => version_id === step.id)?.to;
  return {
    lineage_id: new_lineage_id,
    parent_version_id: new_parent_version_id,
    version_seq: new_version_seq,
    prior_lineage_id,
    pre_merge_parent_version_id,
    ...(version && { version }),
    merge_layers: undefined,
    pre_merge_changelog: undefined,
  };
}

/** The merged change log, and all that an unmerge needs to take it apart again. */
function mergedTipFields(
  { keeper, other, tipId }: Pair,
  renumbered: Renumbered[],
  recordHash: string | null,
): StoredManifest {
  const [keeperChangelog, otherChangelog] = [logWithNotes(keeper.tip.manifest), logWithNotes(other.tip.manifest)];
  // The tip must hold the very list read above, not a second reading. `buildMergedChangelog`
  // recognises the tip's entries without an id by object identity, and equal copies would miss
  // their new labels.
  const tipManifest =
    tipId === keeper.tip.manifest.id
      ? { ...keeper.tip.manifest, changelog: keeperChangelog }
      : { ...other.tip.manifest, changelog: otherChangelog };
  const otherTitle = textOr(other.tip.manifest.title).trim();
  const stored = keeper.tip.manifest.keeper_origin_changelog;
  // On a first merge the keeper's log is still its original. With layers it is already a merged
  // log, so the original is derived; if that gives null, the present log is used.
  const origin = keeper.layers.length > 0 ? deriveOriginalChangelog(keeper, keeper.lineageId, stored) : null;
  // `pre_merge_changelog` is the log of whichever package stays, so when the other is newer it
  // equals `consumed_changelog`. With two earlier layers `seq` is 3.
  const layer: PlainRecord = {
    seq: keeper.layers.length + 1,
    consumed_lineage_id: other.lineageId,
    ...(recordHash && { merge_record: recordHash }),
    consumed_title: otherTitle,
    pre_merge_changelog: tipManifest.changelog,
    consumed_changelog: otherChangelog,
    ...(renumbered.length > 0 && { renumbered }),
  };
  const deleted = [keeper, other].flatMap(({ tip }) => listOf(tip.manifest.deleted_versions));
  return {
    ...(deleted.length > 0 && { deleted_versions: deleted }),
    changelog: buildMergedChangelog({ keeperChangelog, otherChangelog, tipManifest, otherTitle, renumbered }),
    pre_merge_changelog: tipManifest.changelog,
    keeper_origin_changelog: origin ?? keeperChangelog,
    merge_layers: [...keeper.layers, layer],
  };
}

/**
 * The order is fixed by what each step needs: labels and edges from the chain, the record from the
 * edges, the tip's fields from the record's hash, and the copies from the tip's fields.
 */
async function planOf(
  store: Store,
  pair: Pair,
  { siblings, mintMergeRecord: mint }: Pick<Merging, 'siblings' | 'mintMergeRecord'>,
): Promise<PlannedMerge> {
  const { keeper, other, ordered, tipId } = pair;
  const { lineageId } = keeper;
  // For k0, o0, k1, o1, o2 the closing run is o1 and o2. Labelled 1.1 and 1.2 behind a highest
  // major of 1, they become 2.0 and 2.1.
  const renumbered = planMergeRenumber(
    ordered,
    new Map([...keeper.nodes, ...other.nodes].map(({ id, version }) => [id, version])),
  );
  const edges = edgesOf(ordered, (step) => ({
    version_id: step.id,
    parent_version_id: step.new_parent_version_id,
    seq: step.new_version_seq,
  }));
  const mergeRecord = await mint?.({ lineageId, consumedLineageId: other.lineageId, edges });

  const versions = ordered.map((step) => {
    const isKeepers = step.origin_lineage_id === lineageId;
    const seen = (isKeepers ? keeper : other).packageOf(step.id);
    // The new tip keeps its visible file, and the keeper's archived versions stay in place.
    // Everything else goes to a slot under the keeper's lineage. If o2 is the tip, those are o0,
    // o1 and the keeper's own former tip k1.
    const stays = step.id === tipId || (isKeepers && !step.isTip);
    return { seen, to: stays ? seen.file : slotOf(store, lineageId, step.id), fields: chainFields(step, renumbered) };
  });
  const lists = mergedTipFields(pair, renumbered, hashOrNull(mergeRecord?.hash));
  // The tip is last in `versions` and is sliced off, so the history lists only what came before
  // it. The new fields are laid over each manifest first, or the history would show the old
  // parents and labels.
  lists.version_history = historyOf(
    versions.slice(0, -1).map(({ seen, fields }) => ({ ...seen.manifest, ...fields })),
    lists.changelog,
  );
  const rewrites = versions.map(({ seen, to, fields }) =>
    rewriteOf(seen, to, seen.manifest.id === tipId ? { ...fields, ...lists } : fields),
  );

  const copies = await copiesJoin(store, other.tip, siblings, { lineageId, lists });

  // The visible file of the side that lost. `merged` sets this to null in the reply if the file
  // could not be removed.
  const removedVisible = (tipId === keeper.tip.manifest.id ? other : keeper).tip.file;
  return {
    plan: {
      root: store.root,
      lineageIds: [lineageId, other.lineageId],
      rewrites: [...copies, ...rewrites],
      ...(mergeRecord && { news: [{ event: 'lineage-merged', payload: mergeRecord.payload }] }),
    },
    result: { lineageId, tipId, mergedCount: ordered.length, removedVisible, edges, renumbered },
  };
}

/** Changes nothing but what a commit that was cut off has left, and that only once nothing speaks against the merge. */
export async function planMerge(store: Store, { keeper, other, ...rest }: Merging): Promise<Outcome<PlannedMerge>> {
  if (!isValidDocId(keeper.manifest.lineage_id)) return refuse('keeper-lineage', 'Keeper has no valid lineage_id.');
  if (!isValidDocId(other.manifest.lineage_id))
    return refuse('other-lineage', 'The other SOP has no valid lineage_id.');
  if (keeper.manifest.lineage_id === other.manifest.lineage_id)
    return refuse('same', 'Those two are already the same lineage.');
  // The first reading looks for reasons to refuse before `clearOwnSlot` may touch anything.
  const asFound = await readPair(store, { keeper, other });
  if (!asFound.ok) return asFound;

  const cleared = { keeper: await clearOwnSlot(store, keeper), other: await clearOwnSlot(store, other) };
  // The same object back from `clearOwnSlot` means that the first reading still holds. If either
  // package was replaced, both lineages are read again, and this reading can refuse too.
  const pair = cleared.keeper === keeper && cleared.other === other ? asFound : await readPair(store, cleared);
  return pair.ok ? { ok: true, ...(await planOf(store, pair, rest)) } : pair;
}
