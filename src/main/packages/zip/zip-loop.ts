// Spots a ZIP64 end record whose extra fields lead in a circle. Simple readers walk such a file for ever,
// and older releases on other computers have one; no honest program writes it.

import { lastSignature, RECORD, SIGNATURE } from './zip-format.ts';

const MAX_EXTRA_FIELDS = 100_000;

/** `bytes` may be only the end of the file; `startsAt` then says where in the file they begin. */
export function zipWouldLoop(bytes: Buffer, startsAt = 0): boolean {
  try {
    const fieldsAt = extraFieldsAt(bytes, startsAt);
    return fieldsAt !== null && neverEnds(bytes, fieldsAt);
  } catch (error) {
    // A reader that runs off the data stops with an error of its own.
    if (error instanceof RangeError) return false;
    throw error;
  }
}

/** Reads as such a reader does: of a wide number only the low four bytes, and those with a sign. */
function extraFieldsAt(bytes: Buffer, startsAt: number): number | null {
  const end = lastSignature(bytes, SIGNATURE.end);
  if (end < 0 || end + RECORD.end + bytes.readUInt16LE(end + 20) > bytes.length) return null;
  if (![4, 6, 8, 10].some((field) => bytes.readUInt16LE(end + field) === 0xffff)) return null;

  const locator = lastSignature(bytes, SIGNATURE.locator64);
  if (locator < 0 || bytes.readInt32LE(locator + 16) > 1) return null;
  const named = bytes.readInt32LE(locator + 8) - startsAt;
  const record = bytes.readUInt32LE(named) === SIGNATURE.end64 ? named : lastSignature(bytes, SIGNATURE.end64);
  if (record < 0) return null;
  return bytes.readInt32LE(record + 4) > RECORD.end64 - 12 ? record + RECORD.end64 : null;
}

function neverEnds(bytes: Buffer, firstField: number): boolean {
  const seen = new Set<number>();
  for (let at = firstField; seen.size < MAX_EXTRA_FIELDS && !seen.has(at); at += 6 + bytes.readInt32LE(at + 2)) {
    if (at < 0) return false;
    seen.add(at);
  }
  return true;
}
