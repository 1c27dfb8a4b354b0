// The hashes that a library's packages had when they were stored, kept by size and time from one run to the next.

import fs from 'node:fs/promises';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { StatSignature } from '../../storage/cloud/package-integrity.ts';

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

  /** Null for a file that has not been hashed as it is. */
  async function hashOf(file: string): Promise<string | null> {
    const found = await fs.lstat(file).catch(() => null);
    if (!found?.isFile()) return null;
    const key = keyOf(file, found);
    const known = asked.get(key) ?? state.get().get(key) ?? null;
    if (known) asked.set(key, known);
    return known;
  }

  /** Stores what was asked for since the last call, and forgets the rest. */
  async function keepAsked(): Promise<void> {
    const [kept, isChanged] = [asked, hasNew || asked.size !== state.get().size];
    [asked, hasNew] = [new Map(), false];
    if (isChanged) await state.set(kept);
  }

  return { hashOf, remember, keepAsked };
}
