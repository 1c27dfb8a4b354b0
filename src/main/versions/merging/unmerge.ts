// Takes one SOP back out of a merged one. The group that holds the current version keeps the visible package;
// the other group's newest version becomes a visible package beside it.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { Renumbered, Unmerged } from '../../../shared/requests/versions.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { logWithNotes } from '../changes/change-log.ts';
import { freePlaceBeside } from '../lineage/free-place.ts';
import { edgesOf, inOwnOrder, type LineageNode } from '../lineage/nodes.ts';
import { type Siblings, slotOf } from '../lineage/read-lineage.ts';
import { type Rewrite, type RewritePlan, rewriteOf } from '../plans/rewrite-plan.ts';
import { NEVER_MERGED, NO_MERGE_FIELDS } from '../removing/tip-lists.ts';
import { type Outcome, refuse, type Store } from '../store.ts';
import { copiesLeave } from './copies.ts';
import { hashOrNull } from './merge.ts';
import { rebuildMergedChangelogFromParts, withLaterEntries } from './merged-changelog.ts';
import { planUnmergeLayer, type UnmergeGroup, type UnmergePlan } from './unmerge-rules.ts';
import {
  clearOwnSlot,
  deriveOriginalChangelog,
  historyOf,
  readWholeLineage,
  type WholeLineage,
} from './whole-lineage.ts';

interface PlannedUnmerge {
  plan: RewritePlan;
  result: Unmerged;
}

/**
 * The unmerge as decided but not yet turned into rewrites. The two lists hold fields for the
 * newest version of each group only.
 */
interface Parting extends UnmergePlan {
  whole: WholeLineage;
  /** Every version's label afterwards; empty for one that has none. */
  labels: Map<string, string>;
  keeperLists: StoredManifest;
  poppedLists: StoredManifest;
}

const SYNCING = refuse('syncing', 'Some versions are still syncing — let them finish, then try again.');
/**
 * Answered when listsAfter cannot rebuild a change log that one of the two tips would need.
 */
const LEGACY = {
  ...refuse(
    'legacy',
    'This merge was made by an earlier version, so it can’t be separated out of order. Unmerge the most recently merged SOP first.',
  ),
  reason: 'legacy-unreconstructable',
};

/**
 * A label goes back only while it is still the one that the merge gave. An earlier state that has been kept since has
 * the label of its version, which follows it.
 */
function labelsAfter(nodes: readonly LineageNode[], renumbered: unknown): Map<string, string> {
  const changes = listOf(renumbered).map(fieldsOf<Renumbered>);
  const labels = new Map<string, string>();
  // Newest first, so that a version's child already has its label when the version itself is
  // looked at.
  for (const { id, version } of inOwnOrder(nodes).reverse()) {
    const change = changes.find(({ version_id, to }) => version_id === id && to === version);
    const next = nodes.find((node) => node.parent_version_id === id && node.version === version);
    // Say the merge renumbered b from 2.0 to 4.0. If b still reads 4.0, it goes back to 2.0, and
    // so does its parent a if that also reads 4.0 without a record of its own. If b has since
    // become 5.0, no record matches and it stays 5.0.
    labels.set(id, change ? textOr(change.from) : (labels.get(next?.id ?? '') ?? version));
  }
  return labels;
}

