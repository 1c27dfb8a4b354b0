// What every approval and discard does around its own work: the claim before, and the note and the tidying after.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, isOneOf, type PlainRecord } from '../../../shared/plain.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReviewFailure } from '../../../shared/requests/review.ts';
import { diskSentenceFor } from '../../kit/disk-sentences.ts';
import { endedAs, note, noted, type TraceRule, tidying, traced } from '../../kit/plan-trace.ts';
import { step } from '../../kit/step-timing.ts';
import { type Claim, claim } from '../arrivals/claim.ts';
import type { ItemPlace } from '../arrivals/marker-file.ts';
import { clearMarkers, markWaiting, recordDone } from '../arrivals/markers.ts';
import type { ArrivalNotes } from '../arrivals/notes.ts';
import type { Thumbnails } from '../arrivals/thumbnails.ts';
import type { Lookups } from '../lookups.ts';
import { already } from '../replies.ts';
import type { ReviewSurroundings } from '../surroundings.ts';

export type Deciding = ReturnType<typeof createDeciding>;

/** For what nobody expected; the details go to the log. */
export function failureFor(error: unknown): ReviewFailure {
  if (isOneOf(['EBUSY_TIMEOUT', 'ENGINE_REFUSED'], errorCode(error))) return failure(errorMessage(error));
  return failure(diskSentenceFor(error) ?? 'That couldn’t be done just now. Try again in a moment.');
}

export function createDeciding(
  { area, documents, reviewerName }: ReviewSurroundings,
  { lookups, notes, thumbnails }: { lookups: Lookups; notes: ArrivalNotes; thumbnails: Thumbnails },
) {
  /** The claim is released whatever happens. */
  async function underClaim<Answer>(
    item: ItemPlace,
    op: 'approve' | 'discard',
    work: (claimed: Claim) => Promise<Answer>,
  ): Promise<Answer | ReviewFailure> {
    const claimed = await step('claim', () =>
      noted('claim-create', () => claim(area(), item, { op, by: reviewerName() })),
    );
    note('claimed', claimed.ok);
    if (!claimed.ok) return already(claimed.held);
    try {
      return await work(claimed);
    } finally {
      await step('release', () => tidying('release', claimed.release));
    }
  }

  async function sendForApproval(item: ItemPlace) {
    await noted('write-waiting', () => markWaiting(area(), item, reviewerName()));
    return { ok: true, waiting: true, id: item.id } as const;
  }

  /** Unsaved edits in the working copy go to the rescue. */
  async function tidyThisComputer(id: string): Promise<void> {
    await documents.releaseWorkingCopy(id);
    await notes.remove(id);
    await thumbnails.dropThumbsFor(id);
  }

  /** The decision stands without it. */
  const noteDone = (item: ItemPlace, op: 'approved' | 'discarded') =>
    tidying('record-done', () => recordDone(area(), item, op, reviewerName())).catch(() => {});

  async function tidyAfter(item: ItemPlace): Promise<void> {
    await step('notes', () => tidying('clear-markers', () => clearMarkers(area(), item)));
    await step('local tidy', () => tidying('local-tidy', () => tidyThisComputer(item.id)));
  }

  const notFound = async (id: string) => already(await lookups.handledBy(id));

  /** Under a claim of our own, which says nothing about who was faster. */
  const goneMeanwhile = async (id: string) => already(await lookups.decidedBy(id));

  /** Traces one decision. `endOf` is asked only of one that was carried out. */
  function tracedAs<Reply extends { ok: boolean }>(
    rule: TraceRule,
    asked: PlainRecord,
    work: () => Promise<Reply>,
    endOf: (done: Extract<NoInfer<Reply>, { ok: true }>) => PlainRecord,
  ): Promise<Reply> {
    return traced(
      rule,
      () => ({ land: lookups.scope().land, ...asked }),
      work,
      (reply) => {
        const { waiting, already: handled } = fieldsOf(reply);
        if (handled !== undefined) return { end: 'already' };
        return waiting ? { end: 'waiting' } : endedAs<Reply>('done', endOf)(reply);
      },
    );
  }

  return { tracedAs, underClaim, sendForApproval, noteDone, tidyAfter, tidyThisComputer, notFound, goneMeanwhile };
}
