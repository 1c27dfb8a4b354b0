// Polls packages that are still in the cloud until their bytes have landed. No file event tells of that.

import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { LogLine } from '../../kit/log-file.ts';

const DEFAULTS = Object.freeze({ pollMs: 5000, lifeMs: 15 * 60_000, max: 64 });

export interface MaterializationOptions<Info> {
  detect(file: string): Promise<{ materialized: boolean }>;
  onLanded(file: string, info: Info): unknown;
  log?: LogLine;
  clock?: Clock;
  pollMs?: number;
  lifeMs?: number;
  max?: number;
}

export function createMaterializationWatches<Info extends { label?: string }>(options: MaterializationOptions<Info>) {
  const { detect, onLanded, log, clock = systemClock, pollMs, lifeMs, max } = { ...DEFAULTS, ...options };
  // Holds at most one entry per file. The entry object itself identifies one arming, which `poll`
  // relies on.
  const watches = new Map<string, { cancel: Cancel }>();

  function stop(file: string): void {
    watches.get(file)?.cancel();
    watches.delete(file);
  }

  // A file already watched answers "already" even when the map is full, and the `info` of that
  // second call is dropped.
  function watch(file: string, info: Info): 'armed' | 'already' | 'full' {
    const label = info.label ?? file;
    if (watches.has(file)) return 'already';
    if (watches.size >= max) {
      log?.(`not watching ${label}: ${max} already pending`);
      return 'full';
    }
    const startedAt = clock.elapsed();
    const mine = { cancel: clock.after(pollMs, poll) };
    watches.set(file, mine);
    return 'armed';

    async function poll(): Promise<void> {
      // Age is tested before looking. With the defaults, a poll at exactly 15 minutes still looks
      // and the following one gives up.
      if (clock.elapsed() - startedAt > lifeMs) {
        stop(file);
        log?.(`${label}: gave up after ${Math.round(lifeMs / 60_000)}m`);
        return;
      }
      // A failed look counts as "not yet" and is tried again.
      const state = await detect(file).catch(() => null);
      // The file may have been stopped, or stopped and watched anew, during the look. Going on
      // would set a second timer beside the new watch's own.
      if (watches.get(file) !== mine) return;
      if (!state?.materialized) {
        // Set only after `detect` has answered, so looks of one watch do not overlap.
        mine.cancel = clock.after(pollMs, poll);
        return;
      }
      // Removed before the callback, which may thus watch the same file again.
      stop(file);
      log?.(`${label}: bytes landed`);
      await Promise.try(onLanded, file, info).catch((error) => log?.(`onLanded failed: ${errorMessage(error)}`));
    }
  }

  return {
    watch,
    stop,
    stopAll: (): void => [...watches.keys()].forEach(stop),
    has: (file: string): boolean => watches.has(file),
    size: (): number => watches.size,
  };
}
