// What each card of the hall says and offers, and which SOPs stand together as a process.

import { counted } from '../../../shared/counted.ts';
import { replaceInvisible } from '../../../shared/invisible.ts';
import { shownTitle } from '../../../shared/manifest.ts';
import type { ArrivalItem, ArrivalProcessItem, HeldFolder } from '../../../shared/requests/review.ts';

/**
 * Without `createSop` a card can only be opened. `land` decides whether approving puts an item
 * into the library or sends it on for approval.
 */
export interface ArrivalCaps {
  createSop: boolean;
  land: boolean;
}

export interface ArrivalGroup extends Omit<ArrivalProcessItem, 'members' | 'memberIds'> {
  /** Its SOPs that wait here: whoever decides on the process decides on all of them. */
  members: ArrivalItem[];
  /** Those that a search leaves to be shown. */
  found: ArrivalItem[];
  /** How many it lists. */
  total: number;
}

/**
 * Taken from the function's result, so a field added there reaches the users of this type without
 * a second declaration.
 */
export type ArrivalCardModel = ReturnType<typeof arrivalCardModel>;
export type CardAction = 'open' | 'approve' | 'discard' | 'pull-out' | 'ungroup';

export const CARD_SHEETS = 3;
export const WAITING_LABEL = 'Waiting for approval';
const SEGMENT_MAX = 60;
const DAY = { day: 'numeric', month: 'short' } as const;
/**
 * `h23` keeps midnight at 00:00 whatever clock the locale prefers.
 */
