// Sync programs often bring two people's changes together late. This brings to light what then lies in the library where
// nobody looks. It never decides which of two files is the right one: both stay, and people see them.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { errorMessage } from '../../../shared/errors.ts';
import { readArchive } from '../../library/listing/version-archive.ts';
import { ordinaryNameFor } from '../../storage/cloud/ordinary-names.ts';
import type { DeletionDeps } from '../removing/delete-version.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { settleConflictName } from './conflict-names.ts';
import { createDeletedHistories } from './deleted-histories.ts';
import { deleteAgain, setDeletedAside } from './deleted-versions.ts';
import { showHiddenState } from './hidden-states.ts';
import { giveOwnIds } from './shared-ids.ts';
import { settleStray } from './stray-versions.ts';

type Archive = Awaited<ReturnType<typeof readArchive>>;
export type LateSync = ReturnType<typeof createLateSync>;

/** A library may hold many thousands, and the program must go on answering. */
const LINEAGES_AT_A_TIME = 1000;

export function createLateSync({ library, documents, capabilities, userDataDir, store, log }: VersionsSurroundings) {
  const { index } = library;
  const deleted = createDeletedHistories({ store, userDataDir });
  const say = (lineageId: string, line: string) => log(`[late-sync] ${lineageId}: ${line}`);

  /** The caller holds the lineage's lock. */
  async function settleStrays(lineageId: string, files: readonly string[]): Promise<void> {
    for (const file of files) {
      await settleStray(store(), file, lineageId).then(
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

  /** Under the lineage's lock. Never fails; what cannot be settled now waits for the next sweep. */
  async function settle(lineageId: string, what: string, work: () => Promise<boolean>): Promise<boolean> {
    // A file must not change its id under the editor, and an edit may begin during a sweep.
    const unlessEditing = async () => !documents.isAnyEditOpen() && (await work());
    try {
      const settled = await documents.lineageLocks.run(lineageId, unlessEditing);
      if (settled) say(lineageId, what);
      return settled;
    } catch (error) {
      say(lineageId, `not yet: ${what} (${errorMessage(error)})`);
      return false;
    }
  }

  async function settleVisible(lineageIds: string[], archive: Archive, plans: DeletionDeps['plans']): Promise<boolean> {
    let settled = false;
    // Asked once: each answer is made anew for the whole library.
    const [duplicates, currents] = [index.duplicates(), index.currents()];
    const doubled = new Set(duplicates.map(({ id }) => id));
    for (const [at, lineageId] of lineageIds.entries()) {
      if (at % LINEAGES_AT_A_TIME === 0) await nextTurn();
      const siblings = index.siblingsOf(lineageId);
      if (siblings.some(({ id }) => doubled.has(id))) {
        const giveIds = () => giveOwnIds(store(), lineageId, siblings, duplicates);
        settled = (await settle(lineageId, 'an SOP that was merged away is one by itself again', giveIds)) || settled;
      }
      if (siblings.some(({ id }) => archive.get(lineageId)?.has(id))) {
        const show = () => showHiddenState(store(), lineageId, siblings);
        settled = (await settle(lineageId, 'what the current version had hidden is in the history', show)) || settled;
      }
      const current = currents.get(lineageId)?.path;
      const isBack = siblings.some((one) => one.deletedUnseen?.some((id) => archive.get(lineageId)?.has(id)));
      if (current && (siblings.length > 1 || isBack)) {
        const again = () => deleteAgain({ store: store(), plans }, current, siblings);
        settled = (await settle(lineageId, 'a version that was deleted and had come back is gone', again)) || settled;
        const setAside = () => setDeletedAside(store(), lineageId, siblings);
        settled = (await settle(lineageId, 'a deleted version that had come back is a copy', setAside)) || settled;
      }
      for (const { path: file } of siblings.filter((one) => ordinaryNameFor(one.path) !== null)) {
        const name = () => settleConflictName(store(), file);
        settled = (await settle(lineageId, 'a conflict copy has an ordinary name, or was joined', name)) || settled;
      }
    }
    return settled;
  }

  /** Part of the background sweep. Never fails. */
  async function sweep(plans: DeletionDeps['plans']): Promise<void> {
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
      if (await settleVisible(lineageIds, archive, plans)) await index.refresh();
      await documents.returnLostSaves();
    } catch (error) {
      log(`[late-sync] ${errorMessage(error)}`);
    }
  }

  return { beforeMerge, beforeHistoryGoes, sweep };
}
