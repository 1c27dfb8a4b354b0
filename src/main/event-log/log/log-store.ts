// The log on the disk: in the library's hidden folder, a folder for each device and month, a file for each record.
// A device writes only into its own folder, so no two writers ever meet.

import fs from 'node:fs/promises';
import path from 'node:path';
import { inTurns } from '../../kit/in-turns.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import { entriesOrNone } from '../../storage/cloud/cloud-entries.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { nameBehindStub } from '../../storage/library-names.ts';
import { foldersOfStore, type RefusedStore, refused, type Stored, storeFoldersIn, storeOnce } from '../store-files.ts';
import { isValidDeviceId, UNBELIEVABLE_LC } from './device-clock.ts';
import { type ReadRecord, readRecords, type UnreadFile } from './read-records.ts';
import type { EngineRecord, ParsedRecord } from './record.ts';

export const LOG_SUBDIR = 'log';
export const RECORD_NAME = /^\d{12}-[0-9a-f]{64}\.json$/;
const SHARD_NAME = /^\d{6}$/;

export interface LogRead {
  /** In no particular order. */
  records: ParsedRecord[];
  dropped: { name: string; reason: string }[];
  devices: string[];
  /** How many files were not served from the cache. */
  opened: number;
}

interface ReadMonth {
  records: Map<string, ParsedRecord>;
  /** Files that are no record. A sync client may still bring the rest of one. */
  refused: Map<string, { reason: string; signature: StatSignature | null }>;
}

/** By the month's folder and the file's name. A record never changes, so nothing in it gets old. */
export type ReadCache = Map<string, ReadMonth>;

export interface Reading {
  root: string;
  cache?: ReadCache;
  signal?: AbortSignal;
}

/** A record that was made for a plan has lain in the library meanwhile, where anybody may have changed it. */
export async function appendRecord(root: string, { name, body }: EngineRecord, now = new Date()): Promise<Stored> {
  if (!isValidDeviceId(body.device_id)) return refused('unsafe-device-id');
  if (!RECORD_NAME.test(name)) return refused('unsafe-record-name');
  const shard = now.toISOString().slice(0, 7).replace('-', '');
  return storeOnce(root, [LOG_SUBDIR, body.device_id, shard], name, JSON.stringify(body));
}

async function listLog(root: string) {
  const devices = await foldersOfStore(root, LOG_SUBDIR, isValidDeviceId);
  const months = await sideBySide(devices, FILES_AT_ONCE, (device) =>
    storeFoldersIn(device, (name) => SHARD_NAME.test(name)),
  );
  return { devices: devices.map((device) => path.basename(device)), months: months.flat() };
}

/** A large library's month holds tens of thousands of files, and mostly all of them are known by their names. */
function* sortKnown(names: readonly string[], known: ReadMonth) {
  const sorted = { records: [] as ParsedRecord[], others: [] as string[] };
  for (const name of names) {
    yield;
    const record = known.records.get(name);
    if (record) sorted.records.push(record);
    else sorted.others.push(name);
  }
  return sorted;
}

/** The reason, if the file is still the one that was refused. */
async function refusedBefore(month: string, name: string, known: ReadMonth): Promise<string | null> {
  const before = known.refused.get(name);
  const isSame = before && !signatureChanged(before.signature, await statSignature(month + path.sep + name));
  return isSame ? before.reason : null;
}

/** Answers the files that have to be read. */
async function takeKnown(month: string, log: LogRead, known: ReadMonth): Promise<UnreadFile[]> {
  const names = await fs.readdir(month).catch(() => []);
  const { records, others } = await inTurns(sortKnown(names, known));
  log.records = log.records.concat(records);
  const strange = new Set<string>();
  for (const name of others) {
    const reason = RECORD_NAME.test(nameBehindStub(name) ?? '')
      ? 'not-on-this-disk'
      : await refusedBefore(month, name, known);
    if (reason !== null) log.dropped.push({ name, reason });
    else if (RECORD_NAME.test(name)) strange.add(name);
  }
  if (strange.size === 0) return [];

  const unread: UnreadFile[] = [];
  for (const entry of await entriesOrNone(month)) {
    const { name, cloud } = entry;
    if (strange.has(name) && !entry.isDirectory()) unread.push({ folder: month, name, ...(cloud && { cloud }) });
  }
  return unread;
}

const newMonth = (): ReadMonth => ({ records: new Map(), refused: new Map() });

/** Fails only when it is called off; what was read by then need not be read again. */
export async function readLog({ root, cache = new Map(), signal }: Reading): Promise<LogRead> {
  const { devices, months } = await listLog(root);
  const log: LogRead = { records: [], dropped: [], devices, opened: 0 };
  const unread: UnreadFile[] = [];
  for (const month of months) {
    const known = cache.get(month) ?? newMonth();
    cache.set(month, known);
    unread.push(...(await takeKnown(month, log, known)));
  }

  const strange: Extract<ReadRecord, RefusedStore>[] = [];
  function hear(read: ReadRecord[]): void {
    log.opened += read.length;
    for (const one of read) {
      if (!one.ok) strange.push(one);
      else {
        log.records.push(one.record);
        cache.get(one.folder)?.records.set(one.name, one.record);
      }
    }
  }
  await readRecords(unread, hear, signal);
  for (const { folder, name, reason } of strange) {
    log.dropped.push({ name, reason });
    const signature = await statSignature(folder + path.sep + name);
    cache.get(folder)?.refused.set(name, { reason, signature });
  }
  return log;
}

/** From the names alone. */
export async function maxLcInLog({ root }: { root: string }): Promise<number> {
  let highest = '';
  for (const month of (await listLog(root)).months) {
    // The names come in their order, which is that of the clock.
    for (const name of (await fs.readdir(month).catch(() => [])).reverse()) {
      if (name > highest && RECORD_NAME.test(name) && Number(name.slice(0, 12)) < UNBELIEVABLE_LC) highest = name;
    }
  }
  return Number(highest.slice(0, 12));
}
