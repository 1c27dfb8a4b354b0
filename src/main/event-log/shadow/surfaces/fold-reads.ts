// Has the engine fold the log by itself, and hold that against what was just read from the files:
// one lineage when its history is asked for, and all of them in each sweep.

import { fieldsOf, listOf, parseJson, textOr } from '../../../../shared/plain.ts';
import { isLexicallyUnder } from '../../../kit/path-confine.ts';
import type { Library } from '../../../library/library.ts';
import { placementOf } from '../../../versions/events.ts';
import type { LineageNode } from '../../../versions/lineage/nodes.ts';
import { readLineageVersions } from '../../../versions/lineage/read-lineage.ts';
import type { Store } from '../../../versions/store.ts';
import type { HistoryRead } from '../../../versions/surroundings.ts';
import type { ParsedRecord } from '../../log/record.ts';
import { failureOf } from '../engine.ts';
import type { ShadowState } from '../shadow-state.ts';
import { createLane, settle } from './external.ts';

/**
 * The store and the records are reached through functions, so each comparison asks for them when
 * it runs and nothing fetched at creation is held on to.
 */
export interface FoldReadsDeps {
  index: Pick<Library['index'], 'currents' | 'siblingsOf'>;
  store(): Store;
  records(): Promise<ParsedRecord[]>;
}

const [HISTORY, LISTING] = ['foldReads.history', 'foldReads.listing'] as const;
const MAX_RECORDS = 200_000;
const FOLD_SWEEP_HISTORIES = 3;

/** Without nodes it is a shallow scan. */
function scanOf(
  root: string,
  { lineageId, current, tipPath, nodes }: Omit<HistoryRead, 'nodes'> & { nodes?: LineageNode[] },
) {
  // Without nodes this stays undefined, and JSON.stringify later leaves the key out, so a shallow
  // scan carries no versions key, which is not the same as an empty list.
  const versions = nodes?.map(({ id, parent_version_id, version_seq, syncing }) => ({
    id,
    parent: parent_version_id,
    seq: version_seq,
    syncing,
  }));
  // placementOf is asked only about a path under the root; for any other path the key vanishes
  // from the JSON text.
  const placement = isLexicallyUnder(tipPath, root) ? placementOf(root, tipPath) : undefined;
  return { lineage_id: lineageId, current, versions, placement };
}

export function createFoldReads(state: ShadowState, { index, store, records }: FoldReadsDeps) {
  const lane = createLane(state, {
    operation: 'foldReadsAsync',
    rules: [HISTORY, LISTING],
    burst: 10,
    perMinute: 4,
    spentWord: 'reads-budget',
  });
  let sweepPosition = 0;

  // Null means that there is nothing to hand over. A log of exactly 200,000 records still passes,
  // one more is counted as a skip, and an empty list of scans is dropped without a count.
  function argsOf(rule: string, all: ParsedRecord[], scans: unknown[]): unknown[] | null {
    if (all.length > MAX_RECORDS) state.countFailure(rule, { skip: 'too-many-records' });
    if (all.length > MAX_RECORDS || scans.length === 0) return null;
    const projected = all.map(({ hash, lc, type, device_id, subject }) => ({ hash, lc, type, device_id, subject }));
    return [JSON.stringify(projected), JSON.stringify(scans), rule === LISTING];
  }

  /** One comparison is counted for each lineage of the report. */
  const bookAs = (rule: string) => (answer: unknown, spentNs: number) => {
    const { value, ns } = fieldsOf(answer);
    const report = parseJson(textOr(value));
    // The engine's own failure goes first and unreadable JSON second. A report that parses gives
    // false here, so the branch below is passed over.
    const failure = failureOf(answer) ?? (report === undefined && { error: 'bad-json' });
    if (failure) {
      state.countFailure(rule, failure);
      return null;
    }
    for (const [at, lineage] of listOf(fieldsOf(report).lineages).entries()) {
      const { reason } = fieldsOf(lineage);
      // The time belongs to the whole call, so only the first lineage carries it: a report on
      // three lineages settles three comparisons, with spentNs, 0 and 0.
      settle(
        state,
        rule,
        { ok: true, match: reason === 'agree', cat: reason, ...(at === 0 && { ns }) },
        at === 0 ? spentNs : 0,
      );
    }
    return fieldsOf(report);
  };

  async function nodesOf(lineageId: string, tipPath: string): Promise<LineageNode[] | undefined> {
    const tipManifest = await store().packages.readManifest(tipPath);
    // The index and the file can disagree about the lineage. Such a tip gives no nodes, and its
    // scan stays shallow.
    if (tipManifest?.lineage_id !== lineageId) return undefined;
    const { nodes } = await readLineageVersions(store(), { tipPath, tipManifest }, index.siblingsOf(lineageId));
    return nodes.length > 0 ? nodes : undefined;
  }

  /** The histories of a few are read, and those of the next few in the next sweep. */
  async function listingScans(): Promise<unknown[]> {
    // The sort gives the lineages a fixed order, so that a position kept from the last sweep still
    // points to the right neighbours.
    const lineages = [...index.currents()].sort(([a], [b]) => (a < b ? -1 : 1));
    // With no lineages the remainder by 0 would be NaN and would stay in sweepPosition for good,
    // hence the 1.
    const first = sweepPosition % (lineages.length || 1);
    sweepPosition = first + FOLD_SWEEP_HISTORIES;
    const scans: unknown[] = [];
    for (const [at, [lineageId, { id: current, path: tipPath }]] of lineages.entries()) {
      // The window wraps round the end, and adding the length keeps the remainder from going
      // negative. With 7 lineages and first at 6, the places 6, 0 and 1 give 0, 1 and 2 and are
      // read deep; the next sweep starts at 9 % 7 = 2.
      const isDeep = (at - first + lineages.length) % lineages.length < FOLD_SWEEP_HISTORIES;
      // A history that cannot be read costs only its depth: the lineage stays in the sweep as a
      // shallow scan.
      const nodes = isDeep ? await nodesOf(lineageId, tipPath).catch(() => undefined) : undefined;
      scans.push(scanOf(store().root, { lineageId, current, tipPath, nodes }));
    }
    return scans;
  }

  return {
    historyRead(read: HistoryRead): void {
      // The root is taken at once, before the records are awaited, so it is the root in force when
      // the history was read.
      const { root } = store();
      void lane.compare(HISTORY, async () => argsOf(HISTORY, await records(), [scanOf(root, read)]), {
        book: bookAs(HISTORY),
      });
    },
    // The caller brings the records here, so a sweep does not ask for them again.
    compareListing: (all: ParsedRecord[]) =>
      lane.compare(LISTING, async () => argsOf(LISTING, all, await listingScans()), {
        unbudgeted: true,
        book: bookAs(LISTING),
      }),
    drain: lane.drain,
  };
}
