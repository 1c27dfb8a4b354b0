// Tidies what crashes and old decisions left in an owner folder. A computer removes only what it can be sure of.

import path from 'node:path';
import { errorCode } from '../../../shared/errors.ts';
import { finiteOrNull } from '../../../shared/plain.ts';
import { isSafeFileStem } from '../../kit/safe-names.ts';
import { placeNew } from '../../kit/write-file.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { parseConflictName } from '../../storage/cloud/conflict-names.ts';
import { nameBehindStub, OSTREL_EXT, PROCESS_EXT } from '../../storage/library-names.ts';
import type { Area } from '../surroundings.ts';
import { CLAIM_TTL_MS } from './claim.ts';
import { isCopyToken } from './held-sops.ts';
import { type MarkerDisk, readMarker } from './marker-file.ts';

const DAY_MS = 24 * 60 * 60_000;
export const DONE_KEPT_MS = 7 * DAY_MS;
const OTHERS_DISCARD_TTL_MS = DAY_MS;
const UNTAGGED_KEPT_MS = 30 * DAY_MS;

/** Older releases wrote neither tag nor time. */
const DISCARDING_NAME = /^(?<stem>.+)\.ostrel\.discarding(?:\.m(?<tag>[0-9a-f]{8})\.(?<at>\d{10,16}))?$/;
const MARKER_NAME = /^(?<id>.+?)\.(?<kind>claim|done\.json)$/;
const ITEM_NOTE_NAME = /^(?<id>.+?)\.(?:waiting|hand|folder)\.json$/;

type Sweeping = MarkerDisk & Pick<Area, 'trash'>;

/** When the item is back by itself, what was set aside ends where it was on its way to. */
async function endDiscardWhenOld(
  { files, clock, machine, trash }: Sweeping,
  dir: string,
  name: string,
): Promise<boolean> {
  const { stem, tag, at } = DISCARDING_NAME.exec(name)?.groups ?? {};
  if (!isSafeFileStem(stem)) return false;
  const [aside, held] = [path.join(dir, name), path.join(dir, stem + OSTREL_EXT)];
  const found = await files.lstat(aside);
  const age = Math.abs(clock.now() - (at ? Number(at) : found.mtimeMs));
  const isOld = age > (tag === machine ? CLAIM_TTL_MS : OTHERS_DISCARD_TTL_MS);
  if (!found.isFile() || !isOld) return false;
  await placeNew(aside, held, files).catch((error: unknown) => {
    if (errorCode(error) !== 'EEXIST') throw error;
    return trash(aside);
  });
  return true;
}

/** Two people's notes on one item meet, and the sync client keeps the loser under another name. */
function nameOfOriginal(name: string): string {
  const { name: stem, ext } = path.parse(name);
  return (parseConflictName(stem)?.base ?? stem) + ext;
}

async function removeWhenOld(disk: MarkerDisk, dir: string, name: string): Promise<boolean> {
  const { id, kind } = MARKER_NAME.exec(nameOfOriginal(name))?.groups ?? {};
  if (!isValidDocId(id)) return false;
  const file = path.join(dir, name);
  const read = await readMarker(disk, file);
  const tag = read.fields?.machine;
  if (read.state === 'missing' || (typeof tag === 'string' && tag !== disk.machine)) return false;

  const at = read.state === 'empty' ? read.mtimeMs : finiteOrNull(read.fields?.at);
  const isUntagged = read.state === 'read' && typeof tag !== 'string';
  const ownLifetime = kind === 'claim' ? CLAIM_TTL_MS : DONE_KEPT_MS;
  if (at !== null && disk.clock.now() - at <= (isUntagged ? UNTAGGED_KEPT_MS : ownLifetime)) return false;
  await disk.files.rm(file);
  return true;
}

/** An item is also there while it is only in the cloud, or set aside for a discard. */
function itemBehind(name: string): string {
  const own = nameBehindStub(name) ?? name;
  const aside = DISCARDING_NAME.exec(own)?.groups;
  return aside ? aside.stem + OSTREL_EXT : own;
}

/**
 * What a colleague noted on an item after it had left. A note may also come before its item, and on a computer that has
 * just joined, old ones do: what counts is how long it has lain here.
 */
async function removeWhenAlone(disk: MarkerDisk, dir: string, name: string, items: Set<string>): Promise<boolean> {
  const id = ITEM_NOTE_NAME.exec(nameOfOriginal(name))?.groups?.id;
  const hasItem = [OSTREL_EXT, PROCESS_EXT].some((ending) => items.has(id + ending));
  if (!isValidDocId(id) || hasItem || isCopyToken(id)) return false;
  const file = path.join(dir, name);
  const at = finiteOrNull((await readMarker(disk, file)).fields?.at);
  if (at === null) return false;
  const { ctimeMs } = await disk.files.lstat(file);
  if (disk.clock.now() - Math.max(at, ctimeMs) <= UNTAGGED_KEPT_MS) return false;
  await disk.files.rm(file);
  return true;
}

/** Answers how many discards were ended and markers removed. Never fails. */
export async function sweepMarkers(disk: Sweeping, dir: string): Promise<number> {
  let swept = 0;
  const names = await disk.files.readdir(dir).catch(() => []);
  const items = new Set(names.map(itemBehind));
  const sweepOne = async (name: string) =>
    DISCARDING_NAME.test(name)
      ? endDiscardWhenOld(disk, dir, name)
      : (await removeWhenOld(disk, dir, name)) || removeWhenAlone(disk, dir, name, items);
  for (const name of names) if (await sweepOne(name).catch(() => false)) swept++;
  return swept;
}
