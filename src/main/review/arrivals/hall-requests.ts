// What the hall reads: the user's scope, the cards and their pictures.

import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { ArrivalItem, ArrivalProcessItem, ThumbReply } from '../../../shared/requests/review.ts';
import { pathExists } from '../../kit/files.ts';
import * as timing from '../../kit/step-timing.ts';
import { FOLDER_GONE } from '../../storage/storage-root.ts';
import { listHeldProcesses, readHeldProcess, removeAdmittedAgain, sopMembers } from '../groups/held-processes.ts';
import type { Lookups } from '../lookups.ts';
import type { Orphans } from '../orphans.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { nameDraftCopies } from './copy-names.ts';
import { lineageOfHeld } from './held-sops.ts';
import { heldSummary, membersByLineage, THUMB_STEPS } from './listing.ts';
import { writeOwnerName } from './markers.ts';
import type { ArrivalNotes } from './notes.ts';
import { heldDirs, migrateOwner } from './owner-folders.ts';
import { sweepMarkers } from './sweep.ts';
import type { Thumbnails } from './thumbnails.ts';

/**
 * What the hall borrows from the rest of Review; only `finishLeft` is a bare function, and
 * `prepare` awaits it for one folder at a time.
 */
interface Deps {
  lookups: Lookups;
  orphans: Orphans;
  notes: ArrivalNotes;
  thumbnails: Thumbnails;
  /** Ends the approvals of an owner folder that were cut short. */
  finishLeft(dir: string): Promise<void>;
}

/**
 * The least time between two sweeps of the same folder, counted for each folder apart.
 */
const SWEEP_EVERY_MS = 10 * 60_000;
const NOT_LISTED = 'Review couldn’t be read. Try again in a moment.';

