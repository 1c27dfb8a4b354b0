// Moves the stores of earlier releases into the hidden folder without ever losing a record, also in a synced library:
// one run copies, and only a later one deletes, once every record and every copy is wholly on this disk.

import path from 'node:path';
import { fieldsOf } from '../../../shared/plain.ts';
import { INTERNAL_PARENT } from '../../kit/internal-folder.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { readJsonFile } from '../cloud/sync-state.ts';
import { isInnerLibrary, realFolder } from '../library-bounds.ts';
import { CONSOLIDATED_MARKER, LEGACY_VERSIONS_DIR } from '../library-store.ts';
import { rootStateFile, writeRootState } from '../root-state.ts';
import { collectUnits } from './legacy-stores.ts';
import { type CopyCounts, createUnitMover, type MoverDeps, removeWhenEmptied } from './unit-mover.ts';

export const CONSOLIDATION_STATE_DIRNAME = 'store-consolidation-state';

/** Each way a run can end, with the phase that the root is in afterwards. */
const PHASE_AFTER = Object.freeze({
  marker: 'done',
  'nothing-to-do': 'done',
  'copy-complete': 'settle',
  'copy-deferred': 'copy',
  unsettled: 'settle',
  'reenter-copy': 'copy',
  reaped: 'done',
  'reap-deferred': 'settle',
} as const);

type Reason = keyof typeof PHASE_AFTER;
type Copies = Record<'versions' | 'flat', CopyCounts>;
type Mover = ReturnType<typeof createUnitMover>;

/**
 * What a phase reports; resultOf fills in what it leaves out and adds the phase that follows.
 */
interface Outcome {
  reason: Reason;
  changed?: boolean;
  copies?: Copies;
  line?: string;
}

export interface ConsolidationResult extends Copies {
  reason: Reason;
  phase: (typeof PHASE_AFTER)[Reason];
  /** Files were copied or deleted in this run. */
  changed: boolean;
  /** The legacy stores are gone; otherwise work remains for a later run. */
  drained: boolean;
}

/**
 * Built anew for each use, because the movers count up inside these objects.
 */
const noCopies = (): Copies => ({
  versions: { copied: 0, deferred: 0, failed: 0 },
  flat: { copied: 0, deferred: 0, failed: 0 },
});

export const describeCopies = ({ versions, flat }: Copies): string =>
  `versions=${JSON.stringify(versions)} flat=${JSON.stringify(flat)}`;

/**
 * Movers of one kind add to the same counts. A single deferred or failed record keeps the root in
 * this phase, and the next run tries again; records that already have a copy are passed over and
 * not counted. `refused` is only logged here and takes effect when settling.
 */
async function copyPhase(movers: Mover[], refused: boolean): Promise<Outcome> {
  const copies = noCopies();
  for (const mover of movers) await mover.copy(copies[mover.kind]);
  const any = (what: keyof CopyCounts) => copies.versions[what] + copies.flat[what] > 0;
  const counts = describeCopies(copies);
  if (any('deferred') || any('failed')) {
    const line = `COPY deferred (unsettled/refused remain); ${counts} refused=${refused}`;
    return { reason: 'copy-deferred', changed: any('copied'), copies, line };
  }
  const line = `COPY complete → settle (deletes deferred to next launch); ${counts}`;
  return { reason: 'copy-complete', changed: any('copied'), copies, line };
}

/**
 * Every mover is scanned before the first one deletes, so one file that is not on this disk stops
 * the deletes in all legacy folders.
 */
async function settlePhase(movers: Mover[], refused: boolean): Promise<Outcome> {
  const findings = [];
  for (const mover of movers) findings.push(...(await mover.scan()));
  // Tested before the missing copies: when both are found, the root stays in the settle phase, and
  // it returns to copying only once the rest has arrived.
  if (findings.includes('unsettled')) {
    return { reason: 'unsettled', line: 'SETTLE deferred — tree not fully materialized; zero deletes' };
  }
  if (findings.includes('no-copy')) {
    return { reason: 'reenter-copy', line: 'SETTLE → re-enter COPY (a source lacked a destination)' };
  }
  const counts = { reaped: 0, left: 0 };
  for (const mover of movers) await mover.reap(counts);
  const changed = counts.reaped > 0;
  // A refused entry keeps the root from being done even when every record was reaped. The next run
  // then settles again with whatever is left.
  if (counts.left > 0 || refused) {
    const line = `SETTLE deferred — ${counts.left} record(s) un-reaped, refused=${refused}`;
    return { reason: 'reap-deferred', changed, line };
  }
  return { reason: 'reaped', changed, line: `DONE — reaped ${counts.reaped} legacy record(s)` };
}

/** Only for people who look into the folder; this computer's own state decides whether a root is done. */
async function leaveMarker(root: string, consolidatedAt: string): Promise<void> {
  if (!(await isInnerLibrary(root))) return;
  const marker = path.join(root, INTERNAL_PARENT, CONSOLIDATED_MARKER);
  // With createOnly a marker that is already there stays as it is. A failed write is ignored,
  // since no run reads the marker to decide anything.
  await writeFileSafely(marker, JSON.stringify({ consolidatedAt }), { createOnly: true }).catch(() => {});
}

function resultOf({ reason, changed = false, copies = noCopies() }: Outcome): ConsolidationResult {
  return { reason, phase: PHASE_AFTER[reason], changed, drained: PHASE_AFTER[reason] === 'done', ...copies };
}

/**
 * Carries out at most one phase per call, chosen by the phase stored at the end of an earlier
 * call, so the run that copies can't also delete. A new root goes from no phase to "settle", then
 * to "done", and later calls return "marker".
 */
export async function consolidateRoot(options: MoverDeps & { root: string; stateDir: string }) {
  const root = await realFolder(options.root);
  const stateFile = rootStateFile(options.stateDir, 'consolidation', root);
  const { phase: before } = fieldsOf(await readJsonFile(stateFile));
  // This comes before the legacy folders are listed, so a finished root costs no more than reading
  // its state.
  if (before === 'done') return resultOf({ reason: 'marker' });

  const { units, refused } = await collectUnits(root, options.log);
  const movers = units.map((unit) => createUnitMover(root, unit, options));
  // Stays so when no unit is found and nothing was refused, for example because another computer
  // has already deleted the old stores; the root then counts as done.
  let outcome: Outcome = { reason: 'nothing-to-do' };
  // Anything but a stored "settle" leads to copying, also a missing state, and copying deletes no
  // record. A refusal without units still goes through the phases, or the root would wrongly be
  // done.
  if (units.length > 0 || refused) outcome = await (before === 'settle' ? settlePhase : copyPhase)(movers, refused);
  if (outcome.line) options.log(`store consolidation @ ${root}: ${outcome.line}`);

  const result = resultOf(outcome);
  const { phase } = result;
  const updatedAt = new Date().toISOString();
  // The movers remove just the subfolders of the versions store; their parent goes here, if
  // nothing else lies in it.
  if (result.drained) await removeWhenEmptied(path.join(root, LEGACY_VERSIONS_DIR), options.files);
  // Stored after the work, so a run that is cut off repeats its phase. An unchanged phase is not
  // written again, which keeps the time of the copy through repeated deferrals.
  if (phase !== before) {
    await writeRootState(stateFile, { root, phase, ...(phase === 'settle' && { copyDoneAt: updatedAt }), updatedAt });
  }
  if (result.drained) await leaveMarker(root, updatedAt);
  return result;
}
