// What kind of document a token stands for: which file is its lineage's current version, and whether it is a draft.

import type { StoredManifest } from '../../shared/manifest.ts';
import { textOr } from '../../shared/plain.ts';
import { failure, type Reply } from '../../shared/reply.ts';
import { draftStateFrom } from '../gate/draft-state.ts';
import type { DraftBinding } from '../gate/write-marks.ts';
import { isValidSlug } from '../kit/safe-names.ts';
import { docIdOrNull, isValidDocId } from '../packages/ids.ts';
import { liesInReview, type WaitingDraft } from './in-review.ts';
import type { Resolution } from './resolution.ts';
import type { DocumentsSurroundings } from './surroundings.ts';
import { readBaseline } from './working/baseline.ts';
import type { WorkingFolders } from './working/working-folders.ts';
import { workingManifestIn } from './working/working-manifest.ts';

export type DraftStates = ReturnType<typeof createDraftStates>;

export interface ActionTarget {
  tipManifest: StoredManifest;
  tipPath: string;
  /** The current version is another file than the one that was named. */
  redirected: boolean;
}

type ActionTargetReply = Reply<{ openedPath: string; openedManifest: StoredManifest; target: ActionTarget }>;

const DIVERGED =
  "the lineage's newest node is an archived version — the lineage has diverged; refusing rather than writing into the archive";

const UNKNOWN: DraftBinding = Object.freeze({ state: 'unknown', path: null });
/** Bound to no file: its maker is let through to hear what became of it, and can write only beside it, in Review. */
const LEFT_REVIEW: DraftBinding = Object.freeze({ state: 'draft', path: null, held: true });

export const hasLeftReview = ({ path, held }: DraftBinding): boolean => path === null && held === true;

/** Only a first version: a later one needs its change text as well. */
export const canFoldFinalizeIntoSave = (doc: StoredManifest): boolean =>
  Boolean(doc.version_pending) && !isValidDocId(doc.parent_version_id);

export function createDraftStates(around: DocumentsSurroundings, resolution: Resolution, folders: WorkingFolders) {
  const { library, packages, review, capabilities, root, log, files } = around;
  const manifestOf = (file: string) => packages.readManifest(file).catch(() => null);

  /** Never a file of the archive. A lineage with one visible file needs no look into it. */
  async function targetOf(opened: ActionTarget, named: string): Promise<ActionTarget> {
    const { id, lineage_id } = opened.tipManifest;
    const siblings = library.index.siblingsOf(docIdOrNull(lineage_id) ?? '').filter((sibling) => sibling.id !== id);
    const current = siblings.length > 0 ? await around.currentVersion(opened, siblings) : null;
    if (!current || current.id === id) return opened;
    if (current.archived) {
      log(`${named}: ${DIVERGED}`);
      return opened;
    }
    const tipPath = siblings.find((sibling) => sibling.id === current.id)?.path;
    const tipManifest = tipPath === undefined ? null : await manifestOf(tipPath);
    if (tipPath === undefined || tipManifest?.id !== current.id) return opened;
    log(`${named} named ${id} but the lineage's current version is ${current.id}; acting on that`);
    return { tipManifest, tipPath, redirected: true };
  }

  /** The package to which an action on the SOP's versions really applies. */
  async function resolveActionTargetFor(
    token: string,
    { hydrate = false, tag = 'action' } = {},
  ): Promise<ActionTargetReply> {
    const openedPath = await resolution.resolveExistingPackage(token, { hydrate });
    if (openedPath === null) return resolution.missingDocumentReply(token);
    const openedManifest = await manifestOf(openedPath);
    if (!openedManifest) return failure('Document has no manifest.');
    const opened = { tipManifest: openedManifest, tipPath: openedPath, redirected: false };
    const target = await targetOf(opened, `[${tag}] ${token}`);
    return { ok: true, openedPath, openedManifest, target };
  }

  const lastPathOf = async (token: string) => (await readBaseline(folders.of(token), files))?.pkgPath;

  /** For a token that leads to no package: the sentence when it was a draft in Review, else null. */
  async function whyLeftReview(token: string): Promise<string | null> {
    const lastPath = await lastPathOf(token);
    // The note of an approval outlives it by days; what was opened in the library is no draft for that.
    if (lastPath && !liesInReview(lastPath, root())) return null;
    return review().whyGone(token, lastPath || null);
  }

  /** Its maker has it open since before its approval, and may not change what it has become. */
  async function wasApprovedMeanwhile(token: string): Promise<boolean> {
    return !capabilities().can.replaceTip && liesInReview((await lastPathOf(token)) ?? '', root());
  }

  async function waitingState(token: string, { kind, file }: WaitingDraft): Promise<DraftBinding> {
    const opened = await manifestOf(file);
    const staged = (await workingManifestIn(folders.of(token), files))?.doc;
    const held = kind === 'held';
    const state = draftStateFrom({ opened, tip: opened, staged, held, proposal: !held });
    return { state, path: file, ...(held && { held }) };
  }

  /** Takes no lock, for it is also asked from inside a save or a cancel. */
  async function draftState(token: unknown): Promise<DraftBinding> {
    if (!isValidSlug(token)) return UNKNOWN;
    try {
      const waiting = await review().find(token);
      if (waiting) return await waitingState(token, waiting);
      const found = await resolveActionTargetFor(token, { tag: 'write-guard' });
      if (!found.ok) return (await whyLeftReview(token)) === null ? UNKNOWN : LEFT_REVIEW;
      if (await wasApprovedMeanwhile(token)) return LEFT_REVIEW;
      const { openedPath, openedManifest: opened, target } = found;
      const working = opened.version_pending === true ? await workingManifestIn(folders.of(token), files) : null;
      const forked = folders.forkedSessions.has(token);
      const state = draftStateFrom({ opened, tip: target.tipManifest, staged: working?.doc, forked });
      return { state, path: target.redirected ? null : openedPath };
    } catch {
      return UNKNOWN;
    }
  }

  /** Whether the listing shows this package as a copy of another; false when it cannot be told. */
  async function isListedCopy(pkg: string, manifest: StoredManifest): Promise<boolean> {
    if (!library.index.mayIndexAt(textOr(manifest.id), pkg)) return true;
    const siblings = library.index.siblingsOf(textOr(manifest.lineage_id)).map((sibling) => sibling.path);
    return (await library.listedRoleOf(pkg, siblings).catch(() => null)) === 'copy';
  }

  return { resolveActionTargetFor, draftState, isListedCopy, whyLeftReview };
}
