// Puts a version into its lineage's archive, byte for byte. A slot is never given other bytes
// unless those that it held are first kept under a new id.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { confinedRealDirAsync, lstatOrNull, realPathOrNull, safeMkdirpUnderAsync } from '../../kit/path-confine.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { asUuid, docIdOrNull, isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { type StatSignature, signatureChanged } from '../../storage/cloud/package-integrity.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { versionsSegments } from '../../storage/library-store.ts';
import { hasSameContent, isSameState } from '../commit/version-fields.ts';
import {
  changedElsewhere,
  isUnchanged,
  manifestOrNull,
  type Outcome,
  refuse,
  removeSeen,
  type Store,
  startRun,
} from '../store.ts';

export interface Archived {
  archivePath: string;
  archivedId: string;
  lineageId: string;
  /** The id under which the slot's earlier bytes now live. */
  keptEarlierCopy?: string;
  /** The tip as it is now: it names a kept earlier copy as its parent. */
  tip: SeenPackage;
}

/** The tip was given another parent before the failure, so its working copy must follow. */
export type Restamped = { tipRestamped?: true };

export const NO_ROOT = refuse('root', 'Library root could not be resolved.');

const KEPT_NOTE = 'An earlier copy of this version, kept when the next version was made.';
const CROSSED_NOTE = 'This version as another computer had it. Both had changed it before they heard of each other.';
const NOT_KEPT = refuse(
  'stale-prearchive',
  'This SOP’s history holds an earlier copy of this version that couldn’t be set aside just now, so no new version was made. Your edits are safe. Try again in a moment.',
);
const UNVERIFIED = refuse('unverified', 'Version archive copy could not be verified.');

/** Makes the archive folder. `held` is what lies in the slot, which can only be a copy of the same version. */
async function openSlot(
  store: Store,
  lineageId: string,
  versionId: string,
): Promise<Outcome<{ slot: string; held: SeenPackage | null }>> {
  const realRoot = realPathOrNull(path.resolve(store.root));
  if (realRoot === null) return NO_ROOT;
  const made = await safeMkdirpUnderAsync(realRoot, versionsSegments(lineageId));
  if (made === null) return refuse('mkdir', 'Version archive directory failed confinement.');
  const folder = await confinedRealDirAsync(realRoot, made);
  if (folder === null) return refuse('reconfine', 'Version archive directory failed re-confinement.');

  const slot = path.join(folder, versionId + OSTREL_EXT);
  const found = lstatOrNull(slot);
  if (found === null) return { ok: true, slot, held: null };
  if (found.isSymbolicLink()) return refuse('slot-link', 'Version archive name is a symlink.');
  const held = await store.packages.seePackage(slot).catch(() => null);
  if (held?.manifest.id === versionId) return { ok: true, slot, held };
  return refuse('slot-taken', 'Version archive name already taken by a different version.');
}

/** Two files that cannot both be read are neither. */
export async function compareFiles(a: string, b: string): Promise<'same' | 'differ' | 'unknown'> {
  const digests = await Promise.all([digestOf(a), digestOf(b)]).catch(() => null);
  if (!digests) return 'unknown';
  return digests[0] === digests[1] ? 'same' : 'differ';
}

/** The new id comes from the bytes, so that a second try, or a second computer, keeps them only once. */
async function keepUnderFreshId(store: Store, held: SeenPackage, fields: StoredManifest): Promise<string> {
  const id = asUuid(await digestOf(held.file));
  const kept = path.join(path.dirname(held.file), id + OSTREL_EXT);
  if ((await manifestOrNull(store, kept))?.id === id) return id;
  const parent_version_id = docIdOrNull(held.manifest.parent_version_id);
  await store.packages.stampInto(kept, held, { id, parent_version_id, ...fields }, 'absent');
  return id;
}

/** Also for an unmerge, which gives a version the parent that it had before the merge. */
const followsKept = ({ manifest }: SeenPackage, parent_version_id: string): StoredManifest => ({
  parent_version_id,
  ...(manifest.pre_merge_parent_version_id !== undefined && { pre_merge_parent_version_id: parent_version_id }),
});

const keepEarlierCopy = (store: Store, held: SeenPackage) => keepUnderFreshId(store, held, { version_note: KEPT_NOTE });

