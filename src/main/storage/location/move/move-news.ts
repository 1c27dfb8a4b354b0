// Passes on how far a move is, a few times a second. A quick one tells nothing, so that no dialog flashes up.

import type { Clock } from '../../../../shared/clock.ts';
import type { LibraryMoveProgress } from '../../../../shared/requests/storage.ts';

const PROGRESS_MS = 250;

/** Null when no library moves any more. */
export type TellMove = (progress: LibraryMoveProgress | null) => void;

export function createMoveNews(tell: TellMove, clock: Pick<Clock, 'after'>) {
  let latest: LibraryMoveProgress | null = null;
  let told: LibraryMoveProgress | null = null;
  let cancel = clock.after(PROGRESS_MS, passOn);

  function passOn(): void {
    if (latest !== told) tell(latest);
    told = latest;
    cancel = clock.after(PROGRESS_MS, passOn);
  }

  return {
    hear(progress: LibraryMoveProgress | null): void {
      latest = progress;
    },
    end(): void {
      cancel();
      if (told) tell(null);
    },
  };
}
