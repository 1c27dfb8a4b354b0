// Everything the service keeps lies in one folder that only its owner can read.

import { randomBytes } from 'node:crypto';
import { appendFileSync, chmodSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';

export const OWNER_ONLY = Object.freeze({ folder: 0o700, file: 0o600 });
const KEY_BYTES = 32;

export interface DataFolder {
  databaseFile: string;
  outboxDir: string;
  /** Six digits are too few to hide behind a plain hash. The key lies outside the database, and so outside its copies. */
  codeKey: Buffer;
}

export const databaseFileOf = (dataDir: string): string => path.join(dataDir, 'service.db');
export const outboxDirOf = (dataDir: string): string => path.join(dataDir, 'outbox');

export function prepareDataFolder(dataDir: string): DataFolder {
  const outboxDir = outboxDirOf(dataDir);
  mkdirSync(path.dirname(dataDir), { recursive: true });
  for (const folder of [dataDir, outboxDir]) {
    mkdirSync(folder, { recursive: true, mode: OWNER_ONLY.folder });
    chmodSync(folder, OWNER_ONLY.folder);
  }
  // SQLite gives its log and index files the mode of the database file.
  const databaseFile = privateFile(databaseFileOf(dataDir));
  return { databaseFile, outboxDir, codeKey: keyIn(privateFile(path.join(dataDir, 'code.key'))) };
}

function privateFile(file: string): string {
  if (!existsSync(file)) appendFileSync(file, '', { mode: OWNER_ONLY.file });
  chmodSync(file, OWNER_ONLY.file);
  return file;
}

/** Losing the key costs nothing but the codes that are under way. */
function keyIn(file: string): Buffer {
  const stored = readFileSync(file);
  if (stored.length === KEY_BYTES) return stored;
  const key = randomBytes(KEY_BYTES);
  writeFileSync(file, key, { flush: true });
  return key;
}
