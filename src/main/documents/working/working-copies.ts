// An SOP is never read or edited inside its package: it is unpacked into the working folder of its token.
// Everything here expects the caller to hold that folder's lock.

import path from 'node:path';
import { codedError, errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { stemOfPackage } from '../../packages/ids.ts';
import { damagedFile } from '../../packages/package-limits.ts';
import { classifyPackageFailure, type StatSignature, statSignature } from '../../storage/cloud/package-integrity.ts';
import { detectPackageState, isAtRest } from '../../storage/cloud/sync-state.ts';
import { liesInReview } from '../in-review.ts';
import type { Rescue } from '../rescue/rescue.ts';
import type { Resolution } from '../resolution.ts';
import { NOT_READABLE } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { sessionOnOpening } from './ancestry.ts';
import { baselineFor, baselinePath, baselineText, readBaseline } from './baseline.ts';
import type { WorkingFolders } from './working-folders.ts';
import { manifestNamesIn, type WorkingManifest, workingManifestIn } from './working-manifest.ts';

export type WorkingCopies = ReturnType<typeof createWorkingCopies>;

export interface WorkingCopy extends WorkingManifest {
  wd: string;
  /** The package that the copy belongs to. It may have been renamed since `slug` was taken from it. */
  pkg: string;
}

/** The code of a failed open whose package is still on its way; `syncReason` says how that showed. */
export const STILL_SYNCING = 'ESYNCING';

export function createWorkingCopies(
  around: DocumentsSurroundings,
  { resolution, folders, rescue }: { resolution: Resolution; folders: WorkingFolders; rescue: Rescue },
) {
  const { packages, root, log, files, clock } = around;

  async function removeManifests(folder: string, but?: string): Promise<void> {
    for (const name of await manifestNamesIn(folder, files)) {
      if (name !== but) await files.rm(path.join(folder, name), { recursive: true });
    }
  }

  async function whyNotOpened(pkg: string, before: StatSignature | null, err: unknown): Promise<unknown> {
    const [after, state] = await Promise.all([statSignature(pkg), detectPackageState(pkg)]);
    const atRest = after !== null && isAtRest(pkg, after.mtimeMs);
    const { syncing, reason, message, underlying } = classifyPackageFailure({ err, before, after, state, atRest });
    log(`[open] ${stemOfPackage(pkg)}: ${reason} — ${underlying}`);
    if (syncing) return Object.assign(codedError(STILL_SYNCING, message, err), { syncReason: reason });
    if (reason === 'forbidden') return codedError('EPKGFORBIDDEN', NOT_READABLE, err);
    return reason === 'damaged' && errorCode(err) !== 'EPKGDAMAGED' ? damagedFile('at-rest', underlying) : err;
  }

  async function unpack(wd: string, pkg: string): Promise<WorkingCopy> {
    // Judged by the very manifest that was unpacked, and the baseline arrives in the same rename as the rest.
    async function beforePromote(staging: string, opened: StoredManifest, signature: StatSignature) {
      const before = await readBaseline(wd, files);
      const baseline = { ...baselineFor(pkg, signature, opened), ...sessionOnOpening(opened, before) };
      await files.writeFile(baselinePath(staging), baselineText(baseline, clock.now()));
      // A package may carry any entry; a second one beside the manifest would hide it from saves and the rescue.
      await removeManifests(staging, `${stemOfPackage(pkg)}.json`);
      if (before) await rescue.beforeReplacing({ wd, pkg, baseline: before, disk: opened });
    }

    const before = await statSignature(pkg);
    try {
      const { slug, doc } = await packages.openPackage(pkg, wd, { beforePromote });
      return { wd, slug, doc, pkg };
    } catch (err) {
      throw await whyNotOpened(pkg, before, err);
    }
  }

  /** Unpacks afresh. A failed open leaves the folder as it was. */
  async function openWorkingCopy(token: string, pkg: string): Promise<WorkingCopy> {
    const wd = folders.of(token);
    await rescue.clearLeftover(wd);
    const copy = await unpack(wd, pkg);
    folders.forkedSessions.delete(token);
    return copy;
  }

  /** The user has cancelled what the folder holds. It is never gone: the reader's pictures lie there. */
  async function giveUpWorkingCopy(token: string, pkg: string): Promise<void> {
    const wd = folders.of(token);
    await removeManifests(wd)
      .then(() => unpack(wd, pkg))
      .catch(() => folders.remove(wd));
  }

  /** The package into which a save under this token goes now. */
  async function packageToSaveInto(token: string): Promise<string | null> {
    const keptCopyId = folders.forkedSessions.get(token);
    const keptCopy = keptCopyId === undefined ? null : await resolution.resolveForWriting(keptCopyId);
    return keptCopy ?? resolution.resolveForSaving(token);
  }

  /** The copy that is there, without a look at the package; unpacks only when there is none. */
  async function ensureWorkingCopy(token: string): Promise<WorkingCopy | null> {
    const wd = folders.of(token);
    await rescue.clearLeftover(wd);
    const [pkg, working] = await Promise.all([packageToSaveInto(token), workingManifestIn(wd, files)]);
    if (!working) return pkg === null ? null : unpack(wd, pkg);
    if (pkg !== null) return { wd, ...working, pkg };

    // A colleague deleted the SOP or gave its file a new version. The verdict will set the edit beside it.
    const lastPath = (await readBaseline(wd, files))?.pkgPath;
    const wasInLibrary = lastPath && isLexicallyUnder(lastPath, root()) && !liesInReview(lastPath, root());
    return wasInLibrary ? { wd, ...working, pkg: lastPath } : null;
  }

  return { openWorkingCopy, giveUpWorkingCopy, ensureWorkingCopy, packageToSaveInto };
}
