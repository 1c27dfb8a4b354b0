// What the ZIP reader and writer agree on. They are our own because a package is saved at every pause in
// typing: pictures must go from the old file to the new one still compressed, and a listing must get
// at a manifest with one small read.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { crc32 } from 'node:zlib';

export const SIGNATURE = Object.freeze({
  local: 0x04034b50,
  central: 0x02014b50,
  end: 0x06054b50,
  end64: 0x06064b50,
  locator64: 0x07064b50,
});

/** The fixed part of each record, in bytes. */
export const RECORD = Object.freeze({ local: 30, central: 46, end: 22, end64: 56, locator64: 20 });

export const STORED = 0;
export const DEFLATED = 8;

export interface EntryFacts {
  name: string;
  method: number;
  crc: number;
  size: number;
  packedSize: number;
}

export interface ZipEntry extends EntryFacts {
  /** Where the entry's local header begins. */
  offset: number;
}

const CHECKSUM_SLICE = 4 * 2 ** 20;

/** In slices, so that a large picture does not hold up the process. */
export async function checksum(bytes: Uint8Array): Promise<number> {
  let sum = 0;
  for (let at = 0; at < bytes.length; at += CHECKSUM_SLICE) {
    if (at > 0) await nextTurn();
    sum = crc32(bytes.subarray(at, at + CHECKSUM_SLICE), sum);
  }
  return sum;
}

/** Where the signature last stands, at or before `from`; -1 when nowhere. */
export function lastSignature(bytes: Buffer, signature: number, from = bytes.length): number {
  const pattern = Buffer.allocUnsafe(4);
  pattern.writeUInt32LE(signature);
  return from < 0 ? -1 : bytes.lastIndexOf(pattern, from);
}
