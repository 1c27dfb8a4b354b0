// Makes an earlier version current again. History only moves forward: the lineage gets a new version,
// which is filled with the earlier one's content, and that one then leaves its old place.

import { errorCode } from '../../../shared/errors.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, isOneOf, textOr, textOrNull } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { Restored } from '../../../shared/requests/versions.ts';
import { INVALID_ID, NOT_FOUND } from '../../documents/sentences.ts';
import { reviewMarkOf } from '../../gate/write-marks.ts';
import { endedAs, note, noted, traced } from '../../kit/plan-trace.ts';
import { isValidSlug } from '../../kit/safe-names.ts';
import { isValidDocId, mintDocId } from '../../packages/ids.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { waitUntilWritable } from '../../storage/cloud/settle-writable.ts';
import { type Access, NOT_VERSIONED, withoutIds } from '../access.ts';
import { type Advanced, readParent, restateVersion } from '../commit/commit.ts';
import type { Commits } from '../commit/commit-requests.ts';
import { buildRevertChangeText, isUnconsumedNewVersion, VALID_VERSION_KINDS } from '../commit/version-fields.ts';
import { archiveTipVerbatim, type Restamped, tipFacts } from '../lineage/archive.ts';
import { archivedFileOf } from '../lineage/read-lineage.ts';
import type { PlanRunner } from '../plans/plan-runner.ts';
import { nowIso, type Outcome, type Refusal, refuse, type Store, sentenceOf, tipOf } from '../store.ts';
import type { VersionsSurroundings } from '../surroundings.ts';
import { deleteVersion } from './delete-version.ts';
import { fieldsNamed, SOP_MEMORY } from './tip-lists.ts';

/**
 * One restore as asked for, put together by revertToVersionOp from the request. It travels whole
 * through revertToVersion and bringBack to fill, where restateVersion gets it with the change
 * text.
 */
interface Restoring {
  token: string;
  versionId: string;
  /**
   * One of VALID_VERSION_KINDS, or 'revert' when the request names no known kind.
   */
  versionKind: string;
  /**
   * Already trimmed, so a label of blanks alone has no text left.
   */
  label: string;
  author: string;
}

interface Deps {
  access: Access;
  commits: Commits;
  plans: PlanRunner;
}

interface Room {
  /** The version that the restored one follows. */
  parent: StoredManifest;
  /** The visible file, with the identity that the restored version gets. */
  tip: SeenPackage;
  /**
   * False when the tip was itself filled and kept its id; true when the tip was archived and a
   * successor was minted.
   */
  isNew: boolean;
}

/**
 * What fill hands back through commits.following. revertToVersion builds its reply from it, except
 * for createdAt, which the reply leaves out.
 */
type Filled = Pick<Advanced, 'id' | 'lineageId' | 'parentId' | 'createdAt'> & Pick<Restored, 'version' | 'change'>;

const endOfRestore = endedAs<Outcome<Restored>>('restored', ({ id, version, change, consumed, genesisPreserved }) => ({
  id,
  version,
  change,
  consumed,
  genesis: genesisPreserved,
}));

/** A version which holds nothing of its own is filled; any other goes to the archive, and gets a successor. */
async function makeRoom(store: Store, tip: SeenPackage): Promise<Outcome<Room, Restamped>> {
  // The parent decides whether the tip still holds nothing of its own. Without a readable parent
  // that cannot be told, so the tip is archived.
  const parent = await readParent(store, tip.manifest);
  if (parent && isUnconsumedNewVersion(tip, parent)) return { ok: true, parent: parent.manifest, tip, isNew: false };
  const archived = await archiveTipVerbatim(store, tip);
  if (!archived.ok) return archived;
  const { manifest } = archived.tip;
  // Only the id and the creation time are new. Title, lineage and merge lists stay on the
  // successor's manifest, because fill takes them from there and not from the earlier version.
  const successor = { ...manifest, id: mintDocId(), created_at: nowIso(store) };
  return { ok: true, parent: manifest, tip: { ...archived.tip, manifest: successor }, isNew: true };
}

