// Brings what no event has recorded into the log, one lineage in each pass. A lineage that has been gone through with
// nothing left waiting is covered for good; any other gets its next turn when the program has been started again.

import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { Library } from '../../library/library.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { fileOfRoot } from '../root-key.ts';
import { type BackfillDeps, backfillLineage, type Tally } from './backfill-lineage.ts';

export const STATE_DIRNAME = 'engine-backfill';

export interface PassReport {
  /** There was nothing left to cover. */
  done: boolean;
  /** Another lineage waits for its turn. */
  more: boolean;
  /** With this pass's. `unidentified` counts files on this disk that belong to no lineage. */
  totals: { lineages: number; covered: number; unidentified: number };
  worked?: Tally & { lineage: string; pendingElsewhere: number; marked: boolean };
}

interface Deps extends BackfillDeps {
  stateDir: string;
  library: Pick<Library, 'index' | 'filesWithoutLineage'>;
}

export const statePath = (stateDir: string, root: string): string => fileOfRoot(stateDir, root, '.json');

export function createBackfill(deps: Deps) {
  const { library } = deps;
  const covered = createStateFile<Set<string>>(statePath(deps.stateDir, deps.log.root), {
    read: (stored) => new Set(listOf(fieldsOf(stored).coveredLineages).map((id) => textOr(id))),
    write: (ids) => ({ coveredLineages: [...ids].sort(), lastPassAt: new Date().toISOString() }),
  });
  const tried = new Set<string>();

  async function countUnplaced() {
    const counts = { unidentified: 0, pendingElsewhere: 0 };
    for (const file of library.filesWithoutLineage()) {
      const { syncing, reason } = await detectPackageState(file);
      if (reason !== 'missing') counts[syncing ? 'pendingElsewhere' : 'unidentified']++;
    }
    return counts;
  }

  return async function runPass(): Promise<PassReport> {
    const lineageIds = library.index.lineageIds();
    const uncovered = lineageIds.filter((id) => !covered.get().has(id));
    const [lineage, ...waiting] = uncovered.filter((id) => !tried.has(id)).sort();
    const { unidentified, pendingElsewhere } = await countUnplaced();
    const totals = () => ({ lineages: lineageIds.length, covered: covered.get().size, unidentified });
    if (lineage === undefined) return { done: uncovered.length === 0, more: false, totals: totals() };

    tried.add(lineage);
    const visible = library.index.pathsOfLineage(lineage);
    const tally = await backfillLineage(deps, lineage, visible);
    // A file that is still in the cloud may belong to any lineage.
    const marked = tally.pending + tally.failed + tally.unwritten + pendingElsewhere === 0;
    if (marked) await covered.set(covered.get().add(lineage));
    return {
      done: false,
      more: waiting.length > 0,
      totals: totals(),
      worked: { ...tally, lineage, pendingElsewhere, marked },
    };
  };
}

export function describePass({ done, worked, totals: { covered, lineages, unidentified } }: PassReport): string {
  const share = `${covered}/${lineages} lineages`;
  if (done) return `caught up (${share}${unidentified > 0 ? `, ${unidentified} without a stable id` : ''})`;
  if (!worked) return `the rest waits for the next start (${share} covered)`;
  const { lineage, visible, archived, records, blobsWritten, failed } = worked;
  const pending = worked.pending + worked.pendingElsewhere;
  const left = `${pending > 0 ? ` pending=${pending}` : ''}${failed > 0 ? ` failed=${failed}` : ''}`;
  return `${lineage} — visible=${visible} archived=${archived} records=${records} blobs=${blobsWritten}${left} (${share} covered)`;
}
