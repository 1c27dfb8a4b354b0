// Work that must not go over its package is set beside it as a kept copy: a new version of the same lineage.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { localDay } from '../../../shared/local-day.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { bumpVersion } from '../../../shared/version-label.ts';
import { pathExists } from '../../kit/files.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { mintDocId } from '../../packages/ids.ts';
import { keptCopyMarker } from '../../packages/kept-copy.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { nextEditSessions } from '../working/ancestry.ts';
import {
  type Baseline,
  baselineFor,
  type PackageAsSeen,
  sessionOf,
  textsOfManifest,
  writeBaseline,
} from '../working/baseline.ts';
import { type WorkingManifest, writeWorkingManifest } from '../working/working-manifest.ts';
import type { SealedSop, SopWriter } from './sop-writer.ts';

export type Fork = ReturnType<typeof createFork>;

export const KEPT_DIVERGED_CHANGE = 'Saved as a copy: this SOP was changed on another computer while it was open here.';
export const KEPT_UNSAVED_CHANGE =
  'Saved as a copy: these edits had not reached the shared file when Ostrel last closed.';

/**
 * `updatedAt` is the same string that the copy's manifest carries as `updated_at`, so a page can
 * take it as the state its next save starts from.
 */
export interface KeptCopy extends SealedSop {
  id: string;
  updatedAt: string;
}

/**
 * `baseline` is null when the working folder has lost its record of the opened package, and
 * `keptOf` is null when the other side's manifest is not known.
 */
interface ForkFacts {
  forkId: string;
  baseline: PackageAsSeen | null;
  doc: StoredManifest;
  nowIso: string;
  keptOf: string | null;
  keptFrom: string | null;
  change: string;
}

/**
 * Returns just the fields in which the copy differs; the caller spreads them over the edited
 * manifest, so they win over what it held.
 */
export function buildForkFields({
  forkId,
  baseline,
  doc,
  nowIso,
  keptOf,
  keptFrom,
  change,
}: ForkFacts): StoredManifest {
  // The baseline says what was really opened, so it goes before the id in the edited manifest.
  const parentId = baseline?.docId ?? textOrNull(doc.id);
  const entry = { version: textOr(doc.version), date: localDay(nowIso), change, version_id: forkId };
  return {
    id: forkId,
    lineage_id: baseline?.lineageId ?? textOrNull(doc.lineage_id) ?? forkId,
    parent_version_id: parentId,
    parent_manifest_rev: baseline?.manifestRev ?? null,
    parent_opened_updated_at: baseline?.updatedAt ?? null,
    kept_copy: keptCopyMarker({ of: keptOf ?? parentId, from: keptFrom, nowIso }),
    version_seq: (baseline?.versionSeq ?? 1) + 1,
    version_kind: 'incremental',
    updated_at: nowIso,
    changelog: [...listOf(doc.changelog), entry],
  };
}

export function createFork(around: DocumentsSurroundings, writer: SopWriter) {
  const { library, root, accountName, log, files, clock } = around;

  /** A folder that was deleted must not come back, so the copy goes to the nearest one above it. */
  async function nearestFolder(file: string): Promise<string> {
    const folder = path.dirname(file);
    // With Team/Old deleted, Old's parent Team lies under the root, so the search goes on from Old
    // and ends at Team. The second condition stops it where `dirname` returns its own argument.
    const mayClimb = isLexicallyUnder(path.dirname(folder), root()) && folder !== file;
    return mayClimb && !(await pathExists(folder, files)) ? nearestFolder(folder) : folder;
  }

  /** Only once the copy is in the library does the working folder take on its identity. */
  return async function forkDivergedSave(
    { wd, slug, doc: edited, pkg }: WorkingManifest & { wd: string; pkg: string },
    facts: { baseline: Baseline | null; theirs?: StoredManifest; change?: string },
  ): Promise<KeptCopy> {
    const { baseline, theirs, change = KEPT_DIVERGED_CHANGE } = facts;
    // A new object: if sealing fails, the caller's manifest has neither the new version nor the
    // new id.
    const doc = { ...edited, version: bumpVersion(edited.version, 'incremental') };
    const [id, nowIso, keptOf] = [mintDocId(), new Date(clock.now()).toISOString(), textOrNull(theirs?.id)];
    const fields = buildForkFields({ forkId: id, baseline, doc, nowIso, keptOf, keptFrom: accountName(), change });
    // By this the rescue knows the edit again, should the working folder not hear of its copy.
    const edit_sessions = nextEditSessions(textsOfManifest(doc.edit_sessions), textOrNull(doc.updated_at));
    const copy = { wd, slug, doc: { ...doc, ...fields, edit_sessions } };
    // This may throw. The working manifest and the baseline are written after it, so a failed copy
    // leaves the folder under its old identity and the save can be tried again.
    const sealed = await writer.sealUnderFreeName(copy, await nearestFolder(pkg), { context: 'fork' });
    library.index.record(id, sealed.pkg);
    log(
      `[fork] ${fields.lineage_id}: diverged (theirs=${keptOf ? 'present' : 'unknown'}) - kept this edit as copy ${id}`,
    );

    // The copy is in the library by now, so a failure here is logged and not thrown: the caller
    // would otherwise report a lost save and make a second copy.
    try {
      await writeWorkingManifest(wd, copy, around);
      const written = baselineFor(sealed.pkg, sealed.signature, copy.doc);
      // The session fields come from the old baseline, because the same edit goes on in the copy.
      await writeBaseline(wd, { ...written, ...sessionOf(baseline), origin: 'save' }, around);
    } catch (error) {
      log(`[fork] the working copy could not follow copy ${id}: ${errorMessage(error)}`);
    }
    return { ...sealed, id, updatedAt: nowIso };
  };
}