export function createHallRequests(
  around: ReviewSurroundings,
  { lookups, orphans, notes, thumbnails, finishLeft }: Deps,
) {
  const { area, library, documents, owner, reviewerName, asWrite, log } = around;
  // Folder to the time of its last sweep. It lives in memory alone, so the first list after a
  // start sweeps each folder it visits.
  const sweptAt = new Map<string, number>();
  const isMine = (item: { owner: string }) => lookups.ownReadKeys().includes(item.owner);

  /** Folders are named by their owners' computers alone. */
  async function prepare(): Promise<void> {
    // Moving comes first, so that the two loops below look for the folders under their new names.
    const own = lookups.ownHeldKeys();
    for (const [at, legacy] of owner.legacyKeys().entries()) {
      // Old and new keys are paired by position. A legacy key without a counterpart is passed as
      // its own target.
      const { moved, kept } = await migrateOwner(area(), legacy, own[at] ?? legacy);
      const left = kept > 0 ? `, ${kept} left where they were` : '';
      if (moved + kept > 0) log(`an owner folder moved to its library-salted name: ${moved} file(s) moved${left}`);
    }
    for (const { dir } of await heldDirs(area(), own))
      await writeOwnerName(area(), dir, reviewerName()).catch(() => {});
    // Unlike the naming above, this goes through the folders of everybody whose items the user may
    // see. Cut-short approvals are finished before copies are renamed and notes swept. An error
    // thrown here ends the preparation, but `listNow` logs it and still lists.
    for (const { dir } of await heldDirs(area(), lookups.visibleKeys())) {
      await finishLeft(dir);
      // Nobody's draft gets another name under the editor.
      if (!documents.isAnyEditOpen()) await nameDraftCopies(area(), dir);
      await sweepNowAndThen(dir);
    }
  }

  /** This computer's notes lie in everybody's folder, and each has to be read to tell whose it is. */
  async function sweepNowAndThen(dir: string): Promise<void> {
    const now = area().clock.now();
    // A folder not swept yet counts as swept at 0, which is long enough ago. The absolute
    // difference lets a clock that was set back by an hour sweep at once instead of waiting that
    // hour out.
    if (Math.abs(now - (sweptAt.get(dir) ?? 0)) < SWEEP_EVERY_MS) return;
    // Noted before the sweep runs, so one that fails is also not tried again until the interval is
    // over.
    sweptAt.set(dir, now);
    await sweepMarkers(area(), dir);
  }

  async function processCards(items: ArrivalItem[]): Promise<ArrivalProcessItem[]> {
    const { isAdmitted } = around.processes();
    // Runs before the processes are listed, so that those already admitted drop out of this very
    // answer. A failure costs only the tidying.
    await asWrite('the tidying of Review', () => removeAdmittedAgain(area(), lookups.visibleKeys(), isAdmitted)).catch(
      (error: unknown) => log(`an approved process stays listed for now: ${errorMessage(error)}`),
    );
    const itemOf = membersByLineage(items, library.index.pathOf);
    // `memberIds` names only members that have a card of their own, while `members` counts them
    // all: with three lineages of which one is in the library already, two ids go out beside the
    // count 3. A process with `hand` set names none.
    return (await listHeldProcesses(area(), lookups.visibleKeys())).map(({ owner, hand, members, ...facts }) => ({
      ...facts,
      mine: isMine({ owner }),
      memberIds: hand ? [] : members.flatMap((lineageId) => itemOf.get(lineageId) ?? []),
      members: members.length,
    }));
  }

  async function listNow(): Promise<ReplyOf<'arrivals-list'>> {
    // The preparation writes, the list only needs to read. On a disk that refuses the writes the
    // cards still appear.
    await timing
      .step('prepare', () => asWrite('the tidying of Review', prepare))
      .catch((error) => log(`preparing the list failed: ${errorMessage(error)}`));
    try {
      const held = await timing.step('drafts', lookups.listVisible);
      const own = notes.annotate(held.map((item) => ({ ...item, mine: isMine(item) })));
      // Orphans are an extra: when they cannot be found, the held items are shown without them.
      const items = await timing.step('without an SOP', () => orphans.withOrphans(own)).catch(() => own);
      // Those of an SOP in the library show a process's members.
      const shown = new Set(items.map(({ id }) => id));
      // Kept are the pictures of the listed items and of whatever the library has; a list cut
      // short by an error never gets here, so it drops no pictures.
      await thumbnails.keepThumbsOf((id) => shown.has(id) || library.index.pathOf(id) !== null);
      // The processes are built from `held`, not `items`, so an orphan's card never stands for a
      // member.
      return { ok: true, items, processes: await timing.step('processes', () => processCards(held)).catch(() => []) };
    } catch (error) {
      log(`the list failed: ${errorMessage(error)}`);
      // Looks at the root only after a failure, to tell a library folder that is gone from one
      // that could not be read this time.
      return { ...failure((await pathExists(area().root, area().files)) ? NOT_LISTED : FOLDER_GONE), items: [] };
    }
  }

  async function list(): Promise<ReplyOf<'arrivals-list'>> {
    // A user without the review scope gets an empty list marked `hidden`, and nothing is prepared
    // or read.
    if (!lookups.isVisible()) return { ok: true, items: [], processes: [], hidden: true };
    const operation = timing.start('review list');
    return timing.run(operation, listNow).finally(() => operation.done());
  }

  async function sopThumb(request: unknown): Promise<string | null> {
    const { id, stepId } = fieldsOf(request);
    const token = textOr(id);
    // A held package goes first; an orphan's proposal is looked up only when no folder holds the
    // token.
    const file = (await lookups.heldFor(token))?.file ?? (await orphans.proposalFor(token));
    return file && thumbnails.thumbnailFor(file, token, textOr(stepId));
  }

  /** The first picture of a member as it is in the library now. */
  async function memberThumb(request: unknown): Promise<string | null> {
    const { id, index } = fieldsOf(request);
    // Only an upper bound is needed: a negative or fractional index finds no member below and ends
    // in null as well.
    if (typeof index !== 'number' || index >= THUMB_STEPS) return null;
    const held = await readHeldProcess(area(), lookups.visibleKeys(), textOr(id));
    const lineageId = held && sopMembers(held.process)[index];
    const tip = lineageId ? await lookups.currentOf(lineageId) : null;
    // The package found must itself carry the lineage that was asked for, or the card would show
    // another SOP's picture.
    if (!tip?.ok || lineageOfHeld(tip.tipManifest) !== lineageId) return null;
    const { id: docId, thumbs } = heldSummary(tip.tipManifest);
    return thumbnails.thumbnailFor(tip.tipPath, docId, thumbs[0] ?? '');
  }

  const asThumb =
    (what: string, make: typeof sopThumb) =>
    async (request: unknown): Promise<ThumbReply> => {
      // A failed picture is logged and leaves `path` empty, so the page gets `ok: false` and not a
      // rejected request.
      const path = await make(request).catch((error: unknown) => log(`${what} failed: ${errorMessage(error)}`));
      return path ? { ok: true, path } : { ok: false };
    };

  return { list, thumb: asThumb('thumb', sopThumb), processThumb: asThumb('process thumb', memberThumb) };
}
