// What a sweep does for one library's log: a pass of the backfill, pruning the content store, and the check
// of the log against the files. Each handles its own failures.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { hurrySignal } from '../gate/running-writes.ts';
import { inTurns } from '../kit/in-turns.ts';
import { step } from '../kit/step-timing.ts';
import type { Library } from '../library/library.ts';
import type { Packages } from '../packages/packages.ts';
import { syncedFolder } from '../storage/cloud/synced-folder.ts';
import {
  STATE_DIRNAME as BACKFILL_DIRNAME,
  createBackfill,
  describePass,
  type PassReport,
} from './backfill/backfill.ts';
import { compare, type Disagreement, saySame } from './check/disagreement.ts';
import { appendReport, STATE_DIRNAME as REPORTS_DIRNAME } from './check/report-file.ts';
import { createPackageHashes } from './content/package-hashes.ts';
import { createPruner } from './content/prune.ts';
import type { LibraryLog, LogPlace } from './log/library-log.ts';
import type { ParsedRecord } from './log/record.ts';
import { fileOfRoot } from './root-key.ts';

/**
 * root is left out because it comes from the LibraryLog, so the pass, the pruning and the check
 * all work on the same library.
 */
export interface LogUpkeepDeps extends Omit<LogPlace, 'root' | 'isShadowed'> {
  library: Pick<Library, 'index' | 'filesWithoutLineage'>;
  packages: Pick<Packages, 'readManifest'>;
  /** Whether others work in the library too. */
  isShared(): boolean;
  /** The sweep adds nothing to a library that the user may only read. */
  mayWrite(): boolean;
  /** An engine module's own comparison of the records with the files. */
  compareReads?(records: ParsedRecord[]): Promise<{ agreed?: unknown; total?: unknown } | null>;
  freeBytes?(folder: string): Promise<number>;
}

export type Upkeep = ReturnType<typeof createUpkeep>;

const contextOf = ({ done, totals }: PassReport) => ({
  lineages_total: totals.lineages,
  lineages_covered: totals.covered,
  lineages_without_id: totals.unidentified,
  backfill_caught_up: done,
});

export function createUpkeep(deps: LogUpkeepDeps, libraryLog: LibraryLog) {
  const { library, userDataDir, log } = deps;
  const { root } = libraryLog;
  const stateDir = path.join(userDataDir, BACKFILL_DIRNAME);
  const hashes = createPackageHashes(fileOfRoot(stateDir, root, '.hashes.json'));
  // The order in this object matters: log from deps takes lines of text, and the libraryLog
  // written after it replaces it for the backfill. The spread of packages copies own properties
  // only, so readManifest may not sit on a prototype.
  const runPass = createBackfill({ ...deps, ...deps.packages, log: libraryLog, hashes, stateDir });
  // Pruning shares hashes with the backfill. pathsOfLineage is handed over as a bare function and
  // must work without its index as this.
  const store = createPruner({ root, hashes, visiblePaths: library.index.pathsOfLineage });
  let hasSaidOff = false;
  let reported: Disagreement[] = [];

  /** Why there is no backfill here, and so no content store. */
  const whyOff = () =>
    deps.isShared() || !deps.mayWrite() ? 'shared library' : syncedFolder(root).synced && 'synced folder';

  async function runBackfillPass(reason: string): Promise<PassReport | null> {
    try {
      // Asked anew in each pass, since sharing, rights and the folder may change. The reason is
      // logged once for as long as this upkeep lives, even if the backfill comes on and goes off
      // again.
      const off = whyOff();
      if (off && !hasSaidOff) log(`[backfill] off: ${off}`);
      hasSaidOff ||= Boolean(off);
      if (off || !(await libraryLog.clock())) return null;
      const report = await runPass();
      log(`[backfill] ${reason}: ${describePass(report)}`);
      return report;
    } catch (error) {
      log(`[backfill] ${reason}: error — ${errorMessage(error)}`);
      return null;
    }
  }

  /** Where there is no backfill, and before a library moves, all of the store goes: colleagues would download it. */
  async function prune({ isMoving = false } = {}): Promise<void> {
    // A move empties the store whatever the other conditions are. Otherwise it is emptied only
    // where the backfill is off and the user may write; a user who may only read gets
    // store.prune().
    try {
      const { snapshots, blobs } =
        isMoving || (whyOff() && deps.mayWrite()) ? await store.empty() : await store.prune();
      if (snapshots + blobs > 0)
        log(`[backfill] removed ${snapshots} snapshot(s) and ${blobs} blob(s) that no package holds`);
    } catch (error) {
      log(`[backfill] pruning failed: ${errorMessage(error)}`);
    }
  }

  async function check(reason: string, backfill: PassReport | null): Promise<void> {
    const found = await step('engine log', () => libraryLog.read(hurrySignal()));
    const { records, dropped, devices, opened } = found;
    const clock = deps.mayWrite() ? await libraryLog.clock() : null;
    // Each record that was read is shown to the clock, whichever device wrote it. A user who may
    // only read has no clock here, and the loop then does nothing.
    for (const { lc } of records) clock?.observe(lc);
    await libraryLog.flush();
    const state = await libraryLog.stateOf(found);
    const report = await inTurns(compare(library.index.currents(), state));
    const reads = await deps.compareReads?.(records);
    if (reads) log(`[engine] ${reason}: reads ${reads.agreed}/${reads.total} agree`);

    const sizes = { records: records.length, records_dropped: dropped.length, devices: devices.length };
    // Spreading null adds nothing, so without a pass the lineage figures are absent from the
    // context rather than zero.
    const context = { reason, app_version: deps.appVersion, ...sizes, ...(backfill && contextOf(backfill)) };
    const isKnown = saySame(report.lines, reported);
    const kept = appendReport({ stateDir: path.join(userDataDir, REPORTS_DIRNAME), root, report, isKnown, context });
    // Only lines that were written count as reported. If writing fails, the next check still
    // compares with the older lines, so a new disagreement is not taken for a known one.
    if (kept) reported = report.lines;
    const outcome = `${report.agreed}/${report.total} agree, ${report.disagreed} differ`;
    const source = `${records.length} records from ${devices.length} device(s), ${opened} opened`;
    log(`[engine] ${reason}: ${outcome} (${source})${kept ? '' : ' — evidence not written'}`);
  }

  // A failure in any step of check ends it and becomes one line in the log, so callers need no
  // catch of their own.
  const runDisagreementCheck = (reason: string, backfill: PassReport | null) =>
    check(reason, backfill).catch((error: unknown) =>
      log(`[engine] disagreement check failed: ${errorMessage(error)}`),
    );

  return { runBackfillPass, prune, runDisagreementCheck };
}
