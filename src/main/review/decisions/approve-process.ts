// Approving a held process: its waiting members first, then the process itself. After a failure half-way
// a second approval does the rest.

import type { ProcessAdmitReply } from '../../../shared/requests/review.ts';
import { noted, tidying } from '../../kit/plan-trace.ts';
import { PROCESS_READ_ONLY_MESSAGE } from '../../processes/serialize-process.ts';
import { destinationOf } from '../arrivals/held-folder.ts';
import { membersByLineage } from '../arrivals/listing.ts';
import { type HeldProcess, readHeldProcess, removeApprovedProcess, sopMembers } from '../groups/held-processes.ts';
import type { Lookups } from '../lookups.ts';
import type { Surroundings } from '../surroundings.ts';
import type { ApproveOne } from './approve-sop.ts';
import type { Deciding } from './deciding.ts';

interface Deps {
  lookups: Lookups;
  deciding: Deciding;
  approveOne: ApproveOne;
}

export function createProcessApprover(around: Surroundings, { lookups, deciding, approveOne }: Deps) {
  const { area, library, documents, processes } = around;
  const find = (id: string) => readHeldProcess(area(), lookups.visibleKeys(), id);
  const approveMember: ApproveOne = (member) => noted('member-approve', () => approveOne(member), member);

  async function waitingMembers({ hand, process }: HeldProcess): Promise<string[]> {
    if (hand) return [];
    const itemOf = membersByLineage(await lookups.listVisible(), library.index.pathOf);
    return [...new Set(sopMembers(process))].flatMap((lineageId) => itemOf.get(lineageId) ?? []);
  }

  async function send(held: HeldProcess, members: string[]): Promise<ProcessAdmitReply> {
    await deciding.sendForApproval(held);
    for (const id of members) {
      const reply = await approveMember({ id, finalize: false });
      if (!reply.ok) return { ok: false, admitted: 0, error: reply.error };
    }
    return { ok: true, waiting: true, admitted: 0, members: members.length };
  }

  /** Reads the process again: its maker may have saved it while the members were added. */
  async function saveProcess(id: string, counts: { admitted: number; unfinished: number }): Promise<ProcessAdmitReply> {
    const held = await find(id);
    if (!held) return { ...(await deciding.goneMeanwhile(id)), ...counts };
    const { rel, ...gone } = await destinationOf(area(), held);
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

  async function land({ id }: HeldProcess, members: string[], finalize: boolean): Promise<ProcessAdmitReply> {
    const counts = { admitted: 0, unfinished: 0 };
    for (const member of members) {
      const reply = await approveMember({ id: member, finalize });
      if (!reply.ok) return { ok: false, ...counts, error: reply.error };
      counts.admitted++;
      if (reply.unfinished) counts.unfinished++;
    }
    return documents.lineageLocks.run(`process:${id}`, () => saveProcess(id, counts));
  }

  async function approveProcess(id: string, finalize: boolean): Promise<ProcessAdmitReply> {
    const held = await find(id);
    if (!held) return deciding.notFound(id);
    if (held.process._readOnly) return { ok: false, admitted: 0, error: PROCESS_READ_ONLY_MESSAGE };
    return deciding.underClaim(held, 'approve', async () => {
      const members = await waitingMembers(held);
      return lookups.scope().land ? land(held, members, finalize) : send(held, members);
    });
  }

  return (id: string, finalize: boolean) =>
    deciding.tracedAs(
      'approveProcessReplay',
      { id, finalize },
      () => approveProcess(id, finalize),
      ({ admitted, unfinished }) => ({ end: 'saved', admitted, unfinished }),
    );
}
