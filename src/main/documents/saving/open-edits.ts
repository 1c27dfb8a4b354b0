// The beginning and the end of an edit, and Cancel. Cancel undoes only what this program wrote itself.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { CancelRefusal, DocumentRequests, EditCancelReply } from '../../../shared/requests/documents.ts';
import { pathExists } from '../../kit/files.ts';
import { rewriteFramePaths } from '../../packages/frame-paths.ts';
import { FRAMES_DIR } from '../../packages/package-limits.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import type { Rescue } from '../rescue/rescue.ts';
import type { Resolution } from '../resolution.ts';
import { codeOf } from '../sentences.ts';
import type { SopLocks } from '../sop-locks.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { hasUnsealedEdits, readBaseline, signatureMatches } from '../working/baseline.ts';
import type { WorkingCopies } from '../working/working-copies.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import { namesIn, workingManifestIn } from '../working/working-manifest.ts';
import type { EditSnapshots, Snapshot } from './edit-snapshots.ts';

export type OpenEdits = ReturnType<typeof createOpenEdits>;

interface Deps {
  resolution: Resolution;
  folders: WorkingFolders;
  snapshots: EditSnapshots;
  sopLocks: SopLocks;
  rescue: Rescue;
  copies: WorkingCopies;
}

const UNCHANGED: EditCancelReply = Object.freeze({ ok: true, changed: false });
const refused = (reason: CancelRefusal): EditCancelReply => ({ ok: false, reason });

export function createOpenEdits(around: DocumentsSurroundings, deps: Deps) {
  const { resolution, folders, snapshots, sopLocks, rescue, copies } = deps;
  const { packages, decide, log, files } = around;
  const { forkedSessions, locks } = folders;
  const editing = new Set<string>();

  async function packageToSnapshot(token: string): Promise<string | null> {
    const wasForked = forkedSessions.has(token) || forkedSessions.values().some((id) => id === token);
    if (wasForked || resolution.isLooseOpen(token)) return null;
    return resolution.resolveEditable(token).catch(() => null);
  }

  function begin(token: string): Promise<DocumentRequests['document-edit-begin']['reply']> {
    editing.add(token);
    return locks.run(token, async () => {
      // Edits that were displaced before this edit began are not its to give up.
      rescue.takeDisplaced(folders.of(token));
      const pkg = await packageToSnapshot(token);
      if (pkg === null) return { ok: false, reason: 'no-file' } as const;
      await snapshots.arm(token, pkg);
      return { ok: true } as const;
    });
  }

  /** The user has given these edits up; left here, the next start would bring them back as a copy. */
  async function dropUnsealedEdits(token: string): Promise<void> {
    const wd = folders.of(token);
    const displaced = rescue.takeDisplaced(wd);
    if (displaced) await folders.remove(displaced);
    const [working, baseline] = await Promise.all([workingManifestIn(wd, files), readBaseline(wd, files)]);
    if (working && baseline && hasUnsealedEdits(working.doc, baseline)) await folders.remove(wd);
    else if (working) await dropUnusedPictures(wd, working.doc);
  }

  /** What the edit has hidden or replaced is in its SOP's file no more, and is not kept here either. */
  async function dropUnusedPictures(wd: string, doc: StoredManifest): Promise<void> {
    const used = new Set<string>();
    rewriteFramePaths(doc, (reference) => void used.add(path.resolve(wd, reference)));
    for (const name of await namesIn(path.join(wd, FRAMES_DIR), files)) {
      const file = path.join(wd, FRAMES_DIR, name);
      if (!used.has(file)) await files.rm(file, { recursive: true, force: true });
    }
  }

  /** The page ends an edit under the token it began with, also when the edit went on in a kept copy. */
  async function end(token: string): Promise<void> {
    editing.delete(token);
    const keptCopyId = await locks.run(token, async () => {
      const id = forkedSessions.get(token);
      forkedSessions.delete(token);
      await snapshots.drop(token);
      await dropUnsealedEdits(token).catch((error: unknown) => log(`[edit-end] not tidied (${codeOf(error)})`));
      return id;
    });
    if (keptCopyId !== undefined && !editing.has(keptCopyId)) await end(keptCopyId);
  }

  /** Whether all that happened to the package since the snapshot is this folder's own saves. */
  async function isOnlyOurs(token: string, pkg: string, signature: StatSignature, snapshot: Snapshot) {
    const baseline = await readBaseline(folders.of(token), files).catch(() => null);
    if (baseline?.origin !== 'save' || baseline.sessionOpened !== snapshot.sessionOpened) return false;
    if (path.resolve(baseline.pkgPath) !== path.resolve(pkg) || !signatureMatches(baseline, signature)) return false;
    const manifest = await packages.readManifest(pkg).catch(() => null);
    return snapshot.id !== null && manifest?.id === snapshot.id;
  }

  async function putBack(token: string, pkg: string, expect: StatSignature, { file }: Snapshot) {
    try {
      await packages.replacePackage(pkg, file, { expect });
    } catch (error) {
      log(`[edit-cancel] putting the SOP back failed (${codeOf(error)})`);
      return refused(codeOf(error) === 'EPKGCHANGED' ? 'changed-elsewhere' : 'write-failed');
    }
    await copies.giveUpWorkingCopy(token, pkg);
    await snapshots.drop(token);
    around.scheduleFingerprint?.(pkg);
    log('[edit-cancel] an edit was cancelled; the SOP is back as it was when Edit was pressed');
    return { ok: true, changed: true, restored: true } as const;
  }

  async function cancelLocked(token: string, check: boolean): Promise<EditCancelReply> {
    const entry = snapshots.get(token);
    if (!entry?.taken) return UNCHANGED;
    if (forkedSessions.has(token)) return refused('kept-copy');
    const { pkg, snapshot } = entry;
    if (!snapshot || !(await pathExists(snapshot.file, files))) return refused('no-snapshot');
    const signature = await statSignature(pkg);
    if (!signature) return refused('gone');
    if (!signatureChanged(snapshot.signature, signature)) {
      if (!check) await snapshots.drop(token);
      return UNCHANGED;
    }
    if (!(await isOnlyOurs(token, pkg, signature, snapshot))) return refused('changed-elsewhere');
    if (await decide('document-save', { slug: token })) return refused('refused');
    return check ? { ok: true, changed: true } : putBack(token, pkg, signature, snapshot);
  }

  return {
    begin,
    end,
    isAnyOpen: () => editing.size > 0,
    /** With `check`, only says what would happen. */
    cancel: (token: string, check: boolean) => sopLocks.run(token, () => cancelLocked(token, check)),
    async endAll(): Promise<void> {
      await Promise.all([...editing].map(end));
    },
    /** The page is gone, and nobody has given its edits up: they stay for the rescue. */
    forgetAll(): void {
      editing.clear();
      rescue.forgetDisplaced();
    },
  };
}
