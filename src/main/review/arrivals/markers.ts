// What reviewers on several computers tell each other about a held item: who sent it, who decided on it,
// which folder it was made for. A marker that cannot be read counts as absent.

import path from 'node:path';
import { finiteOrNull, isOneOf, type PlainRecord } from '../../../shared/plain.ts';
import type { MarkerNote, Waiting } from '../../../shared/requests/review.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { type ItemPlace, type MarkerDisk, markerPath, readMarker, writeMarker } from './marker-file.ts';

/**
 * Keeps small records about a held item, one per kind, and one record per owner folder. The
 * writers stamp the clock's time, except for the owner's name. The readers check the fields again,
 * because another computer may have written them, and fall back to null, false or an empty name.
 * Once an item is decided on, clearMarkers takes the other kinds away and leaves the done record
 * to tell the outcome.
 */
const FOLDER_MAX = 1024;
export const OWNER_FILE = 'owner.json';
const NAME_MAX = 80;

export function cleanName(value: unknown): string {
  // Objects, arrays and null all have the type 'object' and give an empty name, so "[object
  // Object]" is never shown as a person.
  const text = typeof value === 'object' ? '' : String(value ?? '');
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
  const oneLine = text.replace(/[\u0000-\u001f\u007f\s]+/g, ' ');
  // Trimmed before the cut, so leading spaces do not use up the 80 characters.
  return oneLine.trim().slice(0, NAME_MAX);
}

export function noteFrom(fields: PlainRecord | undefined, ops: readonly MarkerNote['op'][]): MarkerNote | null {
  // The time and the op decide whether there is a note at all; a missing name only leaves `by`
  // empty.
  const at = finiteOrNull(fields?.at);
  return fields && at !== null && isOneOf(ops, fields.op) ? { op: fields.op, by: cleanName(fields.by), at } : null;
}

export const markWaiting = (disk: MarkerDisk, item: ItemPlace, by: string): Promise<void> =>
  writeMarker(disk, markerPath(item, 'waiting'), { by: cleanName(by), at: disk.clock.now() });

export async function readWaiting(disk: MarkerDisk, item: ItemPlace): Promise<Waiting | null> {
  const { fields } = await readMarker(disk, markerPath(item, 'waiting'));
  const at = finiteOrNull(fields?.at);
  return at === null ? null : { by: cleanName(fields?.by), at };
}

/**
 * The machine tag matters to sweep.ts: the computer that wrote this removes it after seven days,
 * and the others leave a record with a foreign tag alone.
 */
export const recordDone = (
  disk: MarkerDisk,
  item: ItemPlace,
  op: 'approved' | 'discarded',
  by: string,
): Promise<void> =>
  writeMarker(disk, markerPath(item, 'done'), { op, by: cleanName(by), at: disk.clock.now(), machine: disk.machine });

export async function readDone(disk: MarkerDisk, item: ItemPlace): Promise<MarkerNote | null> {
  const { fields } = await readMarker(disk, markerPath(item, 'done'));
  const note = noteFrom(fields, ['approved', 'discarded']);
  const replacedBy = fields?.replacedBy;
  // A replacement counts only for a discard, and only under a valid id other than the item's own.
  // Otherwise the note is still returned, without it.
  return note?.op === 'discarded' && isValidDocId(replacedBy) && replacedBy !== item.id
    ? { ...note, replacedBy }
    : note;
}

export const markHand = (disk: MarkerDisk, item: ItemPlace): Promise<void> =>
  writeMarker(disk, markerPath(item, 'hand'), { hand: true, at: disk.clock.now() });

export const readHand = async (disk: MarkerDisk, item: ItemPlace): Promise<boolean> =>
  (await readMarker(disk, markerPath(item, 'hand'))).fields?.hand === true;

export async function markFolder(disk: MarkerDisk, item: ItemPlace, folder: string): Promise<void> {
  // A longer path is not written at all, since a shortened one would name a different folder.
  if (folder.length <= FOLDER_MAX)
    await writeMarker(disk, markerPath(item, 'folder'), { folder, at: disk.clock.now() });
}

/** Null without a marker; `folder` is null for one that is damaged. */
export async function readFolder(disk: MarkerDisk, item: ItemPlace): Promise<{ folder: string | null } | null> {
  // The last argument is 4 * 1024 + 256 = 4352, derived from FOLDER_MAX so that the two grow
  // together.
  const { state, fields } = await readMarker(disk, markerPath(item, 'folder'), 4 * FOLDER_MAX + 256);
  if (state === 'missing') return null;
  return { folder: typeof fields?.folder === 'string' && fields.folder.length <= FOLDER_MAX ? fields.folder : null };
}

/** Never fails. */
export async function removeMarker({ files, clock }: MarkerDisk, file: string | null, what: string): Promise<void> {
  if (file !== null)
    await retryBusy(() => files.rm(file, { force: true }), { what, target: file, clock }).catch(() => {});
}

/** The done marker stays, so that the others learn what happened. */
export async function clearMarkers(disk: MarkerDisk, item: ItemPlace): Promise<void> {
  // A kind that cannot be removed does not keep the next ones from being tried.
  for (const kind of ['claim', 'waiting', 'hand', 'folder'] as const) {
    await removeMarker(disk, markerPath(item, kind), 'tidying a review note');
  }
}

export const readOwnerName = async (disk: MarkerDisk, dir: string): Promise<string> =>
  cleanName((await readMarker(disk, path.join(dir, OWNER_FILE))).fields?.name);

/** Answers whether it wrote. */
export async function writeOwnerName(disk: MarkerDisk, dir: string, given: string): Promise<boolean> {
  const name = cleanName(given);
  // An empty name never replaces a stored one, and an unchanged name causes no write.
  if (name === '' || name === (await readOwnerName(disk, dir))) return false;
  await writeMarker(disk, path.join(dir, OWNER_FILE), { name });
  return true;
}
