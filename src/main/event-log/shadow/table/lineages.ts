// The rules that order a lineage, tell its history, and merge or part two of them.

import { fieldsOf, integerOrNull, listOf, textOr } from '../../../../shared/plain.ts';
import type * as labels from '../../../../shared/version-label.ts';
import type * as current from '../../../library/current-version.ts';
import type * as history from '../../../versions/history/history-rows.ts';
import type * as lineage from '../../../versions/lineage/nodes.ts';
import type * as merge from '../../../versions/merging/merge-rules.ts';
import type * as mergedLog from '../../../versions/merging/merged-changelog.ts';
import type * as unmerge from '../../../versions/merging/unmerge-rules.ts';
import { allOf, flat, noSkip, pickRaw, prim, primFields, tzOffsetAt } from '../projections.ts';
import { NO_ADOPT, type Rows, SKIP } from '../row.ts';

/**
 * Accepts a bare day or a UTC time with at most three decimals: '2024-03-01' and
 * '2024-03-01T10:00:00.5Z' pass, '2024-03-01T10:00:00+01:00' does not. Within one of these forms,
 * plain text order follows time.
 */
const ISO_SHAPE = /^\d{4}-\d\d-\d\d(T\d\d:\d\d:\d\d(\.\d{1,3})?Z)?$/;
/**
 * Lower-case hex digits and hyphens only; a capital letter fails, because locale order and plain
 * text order treat case differently.
 */
const ID_SHAPE = /^[0-9a-f-]*$/;
const CL_KEYS = ['version_id', 'change', 'version_kind', 'modified_by', 'date'];
const HIST_KEYS = [
  'version_id',
  'version',
  'version_seq',
  'parent_version_id',
  'version_kind',
  'title',
  'change',
  'user',
  'date',
];

/** Other dates and ids sort by the locale, which an engine need not know. */
const hasShape = (value: unknown, shape: RegExp) => !value || (typeof value === 'string' && shape.test(value));
/**
 * An empty date or id passes, since hasShape accepts whatever is falsy.
 */
const sortsPlainly = (node: unknown) =>
  hasShape(fieldsOf(node).created_at, ISO_SHAPE) && hasShape(fieldsOf(node).id, ID_SHAPE);

/**
 * One node with an odd date or id makes the whole list SKIP, because its place among the others
 * could not be foretold. Each node carries its position, by which the engine's answer is later led
 * back to the caller's objects.
 */
function tipNodes(nodes: readonly unknown[], withSeq: boolean) {
  if (!nodes.every(sortsPlainly)) return SKIP;
  return nodes.map((node) => {
    const { id, parent_version_id, created_at, kept_copy, archived, version_seq } = fieldsOf(node);
    // The position is found by identity, so an object listed twice bears the first index both
    // times: [a, b, a] gives 0, 1, 0. The seq is 0 unless withSeq is set, which only orderLineage
    // does.
    return {
      i: nodes.indexOf(node),
      id: prim(id),
      parent: prim(parent_version_id),
      created: textOr(created_at),
      kept: Boolean(kept_copy),
      archived: Boolean(archived),
      seq: (withSeq && prim(version_seq)) || 0,
    };
  });
}

/**
 * The reverse of nodesAt. A node that is not one of the caller's own objects, even an equal copy,
 * comes out as -1.
 */
const positionsOf = (found: readonly unknown[], nodes: readonly unknown[]) => found.map((node) => nodes.indexOf(node));

/** The caller's own nodes at the engine's positions. */
function nodesAt(positions: unknown, nodes: readonly unknown[]) {
  // A position that is no integer becomes -1, and like one past the end it finds undefined, which
  // refuses the whole answer. For nodes [a, b], the answer [1, 0] gives [b, a] while [2] gives
  // NO_ADOPT. An empty list is a valid answer.
  const found = listOf(positions).map((position) => nodes[integerOrNull(position) ?? -1]);
  return Array.isArray(positions) && !found.includes(undefined) ? found : NO_ADOPT;
}

/**
 * The answer is adopted whole or not at all, so a good tip is never joined to leaves that could
 * not be found.
 */