/** One write. The earlier content keeps the SOP's present title, and all that the tip knows of its lineage. */
async function fill(store: Store, { tip, parent }: Room, prior: SeenPackage, job: Restoring): Promise<Filled> {
  const { id, title, lineage_id, created_at } = tip.manifest;
  const change = buildRevertChangeText(prior.manifest);
  // Later spreads win. SOP_MEMORY comes from the tip, and a list that the tip lacks is there as
  // undefined, so the stamp removes the earlier version's outdated one. Without a title on the tip
  // the key is left out, and what restateVersion gives overrides both.
  const fields = {
    ...fieldsNamed(tip.manifest, SOP_MEMORY),
    ...(textOrNull(title) && { title }),
    ...(await restateVersion(store, { ...job, ...tipOf(tip), parent, changeText: change })),
  };
  // The earlier package is the source and the visible file the target. The tip's signature goes
  // along as the state expected there, where a split passes 'absent'.
  await noted('apply', () => store.packages.stampInto(tip.file, prior, fields, tip.signature), prior.manifest.id);
  return {
    id: textOr(id),
    lineageId: textOr(lineage_id),
    parentId: textOr(parent.id),
    createdAt: textOr(created_at),
    version: textOr(fields.version),
    change,
  };
}

/**
 * store is called anew at each use, since it gives the files of the library that is open now. The
 * three dependencies come from the same room: access opens the SOP, commits wraps the write, and
 * plans serves the deletion in consume.
 */
