// Reads a ZIP archive by position, never whole, and believes none of its numbers: an entry that
// unpacks to anything but its declared size and checksum fails, and unpacking stops at that size.

import { promisify } from 'node:util';
import { inflateRaw, inflateRawSync } from 'node:zlib';
import { codedError, errorCode, errorMessage } from '../../../shared/errors.ts';
import { damagedFile, tooLarge } from '../package-limits.ts';
import { checksum, DEFLATED, lastSignature, RECORD, SIGNATURE, STORED, type ZipEntry } from './zip-format.ts';
import { zipWouldLoop } from './zip-loop.ts';

export interface ByteSource {
  size: number;
  /** Fewer bytes only where the data ends. They may be put `into` a buffer that is large enough. */
  read(position: number, length: number, into?: Buffer): Promise<Buffer>;
}

export interface ZipArchive {
  /** Without folder entries, in the archive's order. */
  entries: ZipEntry[];
  /** The entry's bytes as they lie in the archive. They may be put `into` a buffer that also has room for a header. */
  packed(entry: ZipEntry, into?: Buffer): Promise<Buffer>;
  unpacked(entry: ZipEntry): Promise<Buffer>;
}

const TUNING = Object.freeze({
  /** Our packages end with manifest, directory and end record: this first read usually holds all three. */
  firstLook: 16 * 1024,
  /** The longest comment, and the end records before it. */
  secondLook: 66 * 1024,
  /** Room for the most entries allowed, each with a long name. */
  maxDirectoryBytes: 4 * 2 ** 20,
  /** Below this, handing the work to another thread costs more than doing it. */
  unpackHereBytes: 128 * 1024,
});

const inflateElsewhere = promisify(inflateRaw);

/** What a file that is only half synced looks like, too; `isZipStructureError` knows these words. */
const corrupted = (why: string) => codedError('EZIPSTRUCTURE', `Corrupted zip: ${why}`);

export async function readZip(source: ByteSource): Promise<ZipArchive> {
  const tail = await readTail(source);
  if (zipWouldLoop(tail.bytes, tail.startsAt)) throw damagedFile('zip64-loop');

  async function read(position: number, length: number, into?: Buffer): Promise<Buffer> {
    if (position < 0 || position + length > source.size) throw corrupted('end of data reached');
    if (position >= tail.startsAt) return tail.bytes.subarray(position - tail.startsAt).subarray(0, length);
    return readExactly(source, position, length, into);
  }

  const { size, offset } = await locateDirectory(tail.bytes, tail.endAt, read);
  if (size > TUNING.maxDirectoryBytes) throw damagedFile('directory-too-large');
  const entries = parseDirectory(await read(offset, size));
  // Entries that share their bytes could make a small file cost endless reading.
  if (entries.reduce((sum, entry) => sum + entry.packedSize, 0) > source.size) throw damagedFile('entries-overlap');

  async function packed(entry: ZipEntry, into?: Buffer): Promise<Buffer> {
    // Right for every header without extra fields, which saves a second read.
    const likelyStart = RECORD.local + Buffer.byteLength(entry.name);
    const bytes = await read(entry.offset, likelyStart + entry.packedSize, into);
    if (bytes.readUInt32LE(0) !== SIGNATURE.local) throw corrupted(`unexpected signature before ${entry.name}`);
    const start = RECORD.local + bytes.readUInt16LE(26) + bytes.readUInt16LE(28);
    return start === likelyStart ? bytes.subarray(start) : read(entry.offset + start, entry.packedSize);
  }

  async function unpacked(entry: ZipEntry): Promise<Buffer> {
    const bytes = await inflateEntry(entry, await packed(entry));
    if (bytes.length !== entry.size) throw corrupted(`${entry.name} is not of its declared size`);
    if ((await checksum(bytes)) !== entry.crc) throw corrupted(`incorrect data check of ${entry.name}`);
    return bytes;
  }

  return { entries, packed, unpacked };
}

async function readExactly(source: ByteSource, position: number, length: number, into?: Buffer): Promise<Buffer> {
  const bytes = await source.read(position, length, into);
  if (bytes.length < length) throw corrupted('end of data reached');
  return bytes;
}

