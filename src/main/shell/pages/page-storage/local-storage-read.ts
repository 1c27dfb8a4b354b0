// What an origin keeps in the browser's page storage, read straight from its database, which may be open meanwhile.
// The manifest is not consulted: every log and table counts, and the highest sequence number wins.

import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { lstatOrNull } from '../../../kit/path-confine.ts';
import { newBudget } from './byte-cursor.ts';
import { readLog, readTable, type StoredRecord } from './leveldb.ts';

const LIMIT = Object.freeze({ files: 64, fileBytes: 8 * 2 ** 20, allBytes: 64 * 2 ** 20 });

export type StorageEntry = [name: string, value: string];

export function decodeString(bytes: Buffer): string | null {
  if (bytes[0] === 1) return bytes.toString('latin1', 1);
  return bytes[0] === 0 && bytes.length % 2 === 1 ? bytes.toString('utf16le', 1) : null;
}

function orNone<Item>(read: () => Item[]): Item[] {
  try {
    return read();
  } catch {
    return [];
  }
}

function* recordsIn(folder: string): Generator<StoredRecord> {
  const numberOf = (name: string) => Number(/^(\d+)\./.exec(name)?.[1] ?? -1);
  const names = orNone(() => readdirSync(folder)).filter((name) => /\.(log|ldb|sst)$/.test(name));
  const budget = newBudget();
  let bytesLeft = LIMIT.allBytes;
  for (const name of names.sort((a, b) => numberOf(b) - numberOf(a)).slice(0, LIMIT.files)) {
    const file = path.join(folder, name);
    const found = lstatOrNull(file);
    if (!found?.isFile() || found.size > Math.min(LIMIT.fileBytes, bytesLeft)) continue;
    bytesLeft -= found.size;
    yield* orNone(() => (name.endsWith('.log') ? readLog : readTable)(readFileSync(file), budget));
  }
}

/** Sorted by name. Never throws: what cannot be read is left out. */
export function readOriginStorage(profileFolder: string, origin: string): StorageEntry[] {
  const prefix = Buffer.from(`_${origin}\0`);
  const newest = new Map<string, StoredRecord>();
  for (const record of recordsIn(path.join(profileFolder, 'Local Storage', 'leveldb'))) {
    if (!record.key.subarray(0, prefix.length).equals(prefix)) continue;
    const key = record.key.toString('latin1');
    if (record.seq >= (newest.get(key)?.seq ?? 0n)) newest.set(key, record);
  }
  const entries = [...newest.values()].flatMap(({ key, value }): StorageEntry[] => {
    const [name, text] = [decodeString(key.subarray(prefix.length)), value && decodeString(value)];
    return name === null || text === null ? [] : [[name, text]];
  });
  return entries.sort(([a], [b]) => Number(a > b) - Number(a < b));
}
