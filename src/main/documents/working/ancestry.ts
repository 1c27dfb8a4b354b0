// Each save carries the chain of the files on which its edit sessions began. By it a computer can tell
// whether the file that replaced its last save was built on that save or ignored it.

import { isDeepStrictEqual } from 'node:util';
import { type DeletedVersion, type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { fieldsOf, listOf, textOrNull } from '../../../shared/plain.ts';
import { STEP_TEXTS } from '../../../shared/step-texts.ts';
import { type Baseline, type Session, textsOfManifest } from './baseline.ts';

/** Stands for history that is missing. */
export const GAP = '?';
const EDIT_SESSIONS_MAX = 64;

export interface Overwritten {
  lost: boolean;
  reason: string;
}

/** False once a writer that knows nothing of the chain has changed the SOP. */
export function ancestryCurrent({ edit_sessions, edit_sessions_at, updated_at }: StoredManifest): boolean {
  return Array.isArray(edit_sessions) && typeof updated_at === 'string' && edit_sessions_at === updated_at;
}

export function chainFromOpened(manifest: StoredManifest): string[] {
  const chain = textsOfManifest(manifest.edit_sessions);
  return ancestryCurrent(manifest) || chain.at(-1) === GAP ? chain : [...chain, GAP];
}

export function nextEditSessions(openedChain: string[], sessionOpened: string | null): string[] {
  const chain = sessionOpened && sessionOpened !== openedChain.at(-1) ? [...openedChain, sessionOpened] : openedChain;
  const kept = chain.slice(-EDIT_SESSIONS_MAX);
  return chain.slice(0, -EDIT_SESSIONS_MAX).includes(GAP) ? kept.with(0, GAP) : kept;
}

export function withEditSessions(manifest: StoredManifest, { openedChain, sessionOpened }: Session): StoredManifest {
  const edit_sessions = nextEditSessions(openedChain, sessionOpened);
  return { ...manifest, edit_sessions, edit_sessions_at: textOrNull(manifest.updated_at) };
}

/** Unpacking this folder's own last save goes on with its session; any other file begins a new one. */
export function sessionOnOpening(opened: StoredManifest, before: Baseline | null): Session {
  if (before?.origin === 'save' && before.docId === opened.id && before.updatedAt === opened.updated_at) {
    return { origin: 'save', sessionOpened: before.sessionOpened, openedChain: before.openedChain };
  }
  return { origin: 'open', sessionOpened: textOrNull(opened.updated_at), openedChain: chainFromOpened(opened) };
}

/** What a person wrote. Picture paths are left out: a working folder and its package spell them differently. */
function wordingOf(manifest: StoredManifest) {
  const { title, overview, warnings, tags, author, department, category } = manifest;
  const steps = stepsOf(manifest).map((step) => [step.id, step.annotations, ...STEP_TEXTS.map((field) => step[field])]);
  return { title, overview, warnings, tags, author, department, category, steps };
}

/** Two computers can save in the same millisecond, so an equal time alone does not prove it. */
export function isSameSave(working: StoredManifest, disk: StoredManifest): boolean {
  if (textOrNull(working.updated_at) === null || disk.updated_at !== working.updated_at) return false;
  // A stamp may change the wording and leaves the time alone.
  return disk.manifest_rev !== working.manifest_rev || isDeepStrictEqual(wordingOf(working), wordingOf(disk));
}

/** Whether another file of the lineage, under whatever id, is this very save or has gone on from it. */
export function holdsSave(working: StoredManifest, other: StoredManifest): boolean {
  const savedAt = textOrNull(working.updated_at);
  if (savedAt === null || other.lineage_id !== working.lineage_id) return false;
  if (other.updated_at === savedAt) return isDeepStrictEqual(wordingOf(working), wordingOf(other));
  return textsOfManifest(other.edit_sessions).includes(savedAt);
}

/** Whether somebody has taken the version out of the SOP, in the state that it is in here or one written from that. */
export const wasDeleted = ({ id, updated_at }: StoredManifest, sop: StoredManifest): boolean =>
  listOf(sop.deleted_versions)
    .map(fieldsOf<DeletedVersion>)
    .filter(({ version_id }) => version_id === id)
    .some((deleted) =>
      [deleted.updated_at, ...textsOfManifest(deleted.edit_sessions)].some((state) => state === updated_at),
    );

/** Whether this computer's last save was replaced by a file that did not build on it. */
export function overwrittenSave(facts: { baseline: Baseline; working: StoredManifest; disk: StoredManifest }) {
  const { baseline, working, disk } = facts;
  const kept = (reason: string): Overwritten => ({ lost: false, reason });
  const lost = (reason: string): Overwritten => ({ lost: true, reason });
  const { origin, docId, updatedAt, sessionOpened, openedChain } = baseline;

  if (origin !== 'save' || updatedAt === null) return kept('not-our-save');
  if (working.id !== docId || working.updated_at !== updatedAt) return kept('working-copy-not-the-save');
  if (disk.id !== docId) return kept('different-document');
  if (disk.updated_at === updatedAt)
    return isSameSave(working, disk) ? kept('unchanged') : lost('replaced-in-the-same-instant');
  if (sessionOpened !== null && disk.updated_at === sessionOpened) return lost('replaced-by-the-file-we-started-from');
  if (!ancestryCurrent(disk)) return kept('no-ancestry');

  const chain = textsOfManifest(disk.edit_sessions);
  if (chain.includes(updatedAt)) return kept('built-on-our-save');
  // Our save cannot hide in a gap when the unbroken end of the chain reaches back to before it.
  const unbroken = chain.slice(chain.lastIndexOf(GAP) + 1);
  const reachesBack = unbroken.some((entry) => entry === sessionOpened || openedChain.includes(entry));
  return chain.includes(GAP) && !reachesBack ? kept('no-ancestry') : lost('replaced-without-building-on-it');
}
