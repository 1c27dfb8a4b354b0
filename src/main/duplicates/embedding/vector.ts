// What the model makes of a text, and the hash under which that is kept.

import { hash } from 'node:crypto';

export const EXPECTED_DIM = 768;

/** In memory that the comparing thread can read as well. Never changed once it is made. */
export type Vector = Float32Array;

/** Null for anything but 768 finite numbers: such a vector would score NaN, which is below no threshold. */
export function readVector(value: unknown): Vector | null {
  if (!Array.isArray(value) || value.length !== EXPECTED_DIM) return null;
  if (!value.every((entry) => typeof entry === 'number' && Number.isFinite(Math.fround(entry)))) return null;
  const vector = new Float32Array(new SharedArrayBuffer(EXPECTED_DIM * Float32Array.BYTES_PER_ELEMENT));
  vector.set(value);
  return vector;
}

/** Texts that differ only in white space share one. */
export const contentHash = (text: string): string => hash('sha256', text.normalize('NFC').replace(/\s+/g, ' ').trim());
