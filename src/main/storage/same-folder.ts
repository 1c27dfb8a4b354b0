// Whether two paths name one folder.

import fs from 'node:fs/promises';
import path from 'node:path';
import { isNetworkPath } from '../kit/network-guard.ts';

/** Network folders are the same only when they are written the same; they are never touched to find out. */
export async function sameFolder(a: string, b: string): Promise<boolean> {
  if (!a || !b) return false;
  if (path.resolve(a) === path.resolve(b)) return true;
  if (isNetworkPath(a) || isNetworkPath(b)) return false;
  try {
    if ((await fs.realpath(a)) === (await fs.realpath(b))) return true;
    const [first, second] = await Promise.all([fs.stat(a, { bigint: true }), fs.stat(b, { bigint: true })]);
    return first.ino !== 0n && first.ino === second.ino && first.dev === second.dev;
  } catch {
    return false;
  }
}
