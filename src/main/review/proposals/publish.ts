// Publishes a proposal in the place of the current version, and only over the very file that was archived.
// The caller holds the lineage's lock.

import { errorMessage } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { PublishReply } from '../../../shared/requests/review.ts';
import { sentenceFor } from '../../documents/sentences.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { noted, tidying } from '../../kit/plan-trace.ts';
import { isValidDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { archiveTipVerbatim } from '../../versions/lineage/archive.ts';
import { fieldsNamed } from '../../versions/removing/tip-lists.ts';
import { isChange, isUnchanged, removeSeen, sentenceOf, startRun } from '../../versions/store.ts';
import { isPlainFile } from '../arrivals/held-sops.ts';
import { editedParent, fieldsInPlaceOf, liveMoved } from '../changes/change-record.ts';
import { TIP_UNPUBLISHED } from '../changes/hold-change.ts';
import type { Area } from '../surroundings.ts';
import { liesRightly } from './pending-area.ts';
import { moveToFreshId } from './stray-proposals.ts';

type Refusal = Extract<PublishReply, { ok: false }>;

export const PROPOSAL_GONE = 'That proposed version no longer exists.';
const PROPOSAL_FIELDS = ['pending_publish', 'proposed_by', 'parent_content_sha256', 'parent_updated_at'];

/**
 * The `stale` mark tells the caller that the SOP moved on, while `changed` below tells that the
 * proposal itself did.
 */
const stale = (sentence: string): Refusal => ({ ...failure(sentence), stale: true });
const TIP_MOVED = stale('The SOP’s current version changed while it was being published. Open it again.');
const CHANGED: Refusal = {
  ...failure('This proposed version changed after you opened it. Review it again before publishing.'),
  changed: true,
};

/**
 * Compares two manifests and touches no file. The ids are tested before the lineages, or two
 * manifests that both lack a lineage would pass as equal.
 */
export function checkPublishable(proposal: StoredManifest, tip: StoredManifest): { ok: true } | Refusal {
  if (proposal.pending_publish !== true) return failure('This is not a proposed version.');
  if (!isValidDocId(proposal.id) || !isValidDocId(proposal.lineage_id))
    return failure('The proposed version has no valid identity.');
  if (!isValidDocId(tip.id)) return failure('The SOP’s current version could not be read.');
  if (tip.lineage_id !== proposal.lineage_id) return failure('The proposed version belongs to a different SOP.');
  if (tip.pending_publish === true) return failure(TIP_UNPUBLISHED);
  // Take P and Q, both proposed from A. Once P is published the tip's id is P, while Q still names
  // A as its parent, so Q is refused as stale.
  if (proposal.parent_version_id === tip.id) return { ok: true };
  return stale(
    'The SOP has a newer version than the one this was proposed from. Make a new version from the current one instead.',
  );
}

/** What its maker saved meanwhile stays, under a fresh id: the old one is the library's now. */
async function removeSource(area: Area, published: SeenPackage): Promise<void> {
  // The proposal was read before the archive and the stamp, and its maker may have saved since.
  // Only the file that was really published may be removed.
  if (await isUnchanged(published)) return removeSeen(area, published);
  // Read again, so that the fresh file gets the text that was saved later and not the published
  // one.
  await moveToFreshId(area, await area.packages.seePackage(published.file));
}

async function replaceTip(area: Area, proposal: SeenPackage, tip: SeenPackage): Promise<PublishReply> {
  // Taken now, because after the stamp this path holds the proposal's bytes. The digest is needed
  // once more at the end, to tell whether the tip had moved since the proposal was made.
  const sha = await digestOf(tip.file).catch(() => null);
  // Asked after the digest, so a save before or during that read is noticed too. A tip that cannot
  // be read counts as moved.
  if (sha === null || !(await isUnchanged(tip))) return TIP_MOVED;
  // The archive comes before the stamp; if it fails, the tip has not been touched.
  const archived = await noted('archive', () => archiveTipVerbatim(area, tip));
  if (!archived.ok) return archived;

  // Later entries win, so `version_pending` is false whatever the fields before it say.
  const fields = {
    ...fieldsNamed({}, PROPOSAL_FIELDS),
    ...(await fieldsInPlaceOf(area, archived.tip, proposal.manifest)),
    version_pending: false,
  };
  const run = startRun(area);
  // The signature is that of the archived tip. If the file was saved after archiving, the write
  // fails as a change instead of covering text that is in no archive.
  await noted('stamp', () => run.packages.stampInto(tip.file, proposal, fields, archived.tip.signature));
  // The version is published by now, so a failure here must not turn the reply into a refusal. A
  // source left behind shares its id with the library's file, and the next listing of proposals
  // settles it.
  await tidying('remove-source', () => removeSource(run, proposal)).catch(() => {});
  // When the first test is false the spread adds nothing, and the reply has no word of an edited
  // parent.
  const edited = liveMoved(proposal.manifest, tip.manifest, sha) && editedParent(tip.manifest);
  return { ok: true, id: textOr(proposal.manifest.id), version: textOr(fields.version), ...edited };
}

export async function publishProposal(
  area: Area,
  file: string,
  tip: SeenPackage,
  expectUpdatedAt: string,
): Promise<PublishReply> {
  // A request without the field arrives here as an empty text. It cannot show which state its
  // sender saw.
  if (expectUpdatedAt === '') return failure('Open the proposed version again before publishing it.');
  let proposal: SeenPackage;
  try {
    proposal = await area.packages.seePackage(file);
  } catch (error) {
    if (!(await isPlainFile(area, file))) return failure(PROPOSAL_GONE);
    return failure(`Could not read the proposed version: ${sentenceFor(error, 'open')}`);
  }
  if (!liesRightly(file, proposal.manifest))
    return failure('This proposed version’s file does not match its contents.');
  // Compared with the manifest just read from disk, so a save by the maker since the proposal was
  // opened stops the publishing.
  if (proposal.manifest.updated_at !== expectUpdatedAt) return CHANGED;
  const publishable = checkPublishable(proposal.manifest, tip.manifest);
  if (!publishable.ok) return publishable;

  return replaceTip(area, proposal, tip).catch(async (error: unknown) => {
    area.log(`publishing a version failed: ${errorMessage(error)}`);
    if (!isChange(error)) return failure(`Could not publish the version: ${sentenceOf(error)}`);
    // The error says that some file changed, but not which. If the proposal is still as it was
    // read, it was the tip.
    return (await isUnchanged(proposal)) ? TIP_MOVED : CHANGED;
  });
}