function adoptCurrent(answer: unknown, nodes: readonly unknown[]) {
  const { tip, leaves, contenders, altVersionExists } = fieldsOf(answer);
  const lists = { leaves: nodesAt(leaves, nodes), contenders: nodesAt(contenders, nodes) };
  // Null is a proper answer for the tip and must not be taken for a bad position. Wrapping it in a
  // list lets both cases be read as tips[0] below.
  const tips = tip === null ? [null] : nodesAt([tip], nodes);
  const isSound =
    tips !== NO_ADOPT && !Object.values(lists).includes(NO_ADOPT) && typeof altVersionExists === 'boolean';
  return isSound ? { tip: tips[0], ...lists, altVersionExists } : NO_ADOPT;
}

const flatList = (list: readonly unknown[]) => noSkip(list.map(flat));
/**
 * Has the same sorting condition as tipNodes, but hands over the flattened nodes themselves, for
 * rules that read more than the few fields tipNodes picks.
 */
const mergeNodes = (nodes: readonly unknown[]) => (nodes.every(sortsPlainly) ? flatList(nodes) : SKIP);
/**
 * A value that is not a list is projected as a primitive and not as an empty list, so the engine
 * can tell an absent log from an empty one.
 */
const entriesProj = (entries: unknown, keys: string[]) =>
  Array.isArray(entries) ? flatList(entries.map((entry) => pickRaw(entry, keys))) : prim(entries);
/**
 * A single entry whose date has another shape makes the whole log SKIP, since the order of the
 * merged entries could depend on it.
 */
const clEntries = (entries: unknown) =>
  listOf(entries).every((entry) => hasShape(fieldsOf(entry).date, ISO_SHAPE)) ? flatList(listOf(entries)) : SKIP;

/** A layer of the tip's own stack is named by its place there. */
function layerPositions(layers: lineage.StoredLayer[], stack: unknown) {
  // The engine is given only the consumed_lineage_id of each stored layer, so it cannot repeat a
  // layer in full. A layer taken over unchanged is therefore its index, and a layer made by the
  // rule is described by its fields.
  return layers.map((layer) => {
    const { seq, consumed_lineage_id, consumed_title, pre_merge_changelog } = layer;
    // Compares by identity: a layer that was copied, even with equal contents, counts as a new
    // one.
    const position = listOf(stack).indexOf(layer);
    if (position !== -1) return position;
    // The old changelog is reduced to true or null. Its entries are not compared, only whether
    // there is a list.
    return {
      seq,
      consumed_lineage_id,
      consumed_title,
      pre_merge_changelog: Array.isArray(pre_merge_changelog) || null,
    };
  });
}

/**
 * Rules that answer with the caller's nodes are compared by position. On adoption the positions
 * are turned back into those same objects, so code that relies on identity keeps working.
 */