/** What the two tips remember afterwards; null when the log of a part cannot be told. */
function listsAfter(
  whole: WholeLineage,
  { poppedLayer, poppedGroup, keeperGroup }: UnmergePlan,
  labels: Map<string, string>,
) {
  const { manifest } = whole.tip;
  // Null only when the part's original log cannot be derived. An empty log is still an array and
  // passes as a good answer.
  function logOf(partId: string, stored: unknown) {
    const original = deriveOriginalChangelog(whole, partId, stored);
    const own = whole.nodes.filter((node) => node.prior_lineage_id === partId);
    return (
      original &&
      withLaterEntries(original, logWithNotes(manifest), new Map(own.map(({ id }) => [id, labels.get(id) ?? ''])))
    );
  }
  const keeperOrigin = logOf(whole.lineageId, manifest.keeper_origin_changelog);
  const poppedLog = logOf(poppedGroup.lineageId, poppedLayer.consumed_changelog);
  // The remaining layers are numbered again from 1, and each gets its log filled in, so that a
  // later unmerge finds it stored and need not derive it.
  const survivingLayers = whole.layers
    .filter((layer) => layer !== poppedLayer)
    .map((layer, at) => ({
      ...layer,
      seq: at + 1,
      consumed_changelog: logOf(layer.consumed_lineage_id, layer.consumed_changelog),
    }));
  // The keeper's log is rebuilt from all the remaining parts, so one that cannot be told stops the
  // unmerge.
  if (!keeperOrigin || survivingLayers.some((layer) => !layer.consumed_changelog)) return null;
  // The current version's own log is that of the whole merged SOP, so it cannot stand in for the
  // missing one. An older version keeps the log in its package, and poppedLists then simply sets
  // no changelog.
  if (!poppedLog && poppedGroup.tipId === manifest.id) return null;

  const keeperTipNode = { ...keeperGroup.nodes.at(-1), version: labels.get(keeperGroup.tipId) };
  // When the last layer leaves there is no newest, and the merge fields are not put into the
  // keeper's lists at all.
  const newest = whole.layers.findLast((layer) => layer !== poppedLayer);
  const keeperLists = {
    changelog: rebuildMergedChangelogFromParts({ keeperOrigin, survivingLayers, keeperTipNode, versionById: labels }),
    ...(newest && {
      merge_layers: survivingLayers,
      keeper_origin_changelog: keeperOrigin,
      pre_merge_changelog: newest.pre_merge_changelog,
    }),
  };
  return { keeperLists, poppedLists: poppedLog ? { changelog: poppedLog } : {} };
}

async function readParting(store: Store, tip: SeenPackage, target: string | null): Promise<Outcome<Parting>> {
  const whole = await readWholeLineage(store, tip, SYNCING);
  if (!whole.ok) return whole;
  const plan = planUnmergeLayer(whole.nodes, whole.layers, whole.lineageId, target);
  if (!plan.ok) return plan;
  // The current version must be the newest of its group, because rewritesOf gives the visible file
  // to a group's tip. If it stood further back, both group tips would be sent to the same new
  // place.
  if (![plan.poppedGroup, plan.keeperGroup].some(({ tipId }) => tipId === tip.manifest.id)) {
    return refuse('no-current', 'Could not locate the current version in the merged history.');
  }
  const labels = labelsAfter(whole.nodes, plan.poppedLayer.renumbered);
  const lists = listsAfter(whole, plan, labels);
  return lists ? { ...plan, whole, labels, ...lists } : LEGACY;
}

/**
 * Answers the group's rewrites oldest first, with its tip last.
 */
function rewritesOf(store: Store, parting: Parting, group: UnmergeGroup, newVisible: string): Rewrite[] {
  const { whole, labels, noLayersRemain, poppedGroup } = parting;
  const isPopped = group === poppedGroup;
  const versions = group.nodes.map((node) => {
    const { id, parent_version_id, version_seq, version } = node;
    // A field set to undefined here ends up in the rewrite's unset list, which is how an empty
    // label removes the version field. A label that does not change is left out altogether.
    const fields: StoredManifest = {
      lineage_id: group.lineageId,
      parent_version_id,
      version_seq,
      ...(labels.get(id) !== version && { version: labels.get(id) || undefined }),
      ...((isPopped || noLayersRemain) && NEVER_MERGED),
      ...NO_MERGE_FIELDS,
    };
    return { node, seen: whole.packageOf(id), fields };
  });
  const { deleted_versions } = whole.tip.manifest;
  const lists = { ...(isPopped ? parting.poppedLists : parting.keeperLists), deleted_versions };
  // The cached history covers the versions before the tip, with the new fields laid over their
  // manifests, so it shows the labels and parents they are about to get.
  const version_history = historyOf(
    versions.slice(0, -1).map(({ seen, fields }) => ({ ...seen.manifest, ...fields })),
    lists.changelog,
  );
  return versions.map(({ node, seen, fields }) => {
    // The lists are spread after the common fields so that their values win, such as the merge
    // layers that a keeper still has. The current version stays in its file; the other group's tip
    // moves to the new visible place.
    if (node.id === group.tipId)
      return rewriteOf(seen, node.isTip ? seen.file : newVisible, { ...fields, ...lists, version_history });
    // Older versions that leave move to the slot under their own lineage, while those of the
    // keeper stay where they are.
    return rewriteOf(seen, isPopped ? slotOf(store, group.lineageId, node.id) : seen.file, fields);
  });
}

