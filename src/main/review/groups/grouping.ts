// How a process comes into Review: made by hand, or as a group of held SOPs that belong together.

import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import type { Process } from '../../../shared/process.ts';
import { failure } from '../../../shared/reply.ts';
import type { ReplyOf } from '../../../shared/requests/declared.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { profileText } from '../../packages/text-cleaners.ts';
import { createProcess, makeStep } from '../../processes/process-format.ts';
import { manifestOrNull, nowIso } from '../../versions/store.ts';
import { lineageOfHeld } from '../arrivals/held-sops.ts';
import type { ItemPlace } from '../arrivals/marker-file.ts';
import { clearMarkers, markFolder, markHand, readFolder } from '../arrivals/markers.ts';
import { heldChangeKind } from '../changes/change-record.ts';
import type { Lookups } from '../lookups.ts';
import type { ReviewSurroundings } from '../surroundings.ts';
import { dropFromHeldProcesses, readHeldProcess, removeHeldProcess, writeHeldProcess } from './held-processes.ts';

export interface DraftGroup {
  title: string;
  /** Held SOPs, in their order. */
  memberIds: string[];
  /** A held process that this one takes the place of. */
  replace?: string | null;
  author?: string;
  department?: string;
  /** By default the first member's. */
  folderRel?: string | null;
}

/**
 * Counted after repeated ids are removed.
 */
const MAX_MEMBERS = 50;
const TITLE_MAX = 120;
const ONLY_NEW = 'Only new SOPs can be grouped.';
const COPY_OF_MEMBER = 'An SOP can’t be grouped with its own copy. Choose one of the two.';

/**
 * The day in British order and local time, such as "Working session — 5 Mar 2024".
 */
const sessionTitle = (ms: number) =>
  `Working session — ${new Date(ms).toLocaleDateString('en-GB', { day: 'numeric', month: 'short', year: 'numeric' })}`;

