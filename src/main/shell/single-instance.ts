// Only one Ostrel runs per user. A program that is just ending gets a moment to let go of the lock.

import type { Lifecycle } from '../../desktop/desktop.ts';
import type { Run } from './run.ts';

const TRIES = 10;
const PAUSE_MS = 200;

export function acquireSingleInstanceLock(life: Pick<Lifecycle, 'takeLock'>, { log, block }: Run): boolean {
  for (let attempt = 1; attempt <= TRIES; attempt++) {
    if (life.takeLock()) {
      log(`[singleton] lock acquired on attempt ${attempt}/${TRIES}`);
      return true;
    }
    if (attempt === TRIES) break;
    log(
      `[singleton] lock busy (attempt ${attempt}/${TRIES}) — waiting ${PAUSE_MS}ms for the previous instance to release`,
    );
    block(PAUSE_MS);
  }
  log('[singleton] lock not acquired after retries — a genuine second instance is running; quitting this one');
  return false;
}
