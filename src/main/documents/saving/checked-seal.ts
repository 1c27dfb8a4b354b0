// The one road from a working copy into the library: over its package while that is still the file the copy
// stands on, else beside it as a kept copy, else not at all. The caller holds the lineage's and the folder's lock.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { isOneOf } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { SaveFailure } from '../../../shared/save.ts';
import { mayForkVisible } from '../../gate/library-rights.ts';
import type { DraftBinding } from '../../gate/write-marks.ts';
import { pathExists } from '../../kit/files.ts';
import { note, noted } from '../../kit/plan-trace.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { StatSignature } from '../../storage/cloud/package-integrity.ts';
import { FOLDER_GONE } from '../../storage/storage-root.ts';
import type { DraftStates } from '../draft-state.ts';
import { liesInReview } from '../in-review.ts';
import { sentenceFor } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { withEditSessions } from '../working/ancestry.ts';
import { type Baseline, baselineFor, readBaseline, sessionOf, writeBaseline } from '../working/baseline.ts';
import type { WorkingCopies, WorkingCopy } from '../working/working-copies.ts';
import type { WorkingFolders } from '../working/working-folders.ts';
import { writeWorkingManifest } from '../working/working-manifest.ts';
import type { EditSnapshots } from './edit-snapshots.ts';
import type { Fork, KeptCopy } from './fork.ts';
import type { SealedSop, SopWriter } from './sop-writer.ts';
import { editorIsBehind, precheckSeal, type RefusedSave, type SaveVerdict, sealRefusal } from './verdict.ts';

export type CheckedSeal = ReturnType<typeof createCheckedSeal>;

export interface SealJob {
  token: string;
  copy: WorkingCopy;
  binding: DraftBinding | null;
  basedOn?: string | null;
  /** Fields that become true only by going over the package. A kept copy and a failed seal never see them. */
  onSeal?: StoredManifest;
  /** Names the caller in the log. */
  context: string;
}

export type SealOutcome =
  ({ ok: true; forked: false } & SealedSop) | ({ ok: true; forked: true } & KeptCopy) | SaveFailure;

interface Deps {
  folders: WorkingFolders;
  copies: WorkingCopies;
  drafts: DraftStates;
  snapshots: EditSnapshots;
  writer: SopWriter;
  fork: Fork;
}

/** A package that changes under this many seals in a row is still being written by a sync client. */
const MAX_ROUNDS = 5;
const EDIT_NOT_FORKED =
  'This SOP was changed by someone else and your copy could not be saved separately. Your work is still open — copy it somewhere safe.';
const RESULT_NOT_FORKED =
  'This SOP changed while Ostrel was working on it, and the result could not be kept separately. Nothing was overwritten — try again.';