function resultOf({ poppedGroup, keeperGroup, poppedLayer, whole }: Parting): Unmerged {
  // The popped group comes first, whichever of the two holds the current version.
  const groups = [poppedGroup, keeperGroup];
  return {
    lineages: groups.map(({ lineageId, tipId, nodes }) => ({ lineageId, tipId, count: nodes.length })),
    poppedLineageId: poppedGroup.lineageId,
    poppedTipId: poppedGroup.tipId,
    poppedTitle: textOrNull(poppedLayer.consumed_title) ?? poppedGroup.nodes.at(-1)?.title ?? '',
    remainingLayers: whole.layers.length - 1,
    edges: edgesOf(
      groups.flatMap(({ nodes }) => nodes),
      (node) => ({ version_id: node.id, parent_version_id: node.parent_version_id, seq: node.version_seq }),
    ),
    mergeRecordHash: hashOrNull(poppedLayer.merge_record),
  };
}

/** Changes nothing but what a commit that was cut off has left, and that only once nothing speaks against the unmerge. */
export async function planUnmerge(
  store: Store,
  tip: SeenPackage,
  { target, siblings }: { target: string | null; siblings: Siblings },
): Promise<Outcome<PlannedUnmerge>> {
  // This first reading only looks for refusals, so that clearOwnSlot, which changes files, runs
  // after they are ruled out.
  const asFound = await readParting(store, tip, target);
  if (!asFound.ok) return asFound;
  const cleared = await clearOwnSlot(store, tip);
  // The same object back means that no version was added and the first reading holds. Otherwise
  // the held state has become a version of its own, and groups, labels and logs must be worked out
  // again.
  const parting = cleared === tip ? asFound : await readParting(store, cleared, target);
  if (!parting.ok) return parting;

  const { poppedGroup, keeperGroup, whole } = parting;
  // The leaving group is the one without the current version, which may be the keeper. Its newest
  // version needs a free place beside the visible package.
  const [leaving, current] =
    poppedGroup.tipId === tip.manifest.id ? [keeperGroup, poppedGroup] : [poppedGroup, keeperGroup];
  const place = await freePlaceBeside(store, tip.file, leaving.nodes.at(-1)?.title ?? '');
  if (!place.ok) return place;
  const copies = await copiesLeave(store, tip, siblings, poppedGroup.lineageId);
  // The current group goes last, and its tip is last within it, which keeps the plan's rule that
  // the current version ends the rewrites.
  const versions = [leaving, current].flatMap((group) => rewritesOf(store, parting, group, place.file));
  // The merged lineage comes first. The plan's file name is joined from these ids in this order,
  // and its locks are taken for both.
  const lineageIds = [whole.lineageId, poppedGroup.lineageId];
  const result = resultOf(parting);
  const { mergeRecordHash, edges } = result;
  const payload = { mergeRecordHash, lineageIds, ...(edges && { edges }) };
  const news = [{ event: 'lineage-unmerged' as const, payload }];
  return { ok: true, plan: { root: store.root, lineageIds, rewrites: [...copies, ...versions], news }, result };
}
