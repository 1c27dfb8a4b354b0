// Holds each rescued folder against the library: work that is there is dropped, work that was lost comes back
// as a kept copy, and whatever cannot be told now waits for the next run.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { mayForkVisible } from '../../gate/library-rights.ts';
import { createLocks } from '../../kit/locks.ts';
import { liesInReview, placeInReview } from '../in-review.ts';
import { type Fork, KEPT_DIVERGED_CHANGE, KEPT_UNSAVED_CHANGE } from '../saving/fork.ts';
import type { SopWriter } from '../saving/sop-writer.ts';
import { codeOf } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { type Baseline, readBaseline } from '../working/baseline.ts';
import { workingManifestIn } from '../working/working-manifest.ts';
import { returnBlurs, riskOf, tagOf, withOwnPaths } from './at-risk.ts';
import { createLossTest, type KeptWork } from './is-lost.ts';
import { isKeptFolder, listPending, savesToDiscard } from './kept-folders.ts';

/**
 * Decides what `rescuePending` does with the folder: `safe` and `returned` delete it, `waiting`
 * leaves it for a later run, and `broken` sends it to the Recycle Bin.
 */
type Outcome = 'safe' | 'returned' | 'waiting' | 'broken';

export function createEditReturner(around: DocumentsSurroundings, fork: Fork, writer: SopWriter) {
  const { library, review, workingDir, root, capabilities, trash, send, files } = around;
  const log = (line: string) => around.log(`[working-rescue] ${line}`);
  const runs = createLocks();
  const { isEditLost, isDraftLost } = createLossTest(around);

  /** Work on a draft comes back to Review, whatever the role. */
  async function returnDraft(wd: string, { working, baseline }: KeptWork): Promise<Outcome> {
    const seal = writer.sealerOf(wd, 'rescue');
    const beside = await review().returnBeside(baseline.pkgPath, withOwnPaths(working, wd), seal);
    if (beside === null) return 'waiting';
    // Has to be done before `returned` is answered, for that answer lets the caller delete the
    // folder.
    await returnBlurs(beside, wd, working, around);
    log(`returned edits of a draft ${tagOf(wd)} to Review`);
    return 'returned';
  }

  async function returnCopy(copy: Parameters<Fork>[0], baseline: Baseline, theirs: StoredManifest): Promise<Outcome> {
    // Without the right to fork nothing is tried and the folder stays, so a later run with other
    // capabilities can still bring the work back.
    if (!mayForkVisible(capabilities())) return 'waiting';
    const risk = riskOf(copy.doc, baseline);
    const change = risk === 'unsealed-edits' ? KEPT_UNSAVED_CHANGE : KEPT_DIVERGED_CHANGE;
    const doc = withOwnPaths(copy.doc, copy.wd);
    // An error in here, such as a full disk during the fork, becomes `waiting`, so the only copy
    // of the work is not deleted.
    try {
      const { id } = await fork({ ...copy, doc }, { baseline, theirs, change });
      await returnBlurs(id, copy.wd, copy.doc, around);
      log(`returned edits that were not saved before Ostrel closed ${tagOf(copy.wd)} as copy ${id} (${risk})`);
      return 'returned';
    } catch (error) {
      log(`could not return kept edits ${tagOf(copy.wd)} yet (${codeOf(error)}); kept for the next try`);
      return 'waiting';
    }
  }

  // Sorts one folder by reading its manifest and baseline and comparing them with Review or the
  // library. A folder that is not a kept one counts as `safe` and is therefore deleted; one that
  // lacks a readable manifest or baseline is `broken`. Errors are left to the caller, which keeps
  // the folder.
  async function check(wd: string): Promise<Outcome> {
    if (!isKeptFolder(wd)) return 'safe';
    const [kept, baseline] = await Promise.all([workingManifestIn(wd, files), readBaseline(wd, files)]);
    if (!kept || !baseline) return 'broken';
    const pkgPath = placeInReview(baseline.pkgPath, root());
    if (pkgPath !== null) {
      const work = { working: kept.doc, baseline: { ...baseline, pkgPath } };
      // The loss test works with the place in Review that was just found, but its second argument
      // is asked of the path as the baseline stored it.
      const verdict = await isDraftLost(work, !liesInReview(baseline.pkgPath, root()));
      return verdict === 'lost' ? returnDraft(wd, work) : verdict;
    }
    const verdict = await isEditLost({ working: kept.doc, baseline });
    // A string is already the outcome. Otherwise the work is lost, and the verdict brings the
    // package and the manifest on disk, which the fork gets as `theirs`.
    return typeof verdict === 'string'
      ? verdict
      : returnCopy({ wd, ...kept, pkg: verdict.pkg }, baseline, verdict.disk);
  }

  // Does not reject when the trash fails: the folder stays, the log says so, and the caller's loop
  // goes on.
  function discard(dir: string, why: string): Promise<void> {
    return trash(dir).then(
      () => log(`kept edits ${tagOf(dir)} moved to the Recycle Bin: ${why}`),
      (error: unknown) =>
        log(`kept edits ${tagOf(dir)} could not be moved to the Recycle Bin (${codeOf(error)}); kept`),
    );
  }

  /** Answers how many copies came back. */
  async function rescuePending(): Promise<number> {
    let returned = 0;
    for (const { dir } of await listPending(workingDir, files)) {
      // Each folder has its own try, so one that cannot be checked does not keep the others from
      // coming back.
      try {
        const outcome = await check(dir);
        // Counted before the folder is removed, so a failed removal still leads to the index
        // refresh and the message to the pages.
        if (outcome === 'returned') returned++;
        if (outcome === 'broken') await discard(dir, 'unreadable');
        else if (outcome !== 'waiting') await files.rm(dir, { recursive: true, force: true });
      } catch (error) {
        log(`a kept working copy ${tagOf(dir)} could not be checked (${codeOf(error)}); left for the next try`);
      }
    }
    return returned;
  }

  /** Never fails; runs never overlap. */
  return function rescueKeptEdits(why: 'startup' | 'root-change' | 'capabilities' | 'sweep'): Promise<void> {
    return runs.runAlone(async () => {
      try {
        const returned = await rescuePending();
        if (returned > 0) {
          log(`${why}: ${returned} kept ${returned === 1 ? 'copy' : 'copies'} returned to the library`);
          // The index comes first, so that whoever lists the library on `library-changed` finds
          // the new copies.
          await library.index.refresh();
          send('library-changed');
        }
        // Listed anew, because the run above has removed folders: only those still waiting count
        // towards the limit.
        for (const { dir } of savesToDiscard(await listPending(workingDir, files)))
          await discard(dir, 'more than the most kept at once');
      } catch (error) {
        log(`${why}: check failed (nothing changed) (${codeOf(error)})`);
      }
    });
  };
}