export function createGrouping({ area }: ReviewSurroundings, lookups: Lookups) {
  // Has two ways to come up short, and `group` tells them apart: no member at all when nothing is
  // held under the id, and a null manifest when the package cannot be read.
  async function memberOf(id: string) {
    const held = await lookups.heldFor(id);
    return held && { ...held, manifest: await manifestOrNull(area(), held.file) };
  }

  /** Its notes come first, so that no computer ever sees the process without them. */
  async function place(item: ItemPlace, process: Process, { folder, hand }: { folder: string | null; hand?: true }) {
    // A note that cannot be written does not stop the process from being held.
    if (hand) await markHand(area(), item).catch(() => {});
    if (folder !== null) await markFolder(area(), item, folder).catch(() => {});
    const written = await writeHeldProcess(area(), item.dir, process, { createOnly: true });
    // Nothing was written, so the notes made just before would belong to no process.
    if (!written.ok) await clearMarkers(area(), item);
    return written;
  }

  /**
   * Written beside its members; when they have several makers, into one's own folder, for it tells all their titles.
   * Null when fewer than two of them still wait; throws when it cannot be written.
   */
  async function writeGroup({ memberIds, folderRel, ...fields }: Omit<DraftGroup, 'replace'>) {
    const now = nowIso(area());
    // Members that are gone, unreadable or without a valid lineage id drop out here; the others
    // keep the order of memberIds. Of three ids with one gone, two steps remain and the group is
    // still made.
    const members = (await Promise.all(memberIds.map(memberOf))).flatMap((member) =>
      member?.manifest && isValidDocId(member.manifest.lineage_id)
        ? { ...member, step: makeStep(member.manifest, { now }) }
        : [],
    );
    const [first] = members;
    if (!first || members.length < 2) return null;

    const process = createProcess({ ...fields, steps: members.map(({ step }) => step) }, { now });
    // A given folder wins, even an empty string. Without one, the note of the first member is
    // read.
    const recorded = typeof folderRel === 'string' ? { folder: folderRel } : await readFolder(area(), first);
    const dir = members.every((member) => member.dir === first.dir) ? first.dir : await lookups.ownDir();
    if (dir === null) throw new Error('The process could not be held for review.');
    // Three cases: a recorded folder is passed on, a record without a folder becomes '', and no
    // record at all stays null, for which `place` writes no folder note.
    const written = await place({ dir, id: process.id }, process, { folder: recorded?.folder ?? (recorded && '') });
    if (!written.ok) throw new Error(written.error);
    return { id: process.id, title: process.title };
  }

  async function holdArrivalsProcess({ replace, ...wanted }: DraftGroup) {
    // The new process is written before the old one goes to the Trash. If the writing throws, the
    // old one is still there.
    const made = await writeGroup(wanted);
    const replaced = replace && (await readHeldProcess(area(), lookups.visibleKeys(), replace));
    if (replaced) await removeHeldProcess(area(), replaced, area().trash);
    return made;
  }

  async function group(request: unknown): Promise<ReplyOf<'arrivals-process-group'>> {
    const { ids: given, title, author, department } = fieldsOf(request);
    // Repeats are removed before counting, so the same id sent twice is one SOP and is refused as
    // too few.
    const ids = [...new Set(listOf(given))];
    if (ids.length < 2 || ids.length > MAX_MEMBERS || !ids.every(isValidDocId))
      return failure('Choose two or more SOPs to group.');

    const members: { id: string; lineageId: string; madeMs: number }[] = [];
    // One after the other and not side by side, so the first unfit id in the request decides which
    // message is given.
    for (const id of ids) {
      const member = await memberOf(id);
      if (!member && (await lookups.proposalPathFor(id))) return failure(ONLY_NEW);
      if (!member) return failure('One of those SOPs is no longer waiting for review.');
      const { manifest } = member;
      if (!manifest) return failure('One of those SOPs could not be read.');
      if (heldChangeKind(manifest)) return failure(ONLY_NEW);
      // A missing or unreadable date becomes 0 instead of NaN, which would upset the sorting. Such
      // a member comes first.
      members.push({ id, lineageId: lineageOfHeld(manifest), madeMs: Date.parse(textOr(manifest.created_at)) || 0 });
    }
    const lineageIds = [...new Set(members.map(({ lineageId }) => lineageId))];
    // Two held packages of one lineage are an SOP and its copy: three members with only two
    // lineages are refused.
    if (lineageIds.length < members.length) return failure(COPY_OF_MEMBER);
    // Oldest first. This order becomes the order of the steps, and the first member also dates the
    // default title.
    members.sort((a, b) => a.madeMs - b.madeMs);

    const typed = textOr(title).replace(/\s+/g, ' ').trim().slice(0, TITLE_MAX);
    const made = await writeGroup({
      title: typed || sessionTitle(members[0]?.madeMs || area().clock.now()),
      memberIds: members.map(({ id }) => id),
      author: profileText(author),
      department: profileText(department),
    });
    // Only after the group is written, so a failed writing leaves the SOPs in the groups they were
    // in. The new id goes along because this group has the same members.
    if (made) await dropFromHeldProcesses(area(), lookups.visibleKeys(), lineageIds, made.id);
    return made ? { ok: true, ...made } : failure('The SOPs could not be grouped.');
  }

  // Holds a process made by hand in one's own folder, and marks it as such, unlike a group.
  async function holdNewProcess(process: Process, folderRel: string): Promise<ReplyOf<'process-save'>> {
    const { id, title } = process;
    const dir = await lookups.ownDir();
    if (dir === null) return failure('The process could not be held for review.');
    const written = await place({ dir, id }, process, { folder: folderRel, hand: true });
    if (!written.ok) return written;
    // Done last, once there is something in the folder; a failed writing returns above without it.
    await lookups.nameOwner(dir);
    return { ok: true, id, title, held: true };
  }

  return { holdArrivalsProcess, group, holdNewProcess };
}
