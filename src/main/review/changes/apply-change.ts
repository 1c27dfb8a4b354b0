// Puts an approved change in the place of the live package, in one write, and only over the very file that was
// backed up or archived. A refusal changes nothing. The caller holds the lineage's lock.

import path from 'node:path';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import type { ChangeKind, EditedParent, ReviewFailure } from '../../../shared/requests/review.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { noted } from '../../kit/plan-trace.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import type { Source } from '../../packages/package-writer.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import { backupsSegments } from '../../storage/library-store.ts';
import { archiveTipVerbatim } from '../../versions/lineage/archive.ts';
import { fieldsNamed } from '../../versions/removing/tip-lists.ts';
import { isUnchanged, nowIso } from '../../versions/store.ts';
import { isNamedRightly } from '../arrivals/held-sops.ts';
import { madeFolder } from '../arrivals/owner-folders.ts';
import { CHANGED_SINCE_SEEN } from '../replies.ts';
import type { Area } from '../surroundings.ts';
import {
  EDIT_MARKERS,
  editedParent,
  fieldsInPlaceOf,
  LIVE_IDENTITY,
  liveMoved,
  notApprovable,
} from './change-record.ts';

/**
 * Replaces the live package with a held one once it is approved. applyHeldChange reads the held
 * package, compares it with what was seen and with the live one, and passes it to applyEdit or
 * applyVersion. An edit keeps the live identity and needs a live package that has not moved; a
 * version takes over even from one that has. Both save the live state first and publish
 * afterwards, giving the signature they expect to find. The result is either the applied change or
 * a refusal with a short code.
 */
export interface AppliedChange extends EditedParent {
  ok: true;
  kind: ChangeKind;
  /** Of the SOP as it is now. */
  id: string;
  lineageId: string;
  createdAt: string;
  tipPath: string;
  /** The held file as it was read. */
  source: Source;
  /**
   * Set when an edit was written just now; an edit found to be applied already has none.
   */
  backupPath?: string;
  parentId?: string;
  version?: string;
  archivePath?: string;
  restoredFrom?: string;
}

interface Applying {
  kind: ChangeKind;
  heldPath: string;
  /**
   * The `updated_at` of the held change as it was last seen. If empty, the change is refused with
   * 'open-again'.
   */
  expectUpdatedAt: string;
  tip: SeenPackage;
}

type Outcome = AppliedChange | ReviewFailure;

/**
 * Codes that are not listed here get the general sentence in refuseChange.
 */
const WHY: Partial<Record<string, string>> = {
  'open-again': 'Open this again before approving it.',
  changed: CHANGED_SINCE_SEEN,
  stale:
    'This SOP changed after this was made, so it wasn’t applied. Its maker can make it again from the current version.',
};
/**
 * The markers as read from an empty manifest. Spread into the stamped fields, they remove the ties
 * to the parent, which mean nothing in a live package.
 */
const WITHOUT_MARKERS: StoredManifest = Object.freeze(fieldsNamed({}, EDIT_MARKERS));

export function refuseChange(kind: ChangeKind, why: string): ReviewFailure {
  const error = WHY[why] ?? 'This change could not be approved. It is still waiting here.';
  return { ok: false, kind, why, error, ...(why === 'changed' && { changed: true }) };
}

/**
 * `now` is the manifest whose identity the live file has afterwards: the live one's for an edit,
 * the held one's for a version.
 */
function applied(kind: ChangeKind, now: StoredManifest, tip: SeenPackage, { file, signature }: Source): AppliedChange {
  const identity = { id: textOr(now.id), lineageId: textOr(now.lineage_id), createdAt: textOr(now.created_at) };
  return { ok: true, kind, ...identity, tipPath: tip.file, source: { file, signature } };
}

/** An exact copy of the live package. Nothing reads or prunes these: they are there for the day somebody needs one. */
async function backupLive(area: Area, tip: SeenPackage): Promise<string> {
  const folder = await madeFolder(area, backupsSegments(textOr(tip.manifest.lineage_id)));
  if (folder === null) throw new Error('the folder of the backups could not be made');
  // Only the digits of the time are kept, because Windows allows no colons in file names.
  const backupPath = path.join(folder, `${tip.manifest.id}.${nowIso(area).replace(/\D/g, '')}${OSTREL_EXT}`);
  // With 'absent' an earlier backup is never written over.
  await area.packages.replacePackage(backupPath, tip, { expect: 'absent', verify: true });
  return backupPath;
}