/** A commit that stopped half-way left the slot behind, and the tip was edited since: both states stay. */
async function archiveOverEarlierCopy(
  store: Store,
  tip: SeenPackage,
  held: SeenPackage,
): Promise<Outcome<Pick<Archived, 'tip' | 'keptEarlierCopy'>, Restamped>> {
  const { packages } = store;
  let keptId: string;
  let signature: StatSignature;
  try {
    keptId = await noted('keep-earlier', () => keepEarlierCopy(store, held));
    const fields = followsKept(tip, keptId);
    signature = await noted('relink', () => packages.stampInto(tip.file, tip, fields, tip.signature), keptId);
  } catch {
    return NOT_KEPT;
  }
  try {
    await noted('replace', () =>
      packages.replacePackage(held.file, { file: tip.file, signature }, { expect: held.signature }),
    );
    const repointed = await packages.seePackage(tip.file);
    if (signatureChanged(signature, repointed.signature)) throw changedElsewhere();
    return { ok: true, tip: repointed, keptEarlierCopy: keptId };
  } catch {
    return { ...UNVERIFIED, tipRestamped: true };
  }
}

async function archiveTip(store: Store, tip: SeenPackage): Promise<Outcome<Archived, Restamped>> {
  const { id: archivedId, lineage_id: lineageId } = tip.manifest;
  if (!isValidDocId(archivedId)) return refuse('no-id', 'Tip has no valid id.');
  if (!isValidDocId(lineageId)) return refuse('no-lineage', 'Tip has no valid lineage_id.');
  const opened = await openSlot(store, lineageId, archivedId);
  if (!opened.ok) return opened;

  const { slot, held } = opened;
  const archived = { ok: true, archivePath: slot, archivedId, lineageId, tip } as const;
  note('slot', held ? 'held' : 'free');
  if (!held) await noted('copy', () => store.packages.replacePackage(slot, tip, { expect: 'absent' }), archivedId);
  if (!held || (await compareFiles(tip.file, slot)) === 'same') return archived;
  if (isSameState(held, tip)) {
    await noted('replace', () => store.packages.replacePackage(slot, tip, { expect: held.signature }));
    return archived;
  }
  const kept = await archiveOverEarlierCopy(store, tip, held);
  return kept.ok ? { ...archived, ...kept } : kept;
}

/** What a trace is told of the version that an operation begins with. */
export const tipFacts = ({ manifest }: Pick<SeenPackage, 'manifest'>) => {
  const { id, lineage_id, parent_version_id, version_seq, version } = manifest;
  return { tip: { id, lineage_id, parent_version_id, version_seq, version } };
};

export const archiveTipVerbatim: typeof archiveTip = (store, tip) =>
  traced(
    'archiveReplay',
    () => tipFacts(tip),
    () => archiveTip(store, tip),
    endedAs('archived', ({ keptEarlierCopy: kept }) => (kept ? { end: 'archived-kept', kept } : {})),
    ['advanceReplay', 'commitReplay', 'restoreReplay'],
  );

/**
 * The place in a lineage's archive of a version that is about to join it. The same state of it may lie there already, and
 * be replaced; another one is first kept under an id of its own.
 */
export async function slotFor(
  store: Store,
  { lineageId, versionId, source }: { lineageId: string; versionId: string; source: Source },
): Promise<Outcome<{ slot: string; held: SeenPackage | null }>> {
  if (!isValidDocId(lineageId)) return refuse('archive', 'Invalid lineage id.');
  if (!isValidDocId(versionId)) return refuse('archive', 'Invalid version id.');
  const opened = await openSlot(store, lineageId, versionId);
  if (!opened.ok) return { ...opened, why: 'archive' };
  // The slot may hold this very version because a colleague has just made the next one.
  if (!(await isUnchanged(source))) throw changedElsewhere();
  const { held } = opened;
  if (held && !isSameState(held, await store.packages.seePackage(source.file))) await keepEarlierCopy(store, held);
  return opened;
}

/**
 * An archived state of a version that is visible, and has been changed since, becomes the version before it. Answers the
 * visible one as it is afterwards.
 */
export async function giveWay(store: Store, archived: SeenPackage, visible: SeenPackage): Promise<SeenPackage> {
  const run = startRun(store);
  const keptId = await keepUnderFreshId(run, archived, { version_note: 'An earlier copy of this version.' });
  await run.packages.stampInto(visible.file, visible, followsKept(visible, keptId), visible.signature);
  await removeSeen(run, archived);
  return run.packages.seePackage(visible.file);
}

/** Moves a version that lies in its archive under another name into its slot. When that holds another state, both stay. */
export async function moveIntoSlot(store: Store, version: SeenPackage): Promise<Outcome> {
  const run = startRun(store);
  const { id, lineage_id } = version.manifest;
  const opened = await openSlot(run, textOr(lineage_id), textOr(id));
  if (!opened.ok) return opened;
  const { slot, held } = opened;
  if (!held) await run.packages.replacePackage(slot, version, { expect: 'absent' });
  else if (!hasSameContent(version, held)) await keepUnderFreshId(run, version, { version_note: CROSSED_NOTE });
  await removeSeen(run, version);
  return { ok: true };
}
