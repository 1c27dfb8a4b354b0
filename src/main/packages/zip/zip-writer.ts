// Writes a plain ZIP archive from entries that are already compressed, wherever their bytes come from.
// The same entries always give the same bytes. The package limits keep it clear of ZIP64.

import type { FileHandle } from 'node:fs/promises';
import { promisify } from 'node:util';
import { deflateRaw } from 'node:zlib';
import { sideBySide } from '../../kit/side-by-side.ts';
import { checksum, DEFLATED, type EntryFacts, RECORD, SIGNATURE, type ZipEntry } from './zip-format.ts';

/** Either with its compressed bytes, or with the entry of another archive that holds them. */
export type EntryToWrite = EntryFacts & ({ packed: Buffer } | { carriedFrom: ZipEntry });

export interface ZipPlan {
  entries: (EntryToWrite & ZipEntry)[];
  directoryAt: number;
  /** Of the whole file. */
  length: number;
}

const LEVEL = 6;
const WRITES_AT_ONCE = 3;
const EARLY_FLUSH = Object.freeze({ fromBytes: 4 * 2 ** 20, share: 0.2 });
const HEADER_ROOM = 1024;
const FORMAT_VERSION = 20;
const NAMES_ARE_UTF8 = 0x800;
const FIRST_OF_JANUARY_1980 = 0x21;

const deflateElsewhere = promisify(deflateRaw);

export async function packEntry(name: string, bytes: Buffer): Promise<EntryToWrite> {
  // A chunk that holds the whole result, even of bytes that do not shrink, is never copied.
  const options = { level: LEVEL, chunkSize: Math.ceil(bytes.length * 1.001) + 1024 };
  const [packed, crc] = await Promise.all([deflateElsewhere(bytes, options), checksum(bytes)]);
  return { name, method: DEFLATED, crc, size: bytes.length, packedSize: packed.length, packed };
}

export const carryEntry = (from: ZipEntry, name = from.name): EntryToWrite => ({ ...from, name, carriedFrom: from });

export function planZip(given: readonly EntryToWrite[]): ZipPlan {
  let at = 0;
  let directoryBytes = 0;
  const entries = given.map((entry) => {
    const offset = at;
    const nameBytes = Buffer.byteLength(entry.name);
    at += RECORD.local + nameBytes + entry.packedSize;
    directoryBytes += RECORD.central + nameBytes;
    return { ...entry, offset };
  });
  return { entries, directoryAt: at, length: at + directoryBytes + RECORD.end };
}

export async function writeZip(
  file: FileHandle,
  plan: ZipPlan,
  readCarried: (entry: ZipEntry, into: Buffer) => Promise<Buffer>,
): Promise<void> {
  // Carried entries take turns in a few buffers: fresh memory for each costs more than copying it.
  const carried = plan.entries.filter((entry) => 'carriedFrom' in entry);
  const room = HEADER_ROOM + Math.max(0, ...carried.map((entry) => entry.packedSize));
  const spare: Buffer[] = [];

  async function writeEntry(entry: ZipPlan['entries'][number]): Promise<void> {
    if ('packed' in entry) return writeAt(file, entry.offset, [localHeader(entry), entry.packed]);
    const buffer = spare.pop() ?? Buffer.allocUnsafe(room);
    await writeAt(file, entry.offset, [localHeader(entry), await readCarried(entry.carriedFrom, buffer)]);
    spare.push(buffer);
  }
  const writeEntries = (entries: ZipPlan['entries']) => sideBySide(entries, WRITES_AT_ONCE, writeEntry);

  // The disk takes in the beginning of a large file while the rest is copied, which shortens the final flush.
  const early = plan.length < EARLY_FLUSH.fromBytes ? 0 : Math.ceil(plan.entries.length * EARLY_FLUSH.share);
  await writeEntries(plan.entries.slice(0, early));
  const outcomes = await Promise.allSettled([early > 0 && file.datasync(), writeEntries(plan.entries.slice(early))]);
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
  await writeAt(file, plan.directoryAt, [Buffer.concat([...plan.entries.map(centralHeader), endRecord(plan)])]);
}

/** A disk that fills up takes a part without complaint; only the next write says why. */
async function writeAt(file: FileHandle, position: number, pieces: Buffer[]): Promise<void> {
  const { bytesWritten } = await file.writev(pieces, position);
  if (bytesWritten === pieces.reduce((sum, piece) => sum + piece.length, 0)) return;
  if (bytesWritten === 0) throw new Error('The disk took none of the bytes.');
  await writeAt(file, position + bytesWritten, [Buffer.concat(pieces).subarray(bytesWritten)]);
}

/** A header with the fields that both kinds share, which begin at `at`, and the name at its end. */
function header(signature: number, fixedBytes: number, at: number, entry: EntryFacts): Buffer {
  const nameBytes = Buffer.byteLength(entry.name);
  const bytes = Buffer.alloc(fixedBytes + nameBytes);
  bytes.writeUInt32LE(signature, 0);
  bytes.writeUInt16LE(FORMAT_VERSION, at);
  bytes.writeUInt16LE(NAMES_ARE_UTF8, at + 2);
  bytes.writeUInt16LE(entry.method, at + 4);
  bytes.writeUInt16LE(FIRST_OF_JANUARY_1980, at + 8);
  bytes.writeUInt32LE(entry.crc, at + 10);
  bytes.writeUInt32LE(entry.packedSize, at + 14);
  bytes.writeUInt32LE(entry.size, at + 18);
  bytes.writeUInt16LE(nameBytes, at + 22);
  bytes.write(entry.name, fixedBytes);
  return bytes;
}

const localHeader = (entry: EntryFacts) => header(SIGNATURE.local, RECORD.local, 4, entry);

function centralHeader(entry: ZipEntry): Buffer {
  const bytes = header(SIGNATURE.central, RECORD.central, 6, entry);
  bytes.writeUInt16LE(FORMAT_VERSION, 4);
  bytes.writeUInt32LE(entry.offset, 42);
  return bytes;
}

function endRecord({ entries, directoryAt, length }: ZipPlan): Buffer {
  const bytes = Buffer.alloc(RECORD.end);
  bytes.writeUInt32LE(SIGNATURE.end, 0);
  bytes.writeUInt16LE(entries.length, 8);
  bytes.writeUInt16LE(entries.length, 10);
  bytes.writeUInt32LE(length - RECORD.end - directoryAt, 12);
  bytes.writeUInt32LE(directoryAt, 16);
  return bytes;
}
