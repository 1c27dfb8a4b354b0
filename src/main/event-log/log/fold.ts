// Turns the records of all devices into the log's own picture of the library.
// The same records give the same picture, in any order and however often each of them comes.

import {
  fieldsOf,
  finiteOrNull,
  integerOrNull,
  isRecord,
  listOf,
  type PlainRecord,
  textOr,
  textOrNull,
  type Untested,
} from '../../../shared/plain.ts';
import type { Edge } from '../../../shared/requests/versions.ts';
import { atOnce } from '../../kit/in-turns.ts';
import { type FoldLineage, newLineage, settleLineage } from './fold-lineage.ts';
import { isClockValue, type ParsedRecord } from './record.ts';

/**
 * The state is complete only when foldSteps has returned; until then the lineages lack their
 * merges, edges, deletions and current versions.
 */
export interface FoldState {
  lineages: Map<string, FoldLineage>;
  devices: Map<string, { app_version: string; lc: number }>;
  folders: Set<string>;
  /**
   * The clock value of the last record applied, which is the highest since they come sorted; 0 for
   * an empty log.
   */
  maxLc: number;
  /**
   * The hash is null where the record had no text for one.
   */
  dropped: { hash: string | null; reason: string }[];
}

type Accepted = Pick<ParsedRecord, 'hash' | 'lc' | 'subject' | 'device_id'> & { type: string };

/** What can be applied only when every record has been seen. */
interface Later {
  merges: { hash: string; keeper: string; consumed: string }[];
  /**
   * Hashes of merge records that an unmerge names. The merge may be seen before or after it.
   */
  cancelled: Set<string>;
  /**
   * For a merge's edges, merge is that record's hash, so that an unmerge can cancel them. Null
   * marks the edges of an unmerge or a split, which nothing cancels.
   */
  edgeSets: { merge: string | null; edges: unknown[] }[];
  splits: { source: string; versionId: string }[];
  /**
   * Ids by kind. An id may stand here although no version or lineage with it has been seen.
   */
  tombstones: Record<'version' | 'lineage', Set<string>>;
}

/** Another program may have written a number where ours writes a text. */
const asText = (value: unknown) => (typeof value === 'object' ? '' : String(value ?? ''));

/**
 * Checks the records, keeps one for each hash and sorts them. It yields before each record, so
 * that the caller may pause between them, and returns the sorted list at the end.
 */
function* accept(
  records: readonly Untested<ParsedRecord>[],
  dropped: FoldState['dropped'],
): Generator<void, Accepted[]> {
  const byHash = new Map<string, Accepted>();
  for (const record of records) {
    yield;
    const { type, lc, subject, device_id } = record;
    const hash = textOrNull(record.hash);
    if (hash === null) dropped.push({ hash, reason: 'no-hash' });
    else if (!isRecord(subject)) dropped.push({ hash, reason: 'no-subject' });
    else if (!isClockValue(lc)) dropped.push({ hash, reason: 'bad-lc' });
    else if (!byHash.has(hash))
      byHash.set(hash, { hash, lc, subject, type: asText(type), device_id: asText(device_id) });
  }
  // Equal clock values are decided by the hash, and no two hashes here are equal, so the order
  // does not depend on how the records came in. All the rules below by which a first or last
  // record wins rest on this.
  return [...byHash.values()].sort((a, b) => a.lc - b.lc || (a.hash < b.hash ? -1 : 1));
}

/** Made when it is new; null for an id that is no text. */
function lineageIn({ lineages }: FoldState, given: unknown): FoldLineage | null {
  const id = textOrNull(given);
  if (id === null) return null;
  // Setting a lineage that is already there changes nothing, and a Map keeps its place.
  const lineage = lineages.get(id) ?? newLineage(id);
  lineages.set(id, lineage);
  return lineage;
}

function addVersion(state: FoldState, { subject, lc, hash, device_id: device }: Accepted): void {
  const id = textOrNull(subject.version_id);
  // The version's id is tested first, so a record without one does not leave an empty lineage
  // behind.
  const lineage = id === null ? null : lineageIn(state, subject.lineage_id);
  if (id === null || !lineage) return void state.dropped.push({ hash, reason: 'version-missing-ids' });
  // The first record for an id wins, which after sorting is the one with the lowest lc. With a1
  // told at lc 0 without a parent and at lc 1 with the parent 'gone', a1 stays a first version.
  if (lineage.versions.has(id)) return;
  const { parent_version_id, seq, content_sha256 } = subject;
  // A parent that is absent altogether becomes an empty text here, which settleLineage treats like
  // null.
  const parent = parent_version_id === null ? null : asText(parent_version_id);
  const content = typeof content_sha256 === 'string' ? content_sha256 : null;
  lineage.versions.set(id, {
    id,
    parent,
    seq: finiteOrNull(seq) ?? 1,
    content,
    lc,
    hash,
    device,
    effectiveParent: null,
  });
}

function addSplit(
  state: FoldState,
  later: Later,
  { new_lineage_id, source_lineage, version_id, edges }: PlainRecord,
): void {
  // The new lineage exists from here on even if no version ever arrives for it; its current
  // version is then null.
  lineageIn(state, new_lineage_id);
  // Without an edges array the source keeps the version, since nothing would say where its
  // descendants belong.
  if (!Array.isArray(edges)) return;
  later.splits.push({ source: textOr(source_lineage), versionId: textOr(version_id) });
  later.edgeSets.push({ merge: null, edges });
}

