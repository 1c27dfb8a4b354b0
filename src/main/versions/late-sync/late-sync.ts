// Sync programs often bring two people's changes together late. This puts in order what then lies in the library,
// by rules that each computer can follow alone and at any time: they all come to the same files, and no text is lost.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '../../../shared/errors.ts';
import { textOr } from '../../../shared/plain.ts';
import { readArchive } from '../../library/listing/version-archive.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Events } from '../events.ts';
import type { Surroundings } from '../surroundings.ts';
import { consumedBy, mergeAgain as joinAgain, recordGivingWay, settleCrossedMerge } from './crossed-merges.ts';
import { createDeletedHistories } from './deleted-histories.ts';
import { createFilePlaces } from './file-places.ts';
import { settleOvertakenEdits } from './overtaken-edits.ts';
import { settleStray } from './stray-versions.ts';

type Archive = Awaited<ReturnType<typeof readArchive>>;
export type LateSync = ReturnType<typeof createLateSync>;

/** A library may hold many thousands, and the program must go on answering. */
const LINEAGES_AT_A_TIME = 1000;

export function createLateSync(
  { library, documents, capabilities, userDataDir, store, log }: Surroundings,
  events: Pick<Events, 'happened'>,
) {
  const { index } = library;
  const deleted = createDeletedHistories({ store, userDataDir });
  const places = createFilePlaces({ index, store, userDataDir, settle });
  const say = (lineageId: string, line: string) => log(`[late-sync] ${lineageId}: ${line}`);

  /** The caller holds the lineage's lock. */
  async function settleStrays(lineageId: string, files: readonly string[]): Promise<void> {
    for (const file of files) {
      await settleStray(store(), file, lineageId, index.siblingsOf(lineageId)).then(
        (moved) => moved && say(lineageId, 'a version that a sync client had put aside is in the history again'),
        (error: unknown) => say(lineageId, `a version that a sync client had put aside stays (${errorMessage(error)})`),
      );
    }
  }

  /** The archives of these lineages by their file names, and the files that no id leads to. */
  async function look(lineageIds: readonly string[]) {
    const strays = new Map<string, string[]>();
    const archive = await readArchive(store().root, new Set(lineageIds), (lineageId, file) =>
      strays.set(lineageId, [...(strays.get(lineageId) ?? []), file]),
    );
    return { archive, strays };
  }

  /** Before versions leave their lineage, for what stays behind is then found by nobody. The caller holds the locks. */
  async function beforeMerge(lineageIds: readonly string[]): Promise<void> {
    for (const [lineageId, files] of (await look(lineageIds)).strays) await settleStrays(lineageId, files);
  }

  const visibleIn = (lineageId: string) => ({ lineageId, siblings: index.siblingsOf(lineageId) });

  async function settleCrossed(into: string, leaving: string): Promise<boolean> {
    const mergeRecordHash = await recordGivingWay(store(), visibleIn(into), visibleIn(leaving));
    const settled = await settleCrossedMerge(store(), visibleIn(into), visibleIn(leaving), places.wasMovedHere);
    if (settled && mergeRecordHash) await events.happened('lineage-unmerged', { mergeRecordHash });
    return settled;
  }

  /** The merged SOP's current version, when one of the two had been merged into the other before. The caller holds the locks. */
  async function mergeAgain(a: SeenPackage, b: SeenPackage): Promise<SeenPackage | null> {
    const lineageOf = ({ manifest }: SeenPackage) => visibleIn(textOr(manifest.lineage_id));
    return (await joinAgain(store(), lineageOf(a), lineageOf(b))) ?? joinAgain(store(), lineageOf(b), lineageOf(a));
  }

  /** Never fails: a deletion is not held up by this. */
  function beforeHistoryGoes(lineageId: string): Promise<void> {
    return deleted
      .keep(lineageId)
      .catch((error: unknown) => say(lineageId, `its versions could not be kept (${errorMessage(error)})`));
  }

  async function returnHistories(lineageIds: string[]): Promise<void> {
    for (const lineageId of lineageIds) {
      if (index.siblingsOf(lineageId).length === 0) continue;
      const putBack = () => deleted.putBack(lineageId, index.siblingsOf(lineageId));
      await documents.lineageLocks.run(lineageId, putBack).then(
        (count) =>
          count > 0 && say(lineageId, `the SOP is back after its deletion, and so are ${count} of its versions`),
        (error: unknown) => say(lineageId, `its versions could not be put back yet (${errorMessage(error)})`),
      );
    }
  }

  /** Under the lineages' locks. Never fails; what cannot be settled now waits for the next sweep. */
  async function settle(lineageIds: string[], what: string, work: () => Promise<boolean>): Promise<boolean> {
    const names = lineageIds.join(' and ');
    // A file must not change its id under the editor, and an edit may begin during a sweep.
    const unlessEditing = async () => !documents.isAnyEditOpen() && (await work());
    try {
      const settled = await documents.lineageLocks.runUnderAll(lineageIds, unlessEditing);
      if (settled) say(names, what);
      return settled;
    } catch (error) {
      say(names, `not yet: ${what} (${errorMessage(error)})`);
      return false;
    }
  }

  async function showHiddenStates(lineageIds: string[], archive: Archive): Promise<boolean> {
    let settled = false;
    for (const [at, lineageId] of lineageIds.entries()) {
      if (at % LINEAGES_AT_A_TIME === 0) await nextTurn();
      if (!index.siblingsOf(lineageId).some(({ id }) => archive.get(lineageId)?.has(id))) continue;
      const show = async () => (await settleOvertakenEdits(store(), lineageId, index.siblingsOf(lineageId))) > 0;
      const what = 'what another state of the same version had hidden can be seen again';
      settled = (await settle([lineageId], what, show)) || settled;
    }
    return settled;
  }

  async function settleMerges(): Promise<boolean> {
    let settled = false;
    for (const lineageId of index.mergedLineages()) {
      const consumed = await consumedBy(store(), visibleIn(lineageId));
      for (const other of consumed.filter((id) => index.siblingsOf(id).length > 0)) {
        // The smaller id takes in the other, on every computer.
        const [into, leaving] = other < lineageId ? [other, lineageId] : [lineageId, other];
        const what = 'they are one SOP again: their merge had met another merge, or an edit';
        if (!(await settle([into, leaving], what, () => settleCrossed(into, leaving)))) continue;
        settled = true;
        await index.refresh();
      }
    }
    return settled;
  }

  /** Part of the background sweep. Never fails. */
  async function sweep(): Promise<void> {
    try {
      // Also without the right to put them back, what was kept for long enough goes.
      const kept = await deleted.kept();
      if (!capabilities().can.replaceTip) return;
      await returnHistories(kept);
      const lineageIds = index.lineageIds();
      const { archive, strays } = await look(lineageIds);
      for (const [lineageId, files] of strays)
        await documents.lineageLocks.run(lineageId, () => settleStrays(lineageId, files));

      // What is left waits for the next sweep.
      if (documents.isAnyEditOpen()) return;
      const settled = [await showHiddenStates(lineageIds, archive), await settleMerges()];
      if (settled.includes(true)) await index.refresh();
      if (await places.settleConflictNames()) await index.refresh();
      if (await places.settleMoves()) await index.refresh();
      await documents.returnLostSaves();
    } catch (error) {
      log(`[late-sync] ${errorMessage(error)}`);
    }
  }

  return { beforeMerge, mergeAgain, beforeHistoryGoes, noteMove: places.noteMove, sweep };
}