/** Either file may have changed under the step that failed. */
async function failedAt(
  area: Area,
  kind: ChangeKind,
  step: string,
  held: Source,
  error: unknown,
): Promise<ReviewFailure> {
  area.log(`approving a change failed at ${step}: ${errorMessage(error)}`);
  // Any other error is reported under the step it happened in, such as 'backup' or 'publish'. For
  // a changed package the held file is looked at again: if that is still the same, it was the live
  // one that moved.
  if (errorCode(error) !== 'EPKGCHANGED') return refuseChange(kind, step);
  return refuseChange(kind, (await isUnchanged(held)) ? 'tip-moved' : 'changed');
}

async function applyEdit(area: Area, held: SeenPackage, tip: SeenPackage): Promise<Outcome> {
  // Kept outside the try so that the catch can tell how far it got.
  let step = 'backup';
  try {
    const backupPath = await noted('backup', () => backupLive(area, tip));
    step = 'publish';
    // `updated_at` is not among the live fields, so the live file ends up with the edit's time.
    // applyHeldChange relies on that to recognise an edit that is already in place.
    const fields = { ...fieldsNamed(tip.manifest, LIVE_IDENTITY), ...WITHOUT_MARKERS };
    const stamp = () => area.packages.stampInto(tip.file, held, fields, tip.signature);
    await noted('stamp-edit', stamp, { keep: LIVE_IDENTITY, drop: EDIT_MARKERS });
    return { ...applied('edit', tip.manifest, tip, held), backupPath };
  } catch (error) {
    return failedAt(area, 'edit', step, held, error);
  }
}

/** Also over an SOP that was edited since: that state is the one that goes to the archive. */
async function applyVersion(area: Area, held: SeenPackage, tip: SeenPackage, moved: boolean): Promise<Outcome> {
  let step = 'archive';
  try {
    const archived = await noted('archive', () => archiveTipVerbatim(area, tip));
    if (!archived.ok) return refuseChange('version', step);
    step = 'publish';
    // The order differs from applyEdit: a field that fieldsInPlaceOf sets wins over a cleared
    // marker of the same name.
    const fields = { ...WITHOUT_MARKERS, ...(await fieldsInPlaceOf(area, archived.tip, held.manifest)) };
    // Uses the signature that came with the archived state, so only what was archived can be
    // replaced.
    await noted('stamp', () => area.packages.stampInto(tip.file, held, fields, archived.tip.signature));
    // Taken from the held manifest, since this is one of the markers that the stamp clears.
    const restoredFrom = docIdOrNull(held.manifest.restored_from);
    return {
      ...applied('version', held.manifest, tip, held),
      parentId: archived.archivedId,
      version: textOr(fields.version),
      archivePath: archived.archivePath,
      ...(restoredFrom && { restoredFrom }),
      ...(moved && editedParent(tip.manifest)),
    };
  } catch (error) {
    return failedAt(area, 'version', step, held, error);
  }
}

export async function applyHeldChange(
  area: Area,
  { kind, heldPath, expectUpdatedAt, tip }: Applying,
): Promise<Outcome> {
  if (expectUpdatedAt === '') return refuseChange(kind, 'open-again');
  const held = await area.packages.seePackage(heldPath).catch(() => null);
  if (!held) return refuseChange(kind, 'copy');
  const change = held.manifest;
  if (!isNamedRightly(heldPath, change)) return refuseChange(kind, 'mismatch');
  // Someone may have saved the held change since it was looked at; what was not seen must not be
  // approved.
  if (change.updated_at !== expectUpdatedAt) return refuseChange(kind, 'changed');
  const why = notApprovable(change, tip.manifest, kind);
  if (why) return refuseChange(kind, why);

  const sha = await digestOf(tip.file).catch(() => null);
  // The check comes after the hashing. It shows that the file is still the one whose manifest was
  // read, so hash and manifest belong together.
  if (sha === null || !(await isUnchanged(tip))) return refuseChange(kind, 'tip-moved');
  const moved = liveMoved(change, tip.manifest, sha);
  if (kind === 'version') return applyVersion(area, held, tip, moved);
  // After an edit has been written, the live hash no longer equals the parent hash in the held
  // change, so a second try lands below. Equal times then mean success without another write;
  // different ones mean that the live SOP went its own way.
  if (!moved) return applyEdit(area, held, tip);
  // An approval that was cut short has applied it already; only its tidying is left.
  return tip.manifest.updated_at === change.updated_at
    ? applied(kind, tip.manifest, tip, held)
    : refuseChange(kind, 'stale');
}