async function readTail(source: ByteSource) {
  for (const wanted of [TUNING.firstLook, TUNING.secondLook]) {
    const startsAt = Math.max(0, source.size - wanted);
    const bytes = await readExactly(source, startsAt, source.size - startsAt);
    const endAt = lastSignature(bytes, SIGNATURE.end, bytes.length - RECORD.end);
    if (endAt >= 0) return { bytes, startsAt, endAt };
  }
  throw corrupted("can't find end of central directory");
}

const wideAt = (bytes: Buffer, at: number) => Number(bytes.readBigUInt64LE(at));

async function locateDirectory(tail: Buffer, endAt: number, read: ByteSource['read']) {
  const locatorAt = endAt - RECORD.locator64;
  if (locatorAt < 0 || tail.readUInt32LE(locatorAt) !== SIGNATURE.locator64) {
    if (tail.readUInt16LE(endAt + 4) !== 0) throw damagedFile('several-volumes');
    return { size: tail.readUInt32LE(endAt + 12), offset: tail.readUInt32LE(endAt + 16) };
  }
  const record = await read(wideAt(tail, locatorAt + 8), RECORD.end64);
  if (record.readUInt32LE(0) !== SIGNATURE.end64) throw corrupted('unexpected signature of the ZIP64 end record');
  return { size: wideAt(record, 40), offset: wideAt(record, 48) };
}

function parseDirectory(directory: Buffer): ZipEntry[] {
  const entries = new Map<string, ZipEntry>();
  for (let at = 0; at < directory.length; ) {
    if (at + RECORD.central > directory.length || directory.readUInt32LE(at) !== SIGNATURE.central) {
      throw corrupted('unexpected signature in the directory');
    }
    const nameEnd = at + RECORD.central + directory.readUInt16LE(at + 28);
    const extraEnd = nameEnd + directory.readUInt16LE(at + 30);
    const entry = {
      // Some programs begin every name with "./".
      name: directory.toString('utf8', at + RECORD.central, nameEnd).replace(/^\.\/(?=.)/, ''),
      method: directory.readUInt16LE(at + 10),
      crc: directory.readUInt32LE(at + 16),
      packedSize: directory.readUInt32LE(at + 20),
      size: directory.readUInt32LE(at + 24),
      offset: directory.readUInt32LE(at + 42),
    };
    if (directory.readUInt16LE(at + 8) & 1) throw damagedFile('encrypted', entry.name);
    // Readers differ in which of the two they take, so neither is the truth.
    if (entries.has(entry.name)) throw damagedFile('duplicate-entry', entry.name);
    if (extraEnd > nameEnd) widen(entry, directory.subarray(nameEnd, extraEnd));
    if (!entry.name.endsWith('/')) entries.set(entry.name, entry);
    at = extraEnd + directory.readUInt16LE(at + 32);
  }
  return [...entries.values()];
}

/** Some writers put the numbers in a ZIP64 field even when they are small. */
function widen(entry: ZipEntry, extra: Buffer): void {
  for (let at = 0; at + 4 <= extra.length; at += 4 + extra.readUInt16LE(at + 2)) {
    if (extra.readUInt16LE(at) !== 1) continue;
    const wide = (['size', 'packedSize', 'offset'] as const).filter((field) => entry[field] === 0xffffffff);
    if (at + 4 + 8 * wide.length > extra.length) throw corrupted(`the sizes of ${entry.name} are cut off`);
    for (const [index, field] of wide.entries()) entry[field] = wideAt(extra, at + 4 + 8 * index);
  }
}

async function inflateEntry({ name, method, size }: ZipEntry, packed: Buffer): Promise<Buffer> {
  if (method === STORED) return packed;
  if (method !== DEFLATED) throw corrupted(`unsupported compression of ${name}`);
  // One chunk with a byte to spare: the work is done in one go, and nothing is copied.
  const options = { maxOutputLength: Math.max(size, 1), chunkSize: Math.max(size + 1, 64) };
  try {
    const small = Math.max(size, packed.length) <= TUNING.unpackHereBytes;
    return small ? inflateRawSync(packed, options) : await inflateElsewhere(packed, options);
  } catch (error) {
    if (errorCode(error) === 'ERR_BUFFER_TOO_LARGE') throw tooLarge(`Package entry too large: ${name}`);
    throw corrupted(`${errorMessage(error)} in ${name}`);
  }
}
