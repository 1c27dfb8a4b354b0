// The room of Review. New SOPs and processes, and changes to live SOPs, wait in the library's hidden folder until
// somebody approves them. Reviewers on several computers meet only through the files that lie there.

import path from 'node:path';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { errorMessage } from '../../shared/errors.ts';
import { fieldsOf, textOrNull } from '../../shared/plain.ts';
import { type Failure, failure } from '../../shared/reply.ts';
import type { ReplyOf } from '../../shared/requests/declared.ts';
import type { AdmitReply } from '../../shared/requests/review.ts';
import { ARRIVAL_THUMBS_DIRNAME } from '../accounts/accounts.ts';
import { INVALID_ID } from '../documents/sentences.ts';
import type { GuardedHandle } from '../gate/handle.ts';
import { mayPropose } from '../gate/library-rights.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import type { LogLine } from '../kit/log-file.ts';
import { isValidDocId } from '../packages/ids.ts';
import type { Packages } from '../packages/packages.ts';
import { machineTag } from '../packages/rewrite-tmp.ts';
import { manifestOrNull } from '../versions/store.ts';
import type { VersionsInReview } from '../versions/surroundings.ts';
import { createHallRequests } from './arrivals/hall-requests.ts';
import { createArrivalNotes } from './arrivals/notes.ts';
import { createThumbnails } from './arrivals/thumbnails.ts';
import { heldChangeKind } from './changes/change-record.ts';
import { createChangeHolder } from './changes/hold-change.ts';
import { createChangeApprover } from './decisions/approve-change.ts';
import { createProcessApprover } from './decisions/approve-process.ts';
import { createSopApprover } from './decisions/approve-sop.ts';
import { createDeciding, failureFor } from './decisions/deciding.ts';
import { createDiscarder } from './decisions/discard.ts';
import { createLeftFinisher } from './decisions/finish.ts';
import { createInReview } from './for-documents.ts';
import { createGrouping } from './groups/grouping.ts';
import { createHeldProcessRequests } from './groups/process-requests.ts';
import { createLookups, type Lookups } from './lookups.ts';
import { createOrphans } from './orphans.ts';
import { createProposal, listProposals } from './proposals/pending-area.ts';
import { createProposalRequests } from './proposals/proposal-requests.ts';
import { NOT_YOURS } from './replies.ts';
import type { Area, ReviewSurroundings } from './surroundings.ts';

export type Review = ReturnType<typeof createReview>;

/**
 * `area` and `log` are left out because createReview builds both itself: the area from `root`,
 * `packages` and `trash`, the log from `startupLog`. `machine`, `files` and `clock` may be missing
 * and then fall back to this computer's tag, the disk and the system clock.
 */
export interface ReviewOptions extends Omit<ReviewSurroundings, 'area' | 'log'> {
  guardedHandle: GuardedHandle;
  packages: Packages;
  root(): string;
  trash: Area['trash'];
  startupLog: LogLine;
  machine?: string;
  files?: Files;
  clock?: Clock;
}

/** The steps that stand before a request's own work. What is thrown goes to the log; the page gets a sentence. */
function createAnswering(lookups: Lookups, log: LogLine) {
  // Only a rejected promise is caught, so `work` has to fail by rejecting. The handler's first
  // argument is dropped; `work` sees the request alone, still unchecked.
  function answering<Answer>(work: (request: unknown) => Promise<Answer | Failure>) {
    return (_message: unknown, request: unknown): Promise<Answer | Failure> =>
      work(request).catch((error: unknown) => {
        log(`a request failed: ${errorMessage(error)}`);
        return failureFor(error);
      });
  }
  // Visibility is asked anew for each request, so a role that changes while the program runs
  // counts from the next request on. Whoever may not see Review gets NOT_YOURS as an ordinary
  // answer, and nothing is logged.
  const forReviewers = <Answer>(work: (request: unknown) => Promise<Answer | Failure>) =>
    answering(async (request) => (lookups.isVisible() ? work(request) : NOT_YOURS));
  // Visibility is checked before the id, so somebody without access gets NOT_YOURS even for a
  // malformed id. `work` can rely on a valid id, but has to check the rest of the request itself.
  const onItem = <Answer>(invalid: string, work: (id: string, request: unknown) => Promise<Answer>) =>
    forReviewers(async (request) => {
      const { id } = fieldsOf(request);
      return isValidDocId(id) ? work(id, request) : failure(invalid);
    });
  return { answering, forReviewers, onItem };
}

/**
 * Builds each part once over the same `around` and `lookups`, registers the request handlers, and
 * returns what other rooms call. The order matters where one part is handed to the next: `lookups`
 * comes first, `deciding` before the approvers and the discarder, and `approveOne` before the
 * process approver, which is given it.
 */
