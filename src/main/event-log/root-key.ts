// Names the files that this computer keeps about one library's log, in its own user-data folder.

import { createHash } from 'node:crypto';
import path from 'node:path';

/** Links are not resolved: a library that is reached by two paths has two sets of files. */
export function fileOfRoot(stateDir: string, root: string, ending: string): string {
  return path.join(stateDir, createHash('sha256').update(path.resolve(root)).digest('hex').slice(0, 32) + ending);
}
