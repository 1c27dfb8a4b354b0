// Small records that this computer keeps about each library root, in its own user-data folder.

import { createHash } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { writeFileSafely } from '../kit/write-file.ts';

export function rootStateFile(stateDir: string, kind: 'identity' | 'consolidation', realRoot: string): string {
  const digest = createHash('sha256').update(realRoot).digest('hex');
  return path.join(stateDir, `${kind}-${digest.slice(0, 40)}.json`);
}

/** False when it could not be written. These records only save work, so no caller fails over them. */
export async function writeRootState(file: string, record: object): Promise<boolean> {
  try {
    await fs.mkdir(path.dirname(file), { recursive: true });
    await writeFileSafely(file, JSON.stringify(record), { totalMs: 1000 });
    return true;
  } catch {
    return false;
  }
}
