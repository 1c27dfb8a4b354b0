// The file whose presence says that the first-run setup is done. It is written once and never removed.

import { existsSync } from 'node:fs';
import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { writeFileSafelySync } from '../../kit/write-file.ts';
import type { Run } from '../run.ts';

const flagFile = (userData: string) => path.join(userData, 'setup_complete');

export const isSetupComplete = (userData: string): boolean => existsSync(flagFile(userData));

/** Never fails: without the flag, the next start merely decides again. */
export function writeSetupComplete(userData: string, reason: string, { clock, log }: Run): void {
  if (isSetupComplete(userData)) {
    log(`[setup] setup_complete already present (${reason})`);
    return;
  }
  try {
    writeFileSafelySync(flagFile(userData), new Date(clock.now()).toISOString());
    log(`[setup] setup_complete WRITTEN (${reason})`);
  } catch (error) {
    log(`[setup] FAILED writing setup_complete (${reason}): ${errorMessage(error)}`);
  }
}
