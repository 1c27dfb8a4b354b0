// Approving a held process: its waiting members first, then the process itself. After a failure half-way
// a second approval does the rest.

import { isRecord, type PlainRecord } from '../../../shared/plain.ts';
import type { ArrivalItem, ProcessAdmitReply } from '../../../shared/requests/review.ts';
import { noted, tidying } from '../../kit/plan-trace.ts';
import { PROCESS_READ_ONLY_MESSAGE } from '../../processes/serialize-process.ts';
import { destinationOf } from '../arrivals/held-folder.ts';
import { membersByLineage } from '../arrivals/listing.ts';
import { type HeldProcess, readHeldProcess, removeApprovedProcess, sopMembers } from '../groups/held-processes.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { DRAFT_CHANGED } from './admit.ts';
import type { ApproveOne } from './approve-sop.ts';
import type { Deciding } from './deciding.ts';

/**
 * Approving a process first collects its SOPs that are still waiting, under a claim on the
 * process. A reviewer who may not land changes sends the process and those SOPs on for approval.
 * Otherwise the texts are compared with what the page showed, the SOPs are approved one by one,
 * and the process is read again and saved under its own lock. The held process is removed only
 * after that save has succeeded, so a failure on the way leaves it there for another try.
 */
interface Deps {
  lookups: Lookups;
  deciding: Deciding;
  approveOne: ApproveOne;
}

type Member = Pick<ArrivalItem, 'id' | 'updatedAt'>;

interface ProcessApproval {
  /** Set by the write guard. */
  finalize: boolean;
  /** As the page sent it. */
  seen: unknown;
}

/** Whether a text is newer than the one that the reviewer saw, or an SOP has joined since. */
function hasChanged({ process }: HeldProcess, members: Member[], seen: PlainRecord): boolean {
  const isAsSeen = ({ id, updatedAt }: Member) => seen[id] === updatedAt;
  return !isAsSeen({ id: process.id, updatedAt: process.updated_at || null }) || !members.every(isAsSeen);
}

export function createProcessApprover(around: ReviewSurroundings, { lookups, deciding, approveOne }: Deps) {
  const { area, library, documents, processes } = around;
  const find = (id: string) => readHeldProcess(area(), lookups.visibleKeys(), id);
  // Passes on the time from the listing, so a member saved after the listing was made can be told
  // from the one meant here.
  const approveMember = ({ id, updatedAt }: Member, finalize: boolean) =>
    noted('member-approve', () => approveOne({ id, finalize, expectUpdatedAt: updatedAt }), { id, finalize });

  /** Whether an SOP that the reviewer saw waits no more. One that was approved by itself is still the process's. */
  function hasLost({ id: processId }: HeldProcess, items: ArrivalItem[], seen: PlainRecord): boolean {
    const here = new Set([processId, ...items.map(({ id }) => id)]);
    // Missing from the waiting items is not enough: an id that the library index can place has
    // been approved already. That is what lets a second approval pass with the same seen record
    // after some members have landed.
    return Object.keys(seen).some((id) => !here.has(id) && library.index.pathOf(id) === null);
  }

  function waitingMembers({ hand, process }: HeldProcess, items: ArrivalItem[]): Member[] {
    if (hand) return [];
    const itemOf = membersByLineage(items, library.index.pathOf);
    // An SOP used in several steps is taken once, in the order of the process, and one with
    // nothing waiting drops out.
    const ids = [...new Set(sopMembers(process))].flatMap((lineageId) => itemOf.get(lineageId) ?? []);
    return ids.flatMap((id) => items.find((item) => item.id === id) ?? []);
  }

  async function send(held: HeldProcess, members: Member[]): Promise<ProcessAdmitReply> {
    // The process goes first, then its members. The first member that fails ends the sending.
    await deciding.sendForApproval(held);
    for (const member of members) {
      // Never asks for finishing, since nothing lands in the library on this path.
      const reply = await approveMember(member, false);
      if (!reply.ok) return { ok: false, admitted: 0, error: reply.error };
    }
    return { ok: true, waiting: true, admitted: 0, members: members.length };
  }

  /** Reads the process again: its maker may have saved it while the members were added. */
  async function saveProcess(id: string, counts: { admitted: number; unfinished: number }): Promise<ProcessAdmitReply> {
    const held = await find(id);
    // The counts go into the failure as well, because the members approved so far stay in the
    // library.
    if (!held) return { ...(await deciding.goneMeanwhile(id)), ...counts };
    const { rel, ...gone } = await destinationOf(area(), held);
    // The trace label keeps three cases apart: no known place, a folder, and the root.
    const saved = await noted(
      'save-process',
      () => processes().admitProcess(held.process, rel),
      rel === null ? 'open-folder' : rel ? 'folder' : 'root',
    );
    if (!saved.ok) return { ...saved, ...counts };
    await tidying('remove-held-process', () => removeApprovedProcess(area(), held));
    await deciding.noteDone(held, 'approved');
    return { ok: true, ...counts, processId: id, ...gone };
  }

  async function land({ id }: HeldProcess, members: Member[], finalize: boolean): Promise<ProcessAdmitReply> {
    const counts = { admitted: 0, unfinished: 0 };
    for (const member of members) {
      const reply = await approveMember(member, finalize);
      // Stops at the first failure. If the second of three members fails, the reply says one was
      // admitted and the third is not tried.
      if (!reply.ok) return { ok: false, ...counts, error: reply.error };
      counts.admitted++;
      // A member that landed but could not be finished counts in both numbers.
      if (reply.unfinished) counts.unfinished++;
    }
    // The prefix keeps this key apart from the lineage ids that share the same set of locks. The
    // process is read inside the lock, so what is saved is its state at that moment.
    return documents.lineageLocks.run(`process:${id}`, () => saveProcess(id, counts));
  }

  async function approveProcess(id: string, { finalize, seen }: ProcessApproval): Promise<ProcessAdmitReply> {
    const held = await find(id);
    if (!held) return deciding.notFound(id);
    // Refused before anything is claimed, so no member lands for a process that could not be
    // saved.
    if (held.process._readOnly) return { ok: false, admitted: 0, error: PROCESS_READ_ONLY_MESSAGE };
    return deciding.underClaim(held, 'approve', async () => {
      const items = await lookups.listVisible();
      const members = waitingMembers(held, items);
      if (!lookups.scope().land) return send(held, members);
      // Checked under the claim and before the first member is approved, so a refusal here leaves
      // the library as it was. The comparison needs a record from the page and is passed over
      // without one.
      const isOther = isRecord(seen) && (hasChanged(held, members, seen) || hasLost(held, items, seen));
      return isOther ? DRAFT_CHANGED : land(held, members, finalize);
    });
  }

  return (id: string, approval: ProcessApproval) =>
    deciding.tracedAs(
      'approveProcessReplay',
      { id, finalize: approval.finalize },
      () => approveProcess(id, approval),
      ({ admitted, unfinished }) => ({ end: 'saved', admitted, unfinished }),
    );
}
