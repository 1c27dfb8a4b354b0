// Without a key ring every start asks for the sign-in again. The person hears why once, not at every start.

import { existsSync, rmSync } from 'node:fs';
import path from 'node:path';
import { diskTokenFiles } from './auth-storage.ts';

/** Whether to tell the person now. A sign-in that was kept makes the next one that isn't worth telling again. */
export function owesMemoryOnlyNotice(userDataDir: string, signInWasKept: boolean): boolean {
  const toldMark = path.join(userDataDir, 'auth-memory-only.told');
  const owed = !signInWasKept && !existsSync(toldMark);
  try {
    if (owed) diskTokenFiles.write(toldMark, '');
    if (signInWasKept) rmSync(toldMark, { force: true });
  } catch {
    // At worst the notice is shown again.
  }
  return owed;
}