/**
 * Takes one record in sorted order. Greetings, versions, placements and folders go straight into
 * the state; merges, unmerges, splits and tombstones are only noted, for they may concern versions
 * that come later in the order.
 */
function apply(state: FoldState, later: Later, record: Accepted): void {
  const { type, subject, hash, lc } = record;
  switch (type) {
    case 'device.hello':
      state.devices.set(asText(subject.device_id), { app_version: asText(subject.app_version), lc });
      break;
    case 'version':
      addVersion(state, record);
      break;
    case 'placement': {
      const lineage = lineageIn(state, subject.lineage_id);
      // A later placement replaces an earlier one whole, so the one with the highest lc holds.
      if (lineage) lineage.placement = { folder: asText(subject.folder), stem: asText(subject.stem) };
      break;
    }
    case 'merge':
      later.merges.push({ hash, keeper: asText(subject.keeper_lineage), consumed: asText(subject.consumed_lineage) });
      later.edgeSets.push({ merge: hash, edges: listOf(subject.edges) });
      break;
    case 'unmerge':
      later.cancelled.add(asText(subject.merge_record));
      later.edgeSets.push({ merge: null, edges: listOf(subject.edges) });
      break;
    case 'split':
      addSplit(state, later, subject);
      break;
    case 'folder.create':
      if (textOrNull(subject.folder)) state.folders.add(textOr(subject.folder));
      break;
    case 'tombstone': {
      const kind = subject.target_kind;
      // A tombstone of another kind is passed over without an entry in dropped.
      if (kind === 'version' || kind === 'lineage') later.tombstones[kind].add(asText(subject.target_id));
      break;
    }
    default:
      state.dropped.push({ hash, reason: `unhandled-type:${type}` });
  }
}

/** The keeper gets the very nodes of the other, so an edge moves them in both. */
function applyMerges({ lineages }: FoldState, { merges, cancelled }: Later): void {
  for (const merge of merges) {
    const [keeper, consumed] = [lineages.get(merge.keeper), lineages.get(merge.consumed)];
    // An undone merge is skipped, as is one of which either side is unknown, or one that names the
    // same lineage twice.
    if (cancelled.has(merge.hash) || !keeper || !consumed || keeper === consumed) continue;
    // Where both have a version with the same id, the keeper's own node stays. Since merges run in
    // sorted order, c merged into b and then b into a brings c's versions into a as well.
    for (const [id, node] of consumed.versions) if (!keeper.versions.has(id)) keeper.versions.set(id, node);
    consumed.mergedInto = keeper.lineage_id;
    keeper.absorbed.push(consumed.lineage_id);
  }
}

function* applyEdges({ lineages }: FoldState, { edgeSets, cancelled }: Later): Generator<void> {
  const standing = edgeSets.filter(({ merge }) => merge === null || !cancelled.has(merge));
  // A Map built from pairs keeps the last pair for each key, so of several edges for one version
  // the one from the latest record holds. In a merge with the edge b1, a3, 4, the node b1 gets the
  // parent a3 and the number 4.
  const last = new Map(
    standing.flatMap(({ edges }) => edges.map(fieldsOf<Edge>)).map((edge) => [edge.version_id, edge]),
  );
  if (last.size === 0) return;
  for (const { versions } of lineages.values()) {
    yield;
    for (const node of versions.values()) {
      const edge = last.get(node.id);
      if (!edge) continue;
      // An edge without a parent makes the version a first one.
      node.parent = textOrNull(edge.parent_version_id);
      const seq = integerOrNull(edge.seq) ?? 0;
      // A number that is missing, broken or below 1 leaves the node's own in place, though the
      // parent has already been changed.
      if (seq >= 1) node.seq = seq;
    }
  }
}

/** The log of a large library takes a good part of a second. */
export function* foldSteps(records: readonly Untested<ParsedRecord>[]): Generator<void, FoldState> {
  const state: FoldState = { lineages: new Map(), devices: new Map(), folders: new Set(), maxLc: 0, dropped: [] };
  const tombstones = { version: new Set<string>(), lineage: new Set<string>() };
  // The sets in tombstones are the same objects that apply fills, so they are full when the
  // lineages are settled below.
  const later: Later = { merges: [], cancelled: new Set(), edgeSets: [], splits: [], tombstones };
  for (const record of yield* accept(records, state.dropped)) {
    yield;
    state.maxLc = record.lc;
    apply(state, later, record);
  }
  // Merges come before edges and splits, so that nodes are shared out first, and settling comes
  // last because it reads the final parents and versions.
  applyMerges(state, later);
  yield* applyEdges(state, later);
  // The version leaves its source only now, when every version record has been entered. The edges
  // have already moved its descendants, so with a3 hung below a1, taking out a2 leaves no gap.
  for (const { source, versionId } of later.splits) state.lineages.get(source)?.versions.delete(versionId);
  for (const lineage of state.lineages.values()) {
    yield;
    lineage.tombstoned = tombstones.lineage.has(lineage.lineage_id);
    settleLineage(lineage, tombstones.version);
  }
  return state;
}

/**
 * Runs all steps without a pause, for callers that need the state at once.
 */
export const fold = (records: readonly Untested<ParsedRecord>[]): FoldState => atOnce(foldSteps(records));