export function createRestorer(
  { documents, packages, review, store, startupLog }: VersionsSurroundings,
  { access, commits, plans }: Deps,
) {
  const log = ({ manifest }: SeenPackage, line: string) => startupLog(`[revert] ${manifest.lineage_id}: ${line}`);

  // Finds the earlier version without changing the SOP. Both the direct restore and the held one
  // go through here, so they refuse for the same reasons.
  async function findPrior({ manifest }: SeenPackage, versionId: string): Promise<Outcome<{ prior: SeenPackage }>> {
    if (versionId === manifest.id) return refuse('already-current', 'That version is already the current one.');
    const file = archivedFileOf(store(), manifest, versionId);
    if (file === null) return refuse('prior-unsafe', 'That version can’t be restored.');
    const download = await access.download(file);
    // The download's own sentence is kept; why comes after the spread and so replaces any code
    // that it carried.
    if (!download.ok) return { ...download, why: 'prior-unavailable' };
    // A package that cannot be read becomes null and ends in the same refusal as one with the
    // wrong identity.
    const prior = await packages.seePackage(file).catch(() => null);
    // Finding a file for the id is not enough: its manifest must name both this version and this
    // lineage. If version B's file said that it was A, or belonged to another SOP, its text would
    // otherwise become current here.
    if (prior?.manifest.id === versionId && prior.manifest.lineage_id === manifest.lineage_id)
      return { ok: true, prior };
    return refuse('prior-unverified', 'That version could not be read safely.');
  }

  // Null means that the write may go on. It is asked before makeRoom, so a busy or read-only file
  // is refused while nothing has been archived yet. Errors come back as refusals too.
  async function whyUnwritable(tip: SeenPackage): Promise<Refusal | null> {
    try {
      const reply = await waitUntilWritable(tip.file, { clock: store().clock });
      if (reply.ok) return null;
      // Only a file that stayed busy is logged; a read-only one is just refused.
      if (reply.busy)
        log(
          tip,
          `the visible package stayed busy for ${Math.round(reply.waitedMs)} ms (${reply.code}); nothing changed`,
        );
      return { ...reply, why: reply.busy ? 'busy' : 'read-only' };
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return refuse('gone', NOT_FOUND);
      return refuse('unwritable', 'That SOP can’t be changed right now, so nothing was changed.');
    }
  }

  /** The restored version leaves its old place. Never fails the restore: a version that stays is only there twice. */
  async function consume(tipPath: string, prior: SeenPackage): Promise<boolean> {
    const versionId = textOr(prior.manifest.id);
    const leave = async () => {
      // Read afresh, because bringBack has rewritten this file: the manifest and signature seen on
      // opening no longer describe it.
      const tip = await packages.seePackage(tipPath);
      // With keepChangelog, listsWithout leaves the change logs whole, although the version goes
      // from version_history.
      const job = { tip, versionId, keepChangelog: true, download: access.download };
      return deleteVersion({ store: store(), plans }, job);
    };
    // A throw and a refusal count the same here: both end in false.
    const deleted = await leave().catch(() => null);
    note('consume', deleted?.ok ? 'ok' : 'error', versionId);
    return deleted?.ok ?? false;
  }

  // The work that commits.following runs: first room, then content. A refusal from makeRoom is
  // passed on unchanged, and an error thrown by fill becomes the refusal 'apply'.
  async function bringBack(
    opened: SeenPackage,
    prior: SeenPackage,
    job: Restoring,
  ): Promise<Outcome<Filled, Restamped>> {
    const room = await makeRoom(store(), opened);
    note('room', room.ok ? { id: room.tip.manifest.id, isNew: room.isNew } : room.why);
    if (!room.ok) return room;
    try {
      return { ok: true, ...(await fill(store(), room, prior, job)) };
    } catch (error) {
      return refuse('apply', sentenceOf(error));
    }
  }

  async function revertToVersion(opened: SeenPackage, job: Restoring): Promise<Outcome<Restored>> {
    const { token, versionId, versionKind } = job;
    // A manifest that withoutIds refuses ends the restore before any file is looked for.
    const found = withoutIds(opened.manifest) ?? (await findPrior(opened, versionId));
    if (!found.ok) return found;
    const { prior } = found;
    // A refusal from whyUnwritable is not null, so commits.following is then never called.
    const made =
      (await whyUnwritable(opened)) ?? (await commits.following(token, opened, () => bringBack(opened, prior, job)));
    if (!made.ok) return made;

    // A version without a valid parent id is the first of its lineage, and it stays in the
    // archive. With parent null the reply says genesisPreserved true and consumed false; both
    // false means that the version should have left but is still there.
    const genesisPreserved = !isValidDocId(prior.manifest.parent_version_id);
    // Comes after the write has succeeded, so a restore that is refused leaves the earlier version
    // where it was.
    const consumed = !genesisPreserved && (await consume(opened.file, prior));
    await documents.dropVersionView(token, versionId);
    const { id, parentId, lineageId, version, change } = made;
    return {
      ok: true,
      id,
      parentId,
      lineageId,
      version,
      version_kind: versionKind,
      change,
      consumed,
      genesisPreserved,
      restoredFrom: versionId,
      restoredLabel: textOrNull(prior.manifest.version),
    };
  }

  // Hands the restore to Review instead of writing it. The earlier package goes along as restored,
  // already checked by findPrior.
  async function holdRestore(tip: SeenPackage, { versionId, versionKind, author }: Restoring) {
    const found = withoutIds(tip.manifest) ?? (await findPrior(tip, versionId));
    if (!found.ok) return found;
    const held = await review().holdVersion(tip, { versionKind, origin: 'restore', author, restored: found.prior });
    return held.ok ? { ...held, restoredFrom: versionId } : held;
  }

  async function revertToVersionOp(request: unknown): Promise<ReplyOf<'document-revert-to-version'>> {
    const { token, versionId, version_kind, version, author } = fieldsOf(request);
    // Both must be slugs before either is used to look anything up.
    if (!isValidSlug(token) || !isValidSlug(versionId)) return failure(INVALID_ID);
    const refused = await access.admit([token], NOT_VERSIONED);
    if (refused) return refused;
    // An unknown kind is no reason to refuse; it counts as 'revert'.
    const versionKind = isOneOf(VALID_VERSION_KINDS, version_kind) ? version_kind : 'revert';
    const job = { token, versionId, versionKind, label: textOr(version).trim(), author: textOr(author) };
    // A request with the review mark takes this way and never reaches revertToVersion.
    if (reviewMarkOf(request)) return access.onCurrent(token, 'commit-version', (tip) => holdRestore(tip, job));
    const asked = { versionId, kind: versionKind, label: job.label };
    return access.onOpened(token, (tip) =>
      traced(
        'restoreReplay',
        () => ({ ...tipFacts(tip), ...asked }),
        () => revertToVersion(tip, job),
        endOfRestore,
      ),
    );
  }

  return { revertToVersionOp, findPrior, consume };
}
