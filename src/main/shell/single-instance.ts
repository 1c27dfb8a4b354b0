// Only one Ostrel runs per user. A program that is just ending gets the time to let go of the lock: it leaves this
// start's arguments alone, while one that goes on takes them.

import type { Lifecycle } from '../../desktop/desktop.ts';
import type { Run } from './run.ts';

const TRIES = 10;
const PAUSE_MS = 200;
/** Longer than any end takes. */
const TRIES_WHILE_ENDING = 400;

export function acquireSingleInstanceLock(
  life: Pick<Lifecycle, 'isHandedOver' | 'takeLock'>,
  { log, block }: Run,
): boolean {
  for (let attempt = 1; attempt <= TRIES_WHILE_ENDING; attempt++) {
    if (life.takeLock()) {
      log(`[singleton] lock acquired on attempt ${attempt}${attempt > TRIES ? '' : `/${TRIES}`}`);
      return true;
    }
    if (attempt >= TRIES && life.isHandedOver()) break;
    if (attempt === TRIES) log('[singleton] the previous instance is still ending; waiting for it');
    if (attempt < TRIES)
      log(
        `[singleton] lock busy (attempt ${attempt}/${TRIES}) — waiting ${PAUSE_MS}ms for the previous instance to release`,
      );
    block(PAUSE_MS);
  }
  log('[singleton] lock not acquired after retries — a genuine second instance is running; quitting this one');
  return false;
}