export function createReview(options: ReviewOptions) {
  const { guardedHandle: handle, packages, root, trash, library, userDataDir, decode } = options;
  const { files = diskFiles, clock = systemClock } = options;
  const log: LogLine = (line) => options.startupLog(`[arrivals] ${line}`);
  // A function rather than a value: each call reads `root()` again, so work that begins after the
  // library has changed gets the new root. Work that must stay in one library should take the area
  // once and keep it.
  const area = (): Area => ({
    root: root(),
    packages,
    files,
    clock,
    trash,
    log,
    machine: options.machine ?? machineTag(),
  });
  // `area` and `log` come after the spread, so they win over fields of the same name in the
  // options. The optional hooks `hasEnded` and `onPackage` travel along in the spread.
  const around: ReviewSurroundings = { ...options, area, log };

  // Finding and showing.
  const lookups = createLookups(around);
  // The notes lie under `userDataDir` and not under the library's root, as do the cached
  // thumbnails.
  const notes = createArrivalNotes({ file: path.join(userDataDir, 'arrival-review-notes.json'), now: clock.now });
  const thumbnails = createThumbnails({ area, decode, cacheDir: path.join(userDataDir, ARRIVAL_THUMBS_DIRNAME) });
  const orphans = createOrphans(around, lookups);
  const hall = createHallRequests(around, {
    lookups,
    orphans,
    notes,
    thumbnails,
    finishLeft: createLeftFinisher(around, lookups),
  });

  // Holding.
  const holder = createChangeHolder(around, lookups);
  const grouping = createGrouping(around, lookups);
  const heldProcesses = createHeldProcessRequests(around, lookups);

  // Deciding.
  const deciding = createDeciding(around, { lookups, notes, thumbnails });
  const approveOne = createSopApprover(around, lookups, deciding);
  const approveChange = createChangeApprover(around, lookups, deciding);
  const discardOne = createDiscarder(around, lookups, deciding);
  const approveProcess = createProcessApprover(around, { lookups, deciding, approveOne });
  const proposals = createProposalRequests(around, lookups);
  // Only the literal `true` counts. A missing field, 1 or the text 'true' all mean no.
  const finalizes = (request: unknown) => fieldsOf(request).finalize === true;

  // Serves new SOPs and held changes alike, since the page sends just an id. The orphans' release
  // is awaited before the lookup, so that the choice below is made on what the release leaves
  // behind.
  async function approve(id: string, request: unknown): Promise<AdmitReply> {
    await orphans.release(id);
    const approval = {
      id,
      finalize: finalizes(request),
      expectUpdatedAt: textOrNull(fieldsOf(request).expectUpdatedAt),
    };
    const held = await lookups.heldFor(id);
    // Two things must hold for the change approver: something is held for the id, and its manifest
    // yields a change kind. If nothing is held, `kind` is as empty as `held`, no manifest is read,
    // and the id goes to `approveOne` as a new SOP.
    const kind = held && heldChangeKind(await manifestOrNull(area(), held.file));
    return held && kind ? approveChange(held, kind, approval) : approveOne(approval);
  }

  /** A proposal without its SOP goes the way of every draft, into the Trash. */
  async function discard(id: string): Promise<ReplyOf<'arrivals-discard'>> {
    // Unlike approval, this asks first whether a proposal exists, and releases only then. The
    // release has to finish before `discardOne` runs, because that takes the id and expects to
    // find the draft by it.
    if ((await orphans.proposalFor(id)) !== null) await orphans.release(id);
    return discardOne(id);
  }

  const { answering, forReviewers, onItem } = createAnswering(lookups, log);
  // Answered without a visibility check, so that the page of somebody who sees nothing here can
  // still learn its scope.
  handle('arrivals-status', () => ({ ok: true, review: lookups.scope() }));
  handle('arrivals-list', hall.list);
  handle('arrivals-thumb', (_message, request) => hall.thumb(request));
  handle('arrivals-admit', onItem(INVALID_ID, approve));
  handle('arrivals-discard', onItem(INVALID_ID, discard));
  handle('arrivals-process-thumb', (_message, request) => hall.processThumb(request));
  handle('arrivals-process-open', onItem('Invalid process id.', heldProcesses.open));
  handle('arrivals-process-update', onItem('Invalid process id.', heldProcesses.update));
  // `seen` is handed on just as the page sent it, of unknown type; the process approver must not
  // take its shape for granted.
  handle(
    'arrivals-process-admit',
    onItem('Invalid process id', (id, request) =>
      approveProcess(id, { finalize: finalizes(request), seen: fieldsOf(request).seen }),
    ),
  );
  handle('arrivals-process-ungroup', onItem('Invalid process id', heldProcesses.ungroup));
  handle('arrivals-process-remove-member', onItem('Invalid id', heldProcesses.removeMember));
  // Grouping is not about one existing item, so there is no id to check before the work, only
  // visibility.
  handle('arrivals-process-group', forReviewers(grouping.group));
  // These two do not depend on whether Review is visible to the user. Here they get only the
  // logging and the sentence for a failure.
  handle('document-publish-version', answering(proposals.publish));
  handle('document-discard-proposal', answering(proposals.discard));

  const forDocuments = createInReview(around, lookups, { orphans, holdEdit: holder.holdEdit, thumbnails });
  // Versions get three narrow functions instead of the lookups themselves. `isHeld` searches what
  // anybody holds, not just this user's own, but gives away no more than yes or no.
  const forVersions: VersionsInReview = {
    isHeld: async (token) => (await lookups.heldByAnybody(token)) !== null,
    holdVersion: holder.holdVersion,
    // The area is taken when the proposal is made, not when this object is built, so it belongs to
    // the library open at that moment.
    propose: (tip, wanted) => createProposal(area(), tip, wanted),
  };

  return {
    // For the rooms that stand before this one.
    forDocuments,
    forVersions,
    forProcesses: { holdsNewSops: forDocuments.holdsNewSops, holdNewProcess: grouping.holdNewProcess },
    // The right to propose is asked at each call. Without it the answer is an empty map, not a
    // failure, so callers can read it the same way in both cases.
    waitingProposals: async () =>
      mayPropose(options.capabilities()) ? listProposals(area(), library.index.pathOf) : new Map(),

    // For those that bring drafts here, or look at them.
    notes,
    holdArrivalsProcess: grouping.holdArrivalsProcess,
    scope: lookups.scope,
    listHeld: lookups.listVisible,
  };
}
