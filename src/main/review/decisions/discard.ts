// Discarding a held SOP or change. The package is first moved aside, so that an approval can overtake it to the last.

import { errorCode, errorMessage } from '../../../shared/errors.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import type { ReviewFailure } from '../../../shared/requests/review.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { noted } from '../../kit/plan-trace.ts';
import { docIdOrNull } from '../../packages/ids.ts';
import { manifestOrNull, wordedOr } from '../../versions/store.ts';
import { type Claim, readClaim } from '../arrivals/claim.ts';
import type { HeldPackage } from '../arrivals/held-sops.ts';
import { readDone } from '../arrivals/markers.ts';
import { dropFromHeldProcesses, listHeldProcesses } from '../groups/held-processes.ts';
import type { Lookups } from '../lookups.ts';
import { already } from '../replies.ts';
import type { Area, ReviewSurroundings } from '../surroundings.ts';
import type { Deciding } from './deciding.ts';
import { type Aside, moveAside } from './move-aside.ts';

const DISCARDING = 'discarding the SOP';

/**
 * The three words are outcomes that discardSteps still has to turn into a reply; a ReviewFailure
 * is a finished reply and is passed on as it is.
 */
type Discarded = 'discarded' | 'overtaken' | 'gone' | ReviewFailure;

/**
 * The bracket holds the error's code, or its message when it has no code. `more` follows the full
 * stop directly, so it has to bring its own leading space.
 */
const notDiscarded = (error: unknown, more = '') =>
  failure(wordedOr(error, `The SOP could not be discarded (${errorCode(error) ?? errorMessage(error)}).${more}`));

/**
 * Works in three steps: rename, ask once more, trash. `confirm` is asked after the rename, because
 * a decision taken before that moment could still have changed who may act on the package.
 */
async function discardHeld(area: Area, held: string, confirm: () => Promise<boolean>): Promise<Discarded> {
  const { clock, trash } = area;
  let aside: Aside;
  try {
    aside = await noted('rename', () => moveAside(area, held, DISCARDING));
  } catch (error) {
    // ENOENT means that nothing lay under the held name, so nothing was moved and there is nothing
    // to put back.
    return errorCode(error) === 'ENOENT' ? 'gone' : notDiscarded(error);
  }
  const { file, putBack } = aside;
  if (!(await confirm())) return putBack().then(() => 'overtaken');
  try {
    await noted('trash', () => retryBusy(() => trash(file), { what: DISCARDING, target: held, clock }));
    return 'discarded';
  } catch (error) {
    // putBack swallows its own errors, so the reply about the failed trashing gets through in
    // either case.
    await putBack();
    return notDiscarded(error, ' It is still waiting here.');
  }
}

export function createDiscarder(
  { area, library, documents }: ReviewSurroundings,
  lookups: Lookups,
  deciding: Deciding,
) {
  const { index } = library;

  async function overtaken(held: HeldPackage): Promise<ReviewFailure> {
    // An open claim is asked for before a finished decision. When neither note can be read, the
    // reply is built from an approval without a name, dated now.
    const note = (await readClaim(area(), held)) ?? (await readDone(area(), held));
    return already(note ?? { op: 'approve', by: '', at: area().clock.now() });
  }

  /** A discarded change or copy leaves the SOP itself, and a process that lists it keeps it. */
  async function leaveProcesses(lineageId: string): Promise<void> {
    const processes = await listHeldProcesses(area(), lookups.visibleKeys());
    if (!processes.some(({ members }) => members.includes(lineageId))) return;
    // Either a sibling or a path in the index means that the SOP lives on in the library, so the
    // processes keep it.
    if (index.siblingsOf(lineageId).length > 0 || index.pathOf(lineageId) !== null) return;
    const stillHeld = await lookups.listEverybodys();
    // Only an item without a `kind` counts as the SOP itself here; one with a `kind` does not keep
    // it in the process.
    if (stillHeld.some((item) => !item.kind && item.lineageId === lineageId)) return;
    await dropFromHeldProcesses(area(), lookups.visibleKeys(), [lineageId]);
  }

  async function discardSteps(
    held: HeldPackage,
    lineageId: string,
    { stillMine }: Claim,
  ): Promise<ReplyOf<'arrivals-discard'>> {
    if (!(await stillMine())) return overtaken(held);
    // stillMine was asked just above, but waiting for the lineage lock takes time, so it goes
    // along as `confirm` and is asked again after the move.
    const outcome = await documents.lineageLocks.run(lineageId, () => discardHeld(area(), held.file, stillMine));
    if (outcome === 'overtaken') return overtaken(held);
    // With the claim still ours, the reply tells what the done note says; otherwise somebody
    // else's decision is reported.
    if (outcome === 'gone') return (await stillMine()) ? already(await readDone(area(), held)) : overtaken(held);
    if (outcome !== 'discarded') return outcome;
    await deciding.noteDone(held, 'discarded');
    await deciding.tidyAfter(held);
    // The package is in the Trash by now, so trouble with the processes must not turn the reply
    // into a failure.
    await leaveProcesses(lineageId).catch(() => {});
    return { ok: true, id: held.id };
  }

  async function discardOne(id: string): Promise<ReplyOf<'arrivals-discard'>> {
    const held = await lookups.heldFor(id);
    if (!held) return deciding.notFound(id);
    // Read before anything moves, since the manifest goes away with the package. Without a valid
    // lineage id, the lock and the processes go by the token.
    const lineageId = docIdOrNull((await manifestOrNull(area(), held.file))?.lineage_id) ?? id;
    return deciding.underClaim(held, 'discard', (claimed) => discardSteps(held, lineageId, claimed));
  }

  return (id: string) =>
    deciding.tracedAs(
      'discardReplay',
      { id },
      () => discardOne(id),
      () => ({ end: 'discarded' }),
    );
}
