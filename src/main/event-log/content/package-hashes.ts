// The hashes of a library's packages, kept by size and time from one run to the next, so that each is read only once.

import fs from 'node:fs/promises';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { digestOf } from '../../kit/file-digest.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { type StatSignature, signatureChanged, statSignature } from '../../storage/cloud/package-integrity.ts';
import { detectPackageState } from '../../storage/cloud/sync-state.ts';

export type PackageHashes = ReturnType<typeof createPackageHashes>;

const keyOf = (file: string, { size, mtimeMs }: StatSignature) => `${size} ${mtimeMs} ${file}`;

export function createPackageHashes(stateFile: string) {
  const state = createStateFile<Map<string, string>>(stateFile, {
    read: (stored) => new Map(Object.entries(fieldsOf(stored)).map(([key, sha]) => [key, textOr(sha)])),
    write: (hashes) => Object.fromEntries(hashes),
  });
  let asked = new Map<string, string>();
  let hasNew = false;

  function remember(file: string, signature: StatSignature, sha: string): void {
    asked.set(keyOf(file, signature), sha);
    hasNew = true;
  }

  /** Null when it cannot be told. A file that is in the cloud is never read. */
  async function hashOf(file: string, mayRead: () => boolean): Promise<string | null> {
    const found = await fs.lstat(file).catch(() => null);
    if (!found?.isFile()) return null;
    const key = keyOf(file, found);
    const known = asked.get(key) ?? state.get().get(key);
    if (known) {
      asked.set(key, known);
      return known;
    }
    if (!mayRead() || !(await detectPackageState(file)).materialized) return null;
    const sha = await digestOf(file).catch(() => null);
    if (sha === null || signatureChanged(found, await statSignature(file))) return null;
    remember(file, found, sha);
    return sha;
  }

  /** Stores what was asked for since the last call, and forgets the rest. */
  async function keepAsked(): Promise<void> {
    const [kept, isChanged] = [asked, hasNew || asked.size !== state.get().size];
    [asked, hasNew] = [new Map(), false];
    if (isChanged) await state.set(kept);
  }

  return { hashOf, remember, keepAsked };
}
