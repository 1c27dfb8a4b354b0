// Holds each rescued folder against the library: work that is there is dropped, work that was lost comes back
// as a kept copy, and whatever cannot be told now waits for the next run.

import path from 'node:path';
import type { StoredManifest, VersionHistoryEntry } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOr, textOrNull, type Untested } from '../../../shared/plain.ts';
import { mayForkVisible } from '../../gate/library-rights.ts';
import { createLocks } from '../../kit/locks.ts';
import { confinedRealFile, isLexicallyUnder } from '../../kit/path-confine.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsLineageSourceDirs } from '../../storage/library-store.ts';
import { liesInReview } from '../in-review.ts';
import { type Fork, KEPT_DIVERGED_CHANGE, KEPT_UNSAVED_CHANGE } from '../saving/fork.ts';
import type { SopWriter } from '../saving/sop-writer.ts';
import { codeOf } from '../sentences.ts';
import type { Surroundings } from '../surroundings.ts';
import { isSameSave, overwrittenSave } from '../working/ancestry.ts';
import { type Baseline, readBaseline, textsOf } from '../working/baseline.ts';
import { workingManifestIn } from '../working/working-manifest.ts';
import { riskOf, tagOf, withOwnPaths } from './at-risk.ts';
import { isKeptElsewhere } from './kept-elsewhere.ts';
import { boundsToDiscard, isKeptFolder, listPending } from './kept-folders.ts';

type Outcome = 'cleaned' | 'returned' | 'waiting';

/** The package is this very state, or somebody has gone on from it. */
function reachedLibrary(working: StoredManifest, disk: StoredManifest): boolean {
  const builtOn = textsOf(disk.edit_sessions).includes(textOr(working.updated_at));
  return disk.id === working.id && (builtOn || isSameSave(working, disk));
}

/** The file, or a version in its history. */
const withHistory = (disk: StoredManifest): Untested<VersionHistoryEntry>[] => [
  { version_id: disk.id, parent_version_id: disk.parent_version_id },
  ...listOf(disk.version_history).map(fieldsOf<VersionHistoryEntry>),
];

/** Two computers made a new version of the same parent, and the other one's stayed. */
function tookItsPlace({ id, parent_version_id: parent }: StoredManifest, disk: StoredManifest): boolean {
  return (
    isValidDocId(parent) && withHistory(disk).some((one) => one.parent_version_id === parent && one.version_id !== id)
  );
}

