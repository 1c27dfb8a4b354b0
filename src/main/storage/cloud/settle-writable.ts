// Before a change of several steps: waits until the sync client has let go of a package.

import fs from 'node:fs/promises';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { errorCode } from '../../../shared/errors.ts';
import type { Reply } from '../../../shared/reply.ts';
import { isBusy, isWritableTarget, mayBeReadOnly, READONLY_MESSAGE } from '../../kit/busy-retry.ts';

export const RECENT_MS = 120_000;
export const WAIT_MS = 15_000;
/** A file saved moments ago is probably being uploaded, which takes longer than a scan. */
export const WAIT_RECENT_MS = 60_000;
export const STILL_SYNCING_MESSAGE =
  'This SOP is still being synced by your cloud drive (it was saved moments ago), so nothing was changed. Try again in a moment.';

/**
 * The pauses double up to the longest: 100, 200, 400, 800, 1600, then 2000 each time.
 */
const PAUSE = Object.freeze({ firstMs: 100, longestMs: 2000 });

export type SettleReply = Reply<unknown, { readOnly?: true; busy?: true; code: string; waitedMs: number }>;

/**
 * The mode `r+` asks for write access but neither creates nor empties the file, so trying leaves
 * its content alone.
 */
const openForWriting = async (file: string) => (await fs.open(file, 'r+')).close();

/**
 * A package that is held or read-only gives a reply; other errors, such as a file that is gone,
 * are thrown.
 */
export async function waitUntilWritable(
  file: string,
  options: { clock?: Clock; openClose?: typeof openForWriting; isWritable?: typeof isWritableTarget } = {},
): Promise<SettleReply> {
  const { clock = systemClock, openClose = openForWriting, isWritable = isWritableTarget } = options;
  const found = await fs.stat(file).catch(() => null);
  // A file that cannot be examined gets the short budget. The age needs wall time, while the
  // waiting is measured by `elapsed`.
  const budget = found && clock.now() - found.mtimeMs < RECENT_MS ? WAIT_RECENT_MS : WAIT_MS;
  const startedAt = clock.elapsed();

  for (let pause: number = PAUSE.firstMs; ; pause = Math.min(2 * pause, PAUSE.longestMs)) {
    try {
      await openClose(file);
      return { ok: true };
    } catch (error) {
      const readOnlyDisk = errorCode(error) === 'EROFS';
      if (!isBusy(error) && !readOnlyDisk) throw error;
      const failed = { ok: false, code: `${errorCode(error)}`, waitedMs: clock.elapsed() - startedAt } as const;
      // Waiting cannot cure a read-only target, so this answers at once, whatever is left of the
      // budget.
      if (readOnlyDisk || (mayBeReadOnly(error) && !isWritable(file)))
        return { ...failed, readOnly: true, error: READONLY_MESSAGE };
      if (failed.waitedMs >= budget) return { ...failed, busy: true, error: STILL_SYNCING_MESSAGE };
      // The last pause is cut to what remains, so one more try falls at the end of the budget.
      // With 15000 and instant tries, 13100 have passed before a final pause of 1900.
      await clock.sleep(Math.min(pause, budget - failed.waitedMs));
    }
  }
}
