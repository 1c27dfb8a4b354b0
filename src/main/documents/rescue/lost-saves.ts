// A sync client can put another file over an SOP that this computer has saved, long after anybody has looked at it here.
// Its working copy then holds the only text, and is set aside for the rescue without waiting until it is opened again.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { textOr } from '../../../shared/plain.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { statSignature } from '../../storage/cloud/package-integrity.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { readBaseline, signatureMatches, writeBaseline } from '../working/baseline.ts';
import { OPEN_DIR } from '../working/working-area.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import { workingManifestIn } from '../working/working-manifest.ts';
import { riskOf, setAside, tagOf } from './at-risk.ts';
import { createLossTest } from './is-lost.ts';
import { workingCopiesIn } from './wipe.ts';

export function createLostSaves(around: DocumentsSurroundings, folders: WorkingFolders) {
  const { workingDir, files, log } = around;
  const { isEditLost } = createLossTest(around);

  /** The caller holds the folder's lock. */
  async function isLost(wd: string): Promise<boolean> {
    const [working, baseline] = await Promise.all([workingManifestIn(wd, files), readBaseline(wd, files)]);
    if (!working || !baseline || riskOf(working.doc, baseline) !== 'own-save') return false;
    if (signatureMatches(baseline, await statSignature(baseline.pkgPath))) return false;
    return typeof (await isEditLost({ working: working.doc, baseline })) === 'object';
  }

  /** Each under its lock. Another token's folder waits for the next start. Never fails. */
  async function forEachCopy(work: (wd: string) => Promise<void>): Promise<void> {
    for (const wd of (await workingCopiesIn(path.join(workingDir, OPEN_DIR), files).catch(() => new Map())).values()) {
      try {
        const token = textOr((await workingManifestIn(wd, files))?.doc.id);
        if (folders.of(token) === wd) await folders.locks.run(token, () => work(wd));
      } catch (error) {
        log(`[working-rescue] ${tagOf(wd)} could not be held against its SOP (${errorMessage(error)})`);
      }
    }
  }

  return {
    /** Answers how many. The caller knows that nobody edits. */
    async setLostSavesAside(): Promise<number> {
      let count = 0;
      await forEachCopy(async (wd) => {
        if (!(await isLost(wd))) return;
        await setAside(wd, 'own-save', workingDir, around);
        count++;
      });
      return count;
    },
    /** What was moved from here is missed in its new place, whoever's file may lie in the old one. */
    followMove: (from: string, to: string): Promise<void> =>
      forEachCopy(async (wd) => {
        const baseline = await readBaseline(wd, files);
        if (!baseline || !isLexicallyUnder(baseline.pkgPath, from)) return;
        await writeBaseline(wd, { ...baseline, pkgPath: to + baseline.pkgPath.slice(from.length) }, around);
      }),
  };
}
