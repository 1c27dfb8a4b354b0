// The moments at which a working folder is about to be lost (the start, another library, an open that replaces it),
// and what is done first at each.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { mayForkVisible } from '../../gate/library-rights.ts';
import { pathExists } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { findWorkingOrphans } from '../../packages/working-folder.ts';
import type { Fork } from '../saving/fork.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { overwrittenSave } from '../working/ancestry.ts';
import { type Baseline, hasUnsealedEdits, readBaseline } from '../working/baseline.ts';
import { EXPORT_DIR, OPEN_DIR } from '../working/working-area.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import { type WorkingManifest, workingManifestIn } from '../working/working-manifest.ts';
import { assessWorkingCopy, returnBlurs, riskOf, setAside } from './at-risk.ts';
import { isKeptElsewhere } from './kept-elsewhere.ts';
import { listPending } from './kept-folders.ts';
import { wipeWorkingArea, workingCopiesIn } from './wipe.ts';

export type Rescue = ReturnType<typeof createRescue>;

/** A working folder, and the package that is about to be unpacked over it. */
interface Replaced {
  wd: string;
  pkg: string;
  baseline: Baseline;
  disk: StoredManifest;
}

export function createRescue(around: DocumentsSurroundings, folders: WorkingFolders, fork: Fork) {
  const { library, workingDir, capabilities, asWrite, send, log, startupLog, files } = around;
  /** The folders known to hold nothing from before the last wipe. */
  const cleared = new Set<string>();
  /** Working folder → where an open has put its unsealed edits. */
  const displaced = new Map<string, string>();

  function wipe(scope: 'all' | 'open', to: LogLine): Promise<void> {
    return folders.locks.runAlone(async () => {
      cleared.clear();
      folders.forkedSessions.clear();
      await wipeWorkingArea(workingDir, scope, { ...around, log: (line) => to(`[working-rescue] ${line}`) });
    });
  }

  async function wipeAtStart(): Promise<void> {
    const orphans = (await findWorkingOrphans(workingDir)).length;
    if (orphans > 0) startupLog(`[working] clearing ${orphans} interrupted extract/backup dir(s)`);
    await wipe('all', startupLog);
    await files.mkdir(path.join(workingDir, EXPORT_DIR), { recursive: true }).catch(() => {});
  }

  /** What the wipe had to spare must not fall to the first open of its token instead. Fails while it cannot be moved. */
  async function clearLeftover(wd: string): Promise<void> {
    if (cleared.has(wd)) return;
    const leftover = (await workingCopiesIn(path.dirname(wd), files)).get(path.basename(wd));
    const risk = leftover === undefined ? null : await assessWorkingCopy(leftover, files);
    if (leftover && risk) await setAside(leftover, risk, workingDir, around);
    cleared.add(wd);
  }

  /** Null when it worked, else why not. */
  async function keepAsCopy({ wd, pkg, baseline, disk }: Replaced, working: WorkingManifest): Promise<string | null> {
    if (!mayForkVisible(capabilities())) return 'no permission to add a version';
    if (library.index.pathOf(textOr(disk.id)) !== pkg) return 'not the listed file';
    // What is opened is then a copy of it that lies elsewhere.
    if (!(await pathExists(baseline.pkgPath, files))) return 'its file was deleted, or is away';
    try {
      const copy = { wd, pkg, ...working };
      const kept = await asWrite('a kept copy', () => fork(copy, { baseline, theirs: disk }));
      const what = "the file was replaced by one that did not build on this computer's last save";
      log(`[kept-edit] ${working.slug}: ${what}; that save was kept as ${stemOfPackage(kept.pkg)}`);
      await returnBlurs(kept.id, wd, working.doc, around);
    } catch (error) {
      return errorMessage(error);
    }
    await library.index.refresh();
    send('library-changed');
    return null;
  }

  /** A lost save goes beside its package at once or, failing that, waits among the rescued folders. */
  async function keepOverwrittenSave(replaced: Replaced, working: WorkingManifest): Promise<void> {
    if (await isKeptElsewhere(around, working.doc, replaced.baseline)) return;
    const obstacle = await keepAsCopy(replaced, working);
    if (obstacle === null) return;
    await setAside(replaced.wd, 'own-save', workingDir, around);
    log(`[kept-edit] ${working.slug}: this computer's last save was replaced; set aside for later (${obstacle})`);
  }

  /** Fails, and so stops the open, only when work would be lost and cannot even be moved aside. */
  async function beforeReplacing(replaced: Replaced): Promise<void> {
    const { wd, baseline } = replaced;
    const working = await workingManifestIn(wd, files);
    if (!working) {
      const risk = await assessWorkingCopy(wd, files);
      if (risk) await setAside(wd, risk, workingDir, around);
    } else if (hasUnsealedEdits(working.doc, baseline)) {
      // The page that showed these edits may have died; then this is their only copy.
      displaced.set(wd, await setAside(wd, 'unsealed-edits', workingDir, around));
    } else if (overwrittenSave({ ...replaced, working: working.doc }).lost) {
      await keepOverwrittenSave(replaced, working);
    } else if (baseline.origin === 'save' && replaced.disk.id !== baseline.docId) {
      // Whether the other version was built on our save is told later, from the archive.
      await setAside(wd, 'own-save', workingDir, around);
    }
  }

  /** The token's package has become another version. Takes the folder's lock, and never fails. */
  function releaseWorkingCopy(token: string): Promise<void> {
    const wd = folders.of(token);
    return folders.locks.run(token, async () => {
      const risk = await assessWorkingCopy(wd, files);
      if (risk === null || risk === 'own-save') return folders.remove(wd);
      await setAside(wd, risk, workingDir, around).catch((error: unknown) =>
        log(`[working-rescue] a working copy with unsaved edits was left in place: ${errorMessage(error)}`),
      );
    });
  }

  /**
   * The user has deleted a file of this version, and must not find it again as a copy of what they saved. Edits that
   * never reached it stay, and so do saves into another file with the same id. The caller holds the lineage's lock.
   */
  async function dropSavesOf(id: string): Promise<void> {
    const rescued = (await listPending(workingDir, files)).map(({ dir }) => dir);
    for (const folder of [...(await workingCopiesIn(path.join(workingDir, OPEN_DIR), files)).values(), ...rescued]) {
      const read = Promise.all([workingManifestIn(folder, files), readBaseline(folder, files)]);
      const [working, baseline] = await read.catch(() => []);
      if (working?.doc.id !== id || !baseline || riskOf(working.doc, baseline) !== 'own-save') continue;
      if (await pathExists(baseline.pkgPath, files)) continue;
      // In one step: another token's open may be about to replace the folder.
      const gone = `${folder}.gone`;
      await files.rename(folder, gone).then(
        () => folders.remove(gone),
        () => {},
      );
    }
  }

  /** Hands over, once, the folder with the unsealed edits that the last open displaced. */
  function takeDisplaced(wd: string): string | undefined {
    const folder = displaced.get(wd);
    displaced.delete(wd);
    return folder;
  }

  return {
    wipeAtStart,
    wipeOpenCopies: () => wipe('open', log),
    clearLeftover,
    beforeReplacing,
    releaseWorkingCopy,
    dropSavesOf,
    takeDisplaced,
    /** They stay where they are. */
    forgetDisplaced: (): void => displaced.clear(),
  };
}
