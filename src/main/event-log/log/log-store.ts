// The log on the disk: in the library's hidden folder, a folder for each device and month, a file for each record.
// A device writes only into its own folder, so no two writers ever meet.

import fs from 'node:fs/promises';
import path from 'node:path';
import { isOneOf } from '../../../shared/plain.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import { entriesOrNone, type FolderEntry } from '../../storage/cloud/cloud-entries.ts';
import { nameBehindStub } from '../../storage/library-names.ts';
import { foldersIn, foldersOfStore, readStoredText, refused, type Stored, storeOnce } from '../store-files.ts';
import { isValidDeviceId, UNBELIEVABLE_LC } from './device-clock.ts';
import { type EngineRecord, type ParsedRecord, parseRecord } from './record.ts';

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

/** By the month's folder and the file's name. A record never changes, so nothing in it gets old. */
export type ReadCache = Map<string, Map<string, ParsedRecord>>;

export function shardFor(date = new Date()): string {
  const time = Number.isNaN(date.getTime()) ? new Date() : date;
  return time.toISOString().slice(0, 7).replace('-', '');
}

export async function appendRecord(job: {
  root: string;
  deviceId: string;
  record: EngineRecord;
  now?: Date;
}): Promise<Stored> {
  const { root, deviceId, record, now } = job;
  if (root === '') return refused('no-root');
  if (!isValidDeviceId(deviceId)) return refused('unsafe-device-id');
  if (!record.name || !record.body) return refused('malformed-record');
  if (!RECORD_NAME.test(record.name)) return refused('unsafe-record-name');
  const shard = shardFor(now);
  if (!SHARD_NAME.test(shard)) return refused('bad-shard');
  return storeOnce(root, [LOG_SUBDIR, deviceId, shard], record.name, JSON.stringify(record.body));
}

async function listLog(root: string) {
  const devices = await foldersOfStore(root, LOG_SUBDIR, isValidDeviceId);
  const months = await sideBySide(devices, FILES_AT_ONCE, (device) =>
    foldersIn(device, (name) => SHARD_NAME.test(name)),
  );
  return { devices: devices.map((device) => path.basename(device)), months: months.flat() };
}

/** A large library's month holds tens of thousands of files, and mostly all of them are known by their names. */
async function takeKnown(month: string, log: LogRead, known: ReadonlyMap<string, ParsedRecord>): Promise<boolean> {
  const names = known.size > 0 ? await fs.readdir(month).catch(() => []) : [];
  const found = names.flatMap((name) => known.get(name) ?? []);
  log.records = log.records.concat(found);
  return found.length > 0 && found.length === names.length;
}

async function readMonth(month: string, log: LogRead, cache: ReadCache | undefined): Promise<void> {
  const known = cache?.get(month) ?? new Map<string, ParsedRecord>();
  cache?.set(month, known);
  if (await takeKnown(month, log, known)) return;
  const unread: FolderEntry[] = [];
  for (const entry of await entriesOrNone(month)) {
    if (known.has(entry.name)) continue;
    if (RECORD_NAME.test(entry.name) && !entry.isDirectory()) unread.push(entry);
    else if (RECORD_NAME.test(nameBehindStub(entry.name) ?? '')) {
      log.dropped.push({ name: entry.name, reason: 'not-on-this-disk' });
    }
  }
  log.opened += unread.length;
  await sideBySide(unread, FILES_AT_ONCE, async (entry) => {
    const stored = await readStoredText(month + path.sep + entry.name, entry);
    const read = stored.ok ? parseRecord(entry.name, stored.text) : stored;
    if (!read.ok) return void log.dropped.push({ name: entry.name, reason: read.reason });
    log.records.push(read.record);
    known.set(entry.name, read.record);
  });
}

/** Never fails. */
export async function readLog({ root, cache }: { root: string; cache?: ReadCache }): Promise<LogRead> {
  const { devices, months } = await listLog(root);
  const log: LogRead = { records: [], dropped: [], devices, opened: 0 };
  for (const month of months) await readMonth(month, log, cache);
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

/** The hashes of the records that concern these lineages. */
export function recordsTouchingLineages(records: readonly ParsedRecord[], lineages: Iterable<string>): Set<string> {
  const wanted = new Set<unknown>(lineages);
  const versions = new Set(
    records.flatMap(({ type, subject }) =>
      type === 'version' && wanted.has(subject.lineage_id) ? [subject.version_id] : [],
    ),
  );
  function concerns({ type, subject }: ParsedRecord): boolean {
    if (isOneOf(['version', 'placement'], type)) return wanted.has(subject.lineage_id);
    if (type === 'merge') return wanted.has(subject.keeper_lineage) || wanted.has(subject.consumed_lineage);
    if (type === 'split') {
      return (
        wanted.has(subject.source_lineage) || wanted.has(subject.new_lineage_id) || versions.has(subject.version_id)
      );
    }
    const targets = subject.target_kind === 'lineage' ? wanted : subject.target_kind === 'version' ? versions : null;
    return type === 'tombstone' && targets?.has(subject.target_id) === true;
  }
  const direct = records.filter(concerns);
  const merges = new Set<unknown>(direct.filter(({ type }) => type === 'merge').map(({ hash }) => hash));
  const unmerges = records.filter(({ type, subject }) => type === 'unmerge' && merges.has(subject.merge_record));
  return new Set([...direct, ...unmerges].map(({ hash }) => hash));
}
