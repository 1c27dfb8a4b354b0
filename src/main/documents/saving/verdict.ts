// Before anything is written over a package, it is compared with the baseline of the working copy.
// The verdict says what happened to it meanwhile; the decision says what to do about that.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { integerOrNull, textOrNull } from '../../../shared/plain.ts';
import type { SaveFailure } from '../../../shared/save.ts';
import { note } from '../../kit/plan-trace.ts';
import { type StatSignature, statSignature } from '../../storage/cloud/package-integrity.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';
import { type PackageAsSeen, signatureMatches } from '../working/baseline.ts';

export interface SaveVerdict {
  verdict: 'unchanged' | 'benign' | 'diverged' | 'unknown';
  reason: string;
  /** The package's manifest, when it had to be read. */
  manifest?: StoredManifest;
}

export interface RefusedSave {
  action: 'refuse';
  reason: string;
  retryable: boolean;
}

export type SealDecision = { action: 'seal'; reason: string } | { action: 'fork'; reason: string } | RefusedSave;

interface SaveFacts {
  baseline: PackageAsSeen | null;
  pkgPath: string;
  /** `updated_at` of the file on which the editor's text stands, when it is known. */
  basedOn?: string | null;
  readManifest(pkg: string): Promise<StoredManifest | null>;
}

/** May only turn the verdict into "unknown". */
export type SaveOpinion = (
  judged: Pick<SaveFacts, 'baseline' | 'pkgPath'> & { signature: StatSignature | null },
  verdict: SaveVerdict,
) => SaveVerdict;

export const SEAL_REFUSED_COPY = Object.freeze({
  syncing:
    'This SOP is still syncing from your cloud storage, so it wasn’t saved over. Your edits are still on screen — Ostrel will try again.',
  changed:
    'This SOP changed somewhere else while it was open, so it wasn’t saved over. Your edits are still on screen — close it and open it again to keep working.',
});

export const maySealOver = ({ verdict }: SaveVerdict): boolean => verdict === 'unchanged' || verdict === 'benign';

/** The folder has unpacked a newer file than the one that the editor shows. */
export function editorIsBehind(baseline: PackageAsSeen | null, basedOn: string | null | undefined): basedOn is string {
  return Boolean(basedOn && baseline?.updatedAt && basedOn !== baseline.updatedAt);
}

export async function classifySave(facts: SaveFacts & { signature: StatSignature | null }): Promise<SaveVerdict> {
  const { baseline, signature, pkgPath, basedOn, readManifest } = facts;
  if (!baseline) return { verdict: 'unknown', reason: 'no-baseline' };
  if (editorIsBehind(baseline, basedOn)) return { verdict: 'diverged', reason: 'editor-behind' };
  if (signatureMatches(baseline, signature)) {
    const moved = baseline.pkgPath !== '' && baseline.pkgPath !== pkgPath;
    return { verdict: 'unchanged', reason: moved ? 'moved-unchanged' : 'signature-match' };
  }
  if (!signature) return { verdict: 'unknown', reason: 'source-missing' };
  const manifest = await readManifest(pkgPath).catch(() => null);
  if (!manifest) return { verdict: 'unknown', reason: 'manifest-unreadable' };
  const reason = differenceOf(baseline, manifest);
  return reason
    ? { verdict: 'diverged', reason, manifest }
    : { verdict: 'benign', reason: 'same-updated-at', manifest };
}

function differenceOf(baseline: PackageAsSeen, manifest: StoredManifest): string | null {
  const id = textOrNull(manifest.id);
  if (baseline.docId !== null && id !== null && id !== baseline.docId) return 'different-document';
  if (baseline.updatedAt === null || baseline.updatedAt !== manifest.updated_at) return 'updated-at-moved';
  return baseline.manifestRev === integerOrNull(manifest.manifest_rev) ? null : 'stamped';
}

/** `materialized` is whether the package's bytes are on this disk; null when nobody asked. */
export function sealDecision(
  found: SaveVerdict,
  { materialized, canFork }: { materialized: boolean | null; canFork: boolean },
): SealDecision {
  const { verdict, reason } = found;
  if (maySealOver(found)) return { action: 'seal', reason };
  if (verdict === 'unknown' && materialized === false) return { action: 'refuse', reason: 'syncing', retryable: true };
  return canFork ? { action: 'fork', reason } : { action: 'refuse', reason, retryable: verdict === 'unknown' };
}

/** The signature is that of the file that was judged: a seal must find the same one before its rename. */
export async function precheckSeal({
  canFork,
  opinion,
  ...facts
}: SaveFacts & { canFork: boolean; opinion?: SaveOpinion }) {
  const signature = await statSignature(facts.pkgPath);
  const own = await classifySave({ ...facts, signature });
  const verdict = opinion?.({ ...facts, signature }, own) ?? own;
  const state = verdict.verdict === 'unknown' && signature ? await detectPackageState(facts.pkgPath) : null;
  // A file that will never be whole is not waited for: the work goes into a copy.
  const materialized = state && (state.materialized || state.reason === 'cut-off' || state.reason === 'forbidden');
  note('precheck', { verdict: verdict.verdict, reason: verdict.reason, materialized });
  return { signature, verdict, decision: sealDecision(verdict, { materialized, canFork }) };
}

export function sealRefusal({ reason, retryable }: RefusedSave): SaveFailure {
  const error = reason === 'syncing' ? SEAL_REFUSED_COPY.syncing : SEAL_REFUSED_COPY.changed;
  return { ok: false, retryable, notSealed: reason, error };
}