export const LINEAGES = {
  'main/library/current-version.ts': {
    resolveCurrent: {
      args: ([nodes]) => noSkip([tipNodes(nodes, false)]),
      // A null tip stays null, while a tip that was found becomes its index, 0 included. This is
      // the form adoptCurrent expects back.
      expect: ({ tip, leaves, contenders, altVersionExists }, [nodes]) => ({
        tip: tip && nodes.indexOf(tip),
        leaves: positionsOf(leaves, nodes),
        contenders: positionsOf(contenders, nodes),
        altVersionExists,
      }),
      adopt: (answer, [nodes]) => adoptCurrent(answer, nodes),
      fields: ['tip', 'leaves', 'contenders', 'altVersionExists'],
    },
  } satisfies Rows<typeof current>,

  'shared/version-label.ts': {
    bumpVersion: { args: ([label, kind]) => noSkip([label === prim(label) ? label : SKIP, prim(kind)]) },
    orderLineage: {
      // The empty default is repeated in args, expect and adopt, because each receives the call as
      // it was made, and orderLineage may be called without nodes.
      args: ([nodes = []]) => noSkip([tipNodes(nodes, true)]),
      expect: (ordered, [nodes = []]) => positionsOf(ordered, nodes),
      adopt: (answer, [nodes = []]) => nodesAt(answer, nodes),
    },
    healDisplayVersions: { args: ([rows]) => noSkip([flatList(rows)]) },
  } satisfies Rows<typeof labels>,

  'main/versions/history/history-rows.ts': {
    attachChangelogToNodes: { args: ([nodes, log]) => noSkip([flatList(nodes), entriesProj(log, CL_KEYS)]) },
    composeHistoryNodes: { args: ([nodes, cached]) => noSkip([flatList(nodes), entriesProj(cached, HIST_KEYS)]) },
  } satisfies Rows<typeof history>,

  'main/versions/lineage/nodes.ts': {
    edgesOf: { args: ([nodes, pick]) => noSkip([flatList(nodes.map(pick))]) },
    normalizeMergeLayers: {
      // The stack is cut down to the lineage each layer consumed, and the changelog before the
      // merge to whether it is a list. The nodes must sort plainly, or mergeNodes gives SKIP.
      args([{ merge_layers: stack, pre_merge_changelog }, nodes, lineageId]) {
        const merge_layers = Array.isArray(stack)
          ? stack.map((layer) => primFields(layer, ['consumed_lineage_id']))
          : prim(stack);
        return noSkip([
          { merge_layers, pre_merge_changelog: Array.isArray(pre_merge_changelog) },
          mergeNodes(nodes),
          prim(lineageId),
        ]);
      },
      expect: (layers, [tip]) => layerPositions(layers, tip.merge_layers),
    },
  } satisfies Rows<typeof lineage>,

  'main/versions/merging/merge-rules.ts': {
    planMergeRenumber: {
      // The Map is looked up here, so each node goes with its own version label. An id that the
      // Map does not hold gives an undefined ver.
      args: ([ordered, byId]) => [
        ordered.map(({ id, prior_lineage_id }) => ({ id, origin: prior_lineage_id, ver: byId.get(id) })),
      ],
    },
    interleaveLineages: {
      args: ([nodes, keeper]) => noSkip([mergeNodes(nodes), keeper]),
      fields: ['ok', 'ordered', 'tipId', 'error'],
    },
  } satisfies Rows<typeof merge>,

  'main/versions/merging/unmerge-rules.ts': {
    // Its answer holds the nodes and the layer whole, so they are handed over whole.
    planUnmergeLayer: {
      args: ([nodes, layers, lineageId, target]) => noSkip([mergeNodes(nodes), layers, lineageId, target]),
      fields: ['ok', 'reason', 'poppedGroup', 'keeperGroup', 'noLayersRemain', 'targetLineageId'],
    },
  } satisfies Rows<typeof unmerge>,

  'main/versions/merging/merged-changelog.ts': {
    buildMergedChangelog: {
      args([{ keeperChangelog, otherChangelog, tipManifest, otherTitle, renumbered }]) {
        // The keeper's entries come first, then the other's. The fromTip flags follow that order:
        // with two keeper entries and one other, the third flag belongs to the other's first
        // entry. The flags are set by identity, so they have to be worked out here, before the
        // entries are flattened.
        const entries = [...listOf(keeperChangelog), ...listOf(otherChangelog)];
        const parts = {
          keeper: clEntries(keeperChangelog),
          other: clEntries(otherChangelog),
          fromTip: entries.map((entry) => listOf(tipManifest.changelog).includes(entry)),
          tip: flat(pickRaw(tipManifest, ['id', 'version', 'updated_at', 'created_at', 'author'])),
          otherTitle: prim(otherTitle),
          renumbered: flatList(renumbered),
        };
        // The offset is taken at updated_at, or at created_at if the tip has no updated_at.
        return noSkip([allOf(parts), tzOffsetAt(tipManifest.updated_at || tipManifest.created_at)]);
      },
    },
    rebuildMergedChangelogFromParts: {
      args([{ keeperOrigin, survivingLayers, keeperTipNode, versionById }]) {
        // A layer without a list for its changelog keeps that value as a primitive, so it is not
        // mistaken for a layer whose log is empty.
        const layerOf = ({ consumed_changelog: log, consumed_title }: lineage.StoredLayer) =>
          allOf({
            consumed_changelog: Array.isArray(log) ? clEntries(log) : prim(log),
            consumed_title: prim(consumed_title),
          });
        // The Map of versions is spread into pairs because JSON cannot carry a Map. If none was
        // given, the absent value passes through as it is.
        const parts = {
          keeperOrigin: clEntries(keeperOrigin),
          survivingLayers: noSkip(survivingLayers.map(layerOf)),
          keeperTipNode: flat(pickRaw(keeperTipNode, ['id', 'version', 'created_at', 'author'])),
          versionById: versionById && [...versionById],
        };
        return noSkip([allOf(parts), tzOffsetAt(keeperTipNode.created_at)]);
      },
    },
  } satisfies Rows<typeof mergedLog>,
};