const TIME = { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' } as const;

export const approveLabel = (land: boolean): string => (land ? 'Approve' : 'Send for approval');

export function arrivalByline(
  { mine, madeBy, createdAt }: Pick<ArrivalItem, 'mine' | 'madeBy' | 'createdAt'>,
  { locale = 'en-GB', dateOnly = false } = {},
): string {
  // A missing or unreadable date becomes an invalid `Date`, whose time is `NaN`, and the byline
  // then shows the maker alone. The time is given in the zone of the user's machine.
  const made = new Date(createdAt ?? '');
  const format = dateOnly ? ({ ...DAY, year: 'numeric' } as const) : { ...DAY, ...TIME };
  const when = Number.isNaN(made.getTime()) ? '' : made.toLocaleString(locale, format);
  return [mine ? 'You' : madeBy.trim(), when].filter(Boolean).join(' · ');
}

export function arrivalChangeLabel({ kind, version, restore }: ArrivalItem) {
  // No kind means a new SOP, so there is no change to label.
  if (!kind) return null;
  if (kind === 'edit') {
    const what = `An edit of an SOP in your library${version ? ` (version ${version})` : ''}`;
    return { kind, text: 'Edit', title: `${what}. Approving it changes that SOP; its version stays the same.` };
  }
  // The trim removes the blank that stays behind when a new version has no number.
  const text = restore ? `Restore${version ? ` as ${version}` : ''}` : `New version ${version ?? ''}`.trim();
  const what = restore
    ? 'An earlier version of an SOP in your library, brought back as a new version.'
    : 'A new version of an SOP in your library.';
  return { kind, text, title: `${what} Approving it makes this the current version.` };
}

export function cleanFolderPath(rel: string): string {
  // Invisible characters go before the trim and empty segments after it, so a segment made of
  // nothing visible disappears instead of leaving a double slash.
  const segments = rel.split('/').map((segment) => replaceInvisible(segment, '').trim());
  // The ellipsis counts towards the limit: 60 characters stay whole, 61 become 59 and “…”.
  const cut = (name: string) => (name.length > SEGMENT_MAX ? `${name.slice(0, SEGMENT_MAX - 1)}…` : name);
  return segments.filter(Boolean).map(cut).join('/');
}

function folderTexts(folder: HeldFolder | undefined) {
  const toTop = 'It will go to the top of the library.';
  // This case is answered first because it shows no path, only that the folder can't be used.
  if (folder?.state === 'invalid')
    return { folderLine: '', folderNote: `The folder it was made for can’t be used. ${toTop}` };
  // A path with nothing visible in it yields neither text, as there would be no folder name to
  // show.
  const path = cleanFolderPath(folder?.rel ?? '');
  return {
    folderLine: path && folder?.state === 'ok' ? `Goes to: ${path}` : '',
    folderNote: path && folder?.state === 'gone' ? `Its folder “${path}” is gone. ${toTop}` : '',
  };
}

/** Whoever may not land sends an item for approval once. */
export const mayApprove = ({ waiting }: Pick<ArrivalItem, 'waiting'>, caps: ArrivalCaps): boolean =>
  caps.createSop && (caps.land || !waiting);

/**
 * `more` comes last and is dropped, like approve and discard, for a user who may not create SOPs.
 */
function actionsFor(item: Pick<ArrivalItem, 'waiting'>, caps: ArrivalCaps, more: CardAction[]): CardAction[] {
  if (!caps.createSop) return ['open'];
  return ['open', ...(mayApprove(item, caps) ? (['approve'] as const) : []), 'discard', ...more];
}

function statusOf({ waiting, review, updatedAt }: ArrivalItem, readAt: string | undefined): string {
  // The order matters: waiting outranks all else, and the draft's own review flag counts only
  // until the user has read it. After that, an `updatedAt` other than the one read means that the
  // text has changed since.
  if (waiting) return WAITING_LABEL;
  if (readAt !== undefined) return readAt === updatedAt ? 'Reviewed' : 'Changed since you read it';
  return review ? 'Check this one' : 'Needs review';
}

export function arrivalCardModel(
  item: ArrivalItem,
  {
    caps,
    readAt,
    busy = false,
    inProcess = false,
    blurred = false,
  }: {
    caps: ArrivalCaps;
    /** The `updatedAt` of the text that the user has read. */
    readAt?: string;
  } & Partial<Record<'busy' | 'inProcess' | 'blurred', boolean>>,
) {
  // The first test keeps an unread item from counting as reviewed should its `updatedAt` be
  // undefined too.
  const reviewed = readAt !== undefined && readAt === item.updatedAt;
  // A change applies to an SOP that already has its place, so its folder is left out and both
  // folder texts stay empty, even when that folder is invalid. A review with a blank notice still
  // gets a sentence, so the card never flags a draft without words.
  return {
    id: item.id,
    summary: item.summary,
    busy,
    blurred,
    waiting: item.waiting !== undefined,
    reviewed,
    wasRead: readAt !== undefined,
    ...folderTexts(item.kind ? undefined : item.folder),
    title: shownTitle(item.title),
    change: arrivalChangeLabel(item),
    stepLabel: counted(item.stepCount, 'step'),
    statusLabel: statusOf(item, readAt),
    byline: arrivalByline(item),
    notice: item.review ? item.review.notice.trim() || 'This draft needs a closer look.' : '',
    copyLabel: item.copy ? item.copyLabel?.trim() || 'Copy' : '',
    actions: actionsFor(item, caps, inProcess ? ['pull-out'] : []),
    approveLabel: approveLabel(caps.land),
  };
}

export function groupArrivals(items: ArrivalItem[], processes: ArrivalProcessItem[]) {
  const byId = new Map(items.map((item) => [item.id, item]));
  const groups = processes.map(({ memberIds, members: listed, ...process }): ArrivalGroup => {
    // The set drops an id listed twice, and `flatMap` drops ids that are not waiting here. What is
    // left keeps the order of the process, not that of `items`.
    const members = [...new Set(memberIds)].flatMap((id) => byId.get(id) ?? []);
    const title = process.title || 'Working session';
    // A listed count of zero falls back to the members found. With 5 listed and 2 found, the total
    // stays 5.
    return { ...process, title, members, found: members, total: listed || members.length };
  });
  // Items are compared as objects, which works because `byId` hands out the very objects in
  // `items`. An SOP named by two processes stands in both groups and never alone.
  const taken = new Set(groups.flatMap(({ members }) => members));
  return { groups, standalone: items.filter((item) => !taken.has(item)) };
}

/** An SOP matches when its title holds every word. While there are words, a process shows only for a matching member. */
export function searchArrivals(items: ArrivalItem[], processes: ArrivalProcessItem[], search: string) {
  // A blank search leaves no words; `every` then holds for each item and all groups stay.
  const words = search.toLowerCase().split(/\s+/).filter(Boolean);
  const matches = ({ title }: ArrivalItem) => words.every((word) => title.toLowerCase().includes(word));
  // Grouping comes before the search, so a matching member shows inside its process and not on its
  // own. `members` stays whole while `found` shrinks, as a decision on the process still covers
  // the SOPs that the search hides.
  const { groups, standalone } = groupArrivals(items, processes);
  return {
    standalone: standalone.filter(matches),
    groups: groups
      .map((group) => ({ ...group, found: group.members.filter(matches) }))
      .filter(({ found }) => words.length === 0 || found.length > 0),
  };
}

export function processDraftModel(
  group: ArrivalGroup,
  { caps, busy = false, open = false }: { caps: ArrivalCaps; busy?: boolean; open?: boolean },
) {
  const { id, title, members, found, total, waiting } = group;
  // With no member waiting here, the titles that the process itself carries stand in.
  const titles = members.length > 0 ? found.map((member) => shownTitle(member.title)) : group.titles;
  const isPartlyHere = members.length > 0 && members.length < total;
  // Five titles give three sheets and `more` 2. `ungroup` needs an open card with members waiting
  // here, as otherwise there is nothing to take apart.
  return {
    id,
    title,
    busy,
    open,
    waiting: waiting !== undefined,
    ...folderTexts(group.folder),
    countLabel: counted(total, 'SOP') + (isPartlyHere ? ` · ${members.length} waiting here` : ''),
    titles: titles.slice(0, CARD_SHEETS),
    more: Math.max(titles.length - CARD_SHEETS, 0),
    byline: arrivalByline(group, { dateOnly: true }),
    statusLabel: waiting ? WAITING_LABEL : '',
    actions: actionsFor(group, caps, open && members.length > 0 ? ['ungroup'] : []),
    openLabel: open ? 'Close' : 'Open',
    approveLabel: approveLabel(caps.land),
  };
}
