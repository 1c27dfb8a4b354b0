// The fingerprints that this computer has made: one file for each text, whichever library it stands in.
// Nothing is ever written into a package.

import fs from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, parseJson } from '../../../shared/plain.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { EMBEDDING_MODEL } from '../../models/model-rows.ts';
import { readVector, type Vector } from '../embedding/vector.ts';

export const FINGERPRINT_DIRNAME = 'fingerprint-cache';
const FINGERPRINT_VERSION = 1;
const MAX_FILE_BYTES = 64 * 1024;

export function makeFingerprint(vector: Vector, contentHash: string, createdAt: string | null = null) {
  return {
    model: EMBEDDING_MODEL,
    fingerprint_version: FINGERPRINT_VERSION,
    dim: vector.length,
    content_hash: contentHash,
    vector: Array.from(vector),
    created_at: createdAt,
  };
}

/** The vector of a record that our model made, of whatever text. */
export function vectorOfModel(record: unknown): Vector | null {
  const { model, vector } = fieldsOf(record);
  return model === EMBEDDING_MODEL ? readVector(vector) : null;
}

/** The vector of a record that our model made of the text with this hash. */
export function matchingVector(record: unknown, hash: string): Vector | null {
  const { fingerprint_version, content_hash } = fieldsOf(record);
  return fingerprint_version === FINGERPRINT_VERSION && content_hash === hash ? vectorOfModel(record) : null;
}

export type FingerprintCache = ReturnType<typeof createFingerprintCache>;

export function createFingerprintCache(dir: string, clock: Pick<Clock, 'now'>) {
  /** One object for each text, for scores are remembered by their two vectors. */
  const known = new Map<string, Vector>();
  const fileOf = (hash: string) => path.join(dir, `${hash}.json`);
  const peek = (hash: string): Vector | null => known.get(hash) ?? null;

  async function read(hash: string): Promise<Vector | null> {
    const found = await fs.lstat(fileOf(hash));
    if (!found.isFile() || found.size > MAX_FILE_BYTES) return null;
    return matchingVector(parseJson(await fs.readFile(fileOf(hash), 'utf8')), hash);
  }

  return {
    dir,
    /** What another thread has read. */
    remember(hash: string, vector: Vector): void {
      if (!known.has(hash)) known.set(hash, vector);
    },
    /** Only what `get` or `put` has seen; the disk is not asked. */
    peek,
    async get(hash: string): Promise<Vector | null> {
      const stored = known.has(hash) ? null : await read(hash).catch(() => null);
      if (stored && !known.has(hash)) known.set(hash, stored);
      return peek(hash);
    },
    /** When the file cannot be written this fails, and the vector still serves until the program ends. */
    async put(hash: string, vector: Vector): Promise<void> {
      if (!known.has(hash)) known.set(hash, vector);
      await fs.mkdir(dir, { recursive: true });
      const record = makeFingerprint(vector, hash, new Date(clock.now()).toISOString());
      await writeFileSafely(fileOf(hash), JSON.stringify(record), { mode: 0o600 });
    },
    forget: (): void => known.clear(),
  };
}
