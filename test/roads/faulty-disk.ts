// Loaded into the program before its own code. While the file named by FAULT_FILE holds a word, writing under
// FAULT_FOLDER goes wrong in that way. Rights stop nobody who is root, and only root may mount a small disk.

import { existsSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';

/** "held": it waits until the file holds another word, or is gone. */
export type DiskFault = 'read-only' | 'full' | 'slow' | 'held' | 'stands still';

const { FAULT_FILE = '', FAULT_FOLDER = '' } = process.env;
const { open, rename } = fs;

const faultAt = (file: unknown) =>
  String(file).startsWith(FAULT_FOLDER) && existsSync(FAULT_FILE) ? readFileSync(FAULT_FILE, 'utf8') : '';

const failWith = (code: string) => () => Promise.reject(Object.assign(new Error(code), { code }));

fs.open = async (file, flags, mode) => {
  const fault = flags === 'w' ? faultAt(file) : '';
  if (fault === 'read-only') return failWith('EROFS')();
  const handle = await open(file, flags, mode);
  return fault === 'full' ? Object.assign(handle, { sync: failWith('ENOSPC') }) : handle;
};

fs.rename = async (from, to) => {
  const fault = faultAt(to);
  if (fault === 'slow') await sleep(200);
  while (faultAt(to) === 'held') await sleep(50);
  if (fault !== 'stands still') return rename(from, to);
  console.log('the disk stands still');
  return new Promise(() => {});
};