export function createEditReturner(around: Surroundings, fork: Fork, writer: SopWriter) {
  const { library, packages, review, workingDir, root, capabilities, trash, send, files, clock } = around;
  const log = (line: string) => around.log(`[working-rescue] ${line}`);
  const runs = createLocks();

  /** Null while the package is away, still syncing or in another library. */
  async function readable(pkg: string) {
    if (pkg === '' || !isLexicallyUnder(pkg, root()) || !(await detectPackageState(pkg)).materialized) return null;
    const disk = await packages.readManifest(pkg).catch(() => null);
    return disk && { pkg, disk };
  }

  /** The file that was opened comes first: the index knows no SOP without an id, and one file of several with one. */
  async function packageOf(doc: StoredManifest, baseline: Baseline) {
    const opened = await readable(baseline.pkgPath);
    if (opened && textOrNull(opened.disk.id) === baseline.docId) return opened;
    // After a new version and a move, only the lineage still leads from the one to the other.
    const successor = opened ? undefined : library.index.currents().get(textOr(doc.lineage_id))?.path;
    const listed = library.index.pathOf(textOr(doc.id)) ?? successor ?? null;
    const found = listed === null ? opened : await readable(listed);
    return found && library.index.pathOf(textOr(found.disk.id)) === path.resolve(found.pkg) ? found : null;
  }

  /** What a colleague's new version made of this one. */
  async function archivedVersion({ id, lineage_id }: StoredManifest): Promise<StoredManifest | 'waiting' | null> {
    if (!isValidDocId(id) || !isValidDocId(lineage_id)) return null;
    for (const folder of versionsLineageSourceDirs(root(), lineage_id)) {
      const slot = confinedRealFile(path.join(folder, id + OSTREL_EXT), root());
      if (slot.ok) return (await readable(path.join(folder, id + OSTREL_EXT)))?.disk ?? 'waiting';
    }
    return null;
  }

  /** Work on a draft in Review comes back there, whatever the role and wherever the draft has gone since. */
  async function checkDraft(wd: string, working: StoredManifest, baseline: Baseline): Promise<Outcome> {
    const id = textOr(working.id);
    const draft = (await readable(baseline.pkgPath)) ?? (await readable((await review().find(id))?.file ?? ''));
    const disk = (draft ?? (await readable(library.index.pathOf(id) ?? '')))?.disk;
    if (disk && reachedLibrary(working, disk)) return 'cleaned';
    if (riskOf(working, baseline) !== 'unsealed-edits') {
      // Without a word from a reviewer, the file may only be away for a while.
      if (!disk) return (await review().whyGone(id, null)) === null ? 'waiting' : 'cleaned';
      if (!overwrittenSave({ baseline, working, disk }).lost) return 'cleaned';
      if (await isKeptElsewhere(around, working, baseline)) return 'cleaned';
    }
    const seal = writer.sealerOf(wd, 'rescue');
    if (!(await review().returnBeside(baseline.pkgPath, withOwnPaths(working, wd), seal))) return 'waiting';
    log(`returned edits of a draft ${tagOf(wd)} to Review`);
    return 'returned';
  }

  async function check(wd: string): Promise<Outcome> {
    if (!isKeptFolder(wd)) return 'cleaned';
    const [working, baseline] = await Promise.all([workingManifestIn(wd, files), readBaseline(wd, files)]);
    if (!working || !baseline) {
      log(`removed an unreadable kept working copy ${tagOf(wd)}`);
      return 'cleaned';
    }
    if (liesInReview(baseline.pkgPath, root())) return checkDraft(wd, working.doc, baseline);
    const found = await packageOf(working.doc, baseline);
    if (!found) return 'waiting';
    const { pkg, disk } = found;
    const risk = riskOf(working.doc, baseline);
    const ours = disk.id === working.doc.id ? disk : await archivedVersion(working.doc);
    const isOnItsWay =
      !ours && risk === 'own-save' && withHistory(disk).some((one) => one.version_id === working.doc.id);
    if (ours === 'waiting' || isOnItsWay) return 'waiting';
    const wasReplaced = ours
      ? overwrittenSave({ baseline, working: working.doc, disk: ours }).lost
      : risk === 'own-save' && tookItsPlace(working.doc, disk);
    const isLost = risk === 'unsealed-edits' || wasReplaced;
    if (!isLost || (ours && reachedLibrary(working.doc, ours))) return 'cleaned';
    if (risk !== 'unsealed-edits' && (await isKeptElsewhere(around, working.doc, baseline))) return 'cleaned';
    if (!mayForkVisible(capabilities())) return 'waiting';

    const change = risk === 'unsealed-edits' ? KEPT_UNSAVED_CHANGE : KEPT_DIVERGED_CHANGE;
    const copy = { wd, pkg, slug: working.slug, doc: withOwnPaths(working.doc, wd) };
    try {
      const { id } = await fork(copy, { baseline, theirs: disk, change });
      log(`returned edits that were not saved before Ostrel closed ${tagOf(wd)} as copy ${id} (${risk})`);
      return 'returned';
    } catch (error) {
      log(`could not return kept edits ${tagOf(wd)} yet (${codeOf(error)}); kept for the next try`);
      return 'waiting';
    }
  }

  /** Answers how many copies came back. */
  async function rescuePending(): Promise<number> {
    let returned = 0;
    for (const { dir } of await listPending(workingDir, files)) {
      try {
        const outcome = await check(dir);
        if (outcome === 'returned') returned++;
        if (outcome !== 'waiting') await files.rm(dir, { recursive: true, force: true });
      } catch (error) {
        log(`a kept working copy ${tagOf(dir)} could not be checked (${codeOf(error)}); left for the next try`);
      }
    }
    return returned;
  }

  async function discardBeyondBounds(): Promise<void> {
    for (const { dir, why, reason } of boundsToDiscard(await listPending(workingDir, files), clock.now())) {
      const because = why === 'age' ? 'not returned within 30 days' : 'more than the most kept at once';
      await trash(dir).then(
        () => log(`kept edits ${tagOf(dir)} (${reason}) moved to the Recycle Bin: ${because}`),
        (error: unknown) =>
          log(`kept edits ${tagOf(dir)} could not be moved to the Recycle Bin (${codeOf(error)}); kept`),
      );
    }
  }

  /** Never fails; runs never overlap. */
  return function rescueKeptEdits(why: 'startup' | 'root-change' | 'capabilities'): Promise<void> {
    return runs.runAlone(async () => {
      try {
        const returned = await rescuePending();
        if (returned > 0) {
          log(`${why}: ${returned} kept ${returned === 1 ? 'copy' : 'copies'} returned to the library`);
          await library.index.refresh();
          send('library-changed');
        }
        await discardBeyondBounds();
      } catch (error) {
        log(`${why}: check failed (nothing changed) (${codeOf(error)})`);
      }
    });
  };
}