export function createCheckedSeal(
  around: DocumentsSurroundings,
  { folders, copies, drafts, snapshots, writer, fork }: Deps,
) {
  const { library, packages, capabilities, root, log, files } = around;

  function refuse({ context, token }: SealJob, decision: Omit<RefusedSave, 'action'>): SaveFailure {
    log(`[${context}] ${token}: not written (${decision.reason})`);
    return sealRefusal({ action: 'refuse', ...decision });
  }

  /** The right to write a draft was granted before the locks were taken. One in Review cannot be published in place. */
  async function rightStillHolds({ binding, token, copy }: SealJob): Promise<boolean> {
    if (binding?.state !== 'draft') return true;
    if (liesInReview(copy.pkg, root())) return binding.path === copy.pkg;
    const now = await drafts.draftState(token);
    const holds = now.state === 'draft' && now.path === copy.pkg;
    note('still-draft', holds);
    return holds;
  }

  async function sealOver(job: SealJob, baseline: Baseline | null, expect: StatSignature): Promise<SealOutcome> {
    const { copy, onSeal = {}, context } = job;
    const session = sessionOf(baseline);
    const final = { ...copy, doc: withEditSessions({ ...copy.doc, ...onSeal }, session) };
    await snapshots.beforeWrite(job.token, copy.pkg, session);
    const sealed = await noted('seal', () => writer.sealDocumentPackage(final, copy.pkg, { context, expect }));

    // The edit is in the library. Nothing below may turn that into a failure.
    if (Object.keys(onSeal).length > 0) {
      await writeWorkingManifest(copy.wd, final, around).catch((error: unknown) =>
        log(`[${context}] the working copy could not follow its package: ${errorMessage(error)}`),
      );
    }
    const written = baselineFor(copy.pkg, sealed.signature, final.doc);
    await noted('baseline', () => writeBaseline(copy.wd, { ...written, ...session, origin: 'save' }, around));
    const { id } = final.doc;
    const isListed = isValidDocId(id) && !liesInReview(copy.pkg, root());
    if (isListed && library.index.mayIndexAt(id, copy.pkg)) library.index.record(id, copy.pkg);
    return { ok: true, forked: false, ...sealed };
  }

  async function setBeside(job: SealJob, found: Baseline | null, verdict: SaveVerdict): Promise<SealOutcome> {
    const { token, copy, basedOn, context } = job;
    // The copy must name the state it was really made from, or the listing would hide that file as outdated.
    const baseline = found && editorIsBehind(found, basedOn) ? { ...found, updatedAt: basedOn } : found;
    try {
      const kept = await noted('fork', () => fork(copy, { baseline, theirs: verdict.manifest }));
      folders.forkedSessions.set(token, kept.id);
      await library.index.refresh();
      return { ok: true, forked: true, ...kept };
    } catch (error) {
      log(`[${context}] fork failed, refusing to overwrite: ${errorMessage(error)}`);
      const notForked = context === 'save' ? EDIT_NOT_FORKED : RESULT_NOT_FORKED;
      return { ok: false, error: verdict.verdict === 'diverged' ? notForked : sentenceFor(error, 'save') };
    }
  }

  /** Null when the package changed between the verdict and the rename. */
  async function tryOnce(job: SealJob, baseline: Baseline | null): Promise<SealOutcome | null> {
    const hasLeftReview = liesInReview(job.copy.pkg, root()) && !(await pathExists(job.copy.pkg, files));
    const why = hasLeftReview && (await pathExists(root(), files)) ? await drafts.whyLeftReview(job.token) : null;
    if (why !== null) return failure(why);
    if (!(await rightStillHolds(job))) return refuse(job, { reason: 'changed', retryable: false });
    const { signature, verdict, decision } = await precheckSeal({
      baseline,
      pkgPath: job.copy.pkg,
      basedOn: job.basedOn,
      readManifest: packages.readManifest,
      opinion: around.saveOpinion,
      canFork: mayForkVisible(capabilities()) && !liesInReview(job.copy.pkg, root()),
    });
    if (!signature && !(await pathExists(root(), files))) return { ok: false, retryable: true, error: FOLDER_GONE };
    if (decision.action === 'refuse') return refuse(job, decision);
    if (decision.action === 'fork' || !signature) return setBeside(job, baseline, verdict);
    return sealOver(job, baseline, signature).catch((error: unknown) => {
      if (isOneOf(['EPKGCHANGED', 'ENOENT'], errorCode(error))) return null;
      throw error;
    });
  }

  return async function checkedSeal(job: SealJob): Promise<SealOutcome> {
    const baseline = await readBaseline(job.copy.wd, files);
    let { pkg } = job.copy;
    for (let round = 0; round < MAX_ROUNDS; round++) {
      const outcome = await tryOnce({ ...job, copy: { ...job.copy, pkg } }, baseline);
      if (outcome) return outcome;
      // It may only have moved.
      pkg = (await copies.packageToSaveInto(job.token)) ?? pkg;
    }
    return refuse(job, { reason: 'syncing', retryable: true });
  };
}
