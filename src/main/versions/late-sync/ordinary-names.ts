// A sync client keeps no second copy of a file whose name already tells of a conflict: of two people who go on writing
// in such a file, one would lose everything. So it gets an ordinary name.

import { createHash } from 'node:crypto';
import path from 'node:path';
import { parseConflictName } from '../../storage/cloud/conflict-names.ts';

/** From the old name alone, so that every computer chooses the same. Null for a name that may stay. */
export function ordinaryNameFor(file: string): string | null {
  const { dir, name, ext } = path.parse(file);
  const conflict = parseConflictName(name);
  if (conflict?.provider !== 'syncthing') return null;
  const mark = createHash('sha256').update(name).digest('hex').slice(0, 6);
  return path.join(dir, `${conflict.base}_${mark}${ext}`);
}
