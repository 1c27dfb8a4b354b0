// Gathers changes into bursts. A file counts once it has stopped growing; a burst ends when nothing has counted for a while.

import fs from 'node:fs/promises';
import type { Cancel, Clock } from '../../../shared/clock.ts';

const SIZE_POLL_MS = 100;

export interface BurstOptions {
  debounceMs: number;
  clock: Clock;
  /** Gets the files that arrived or changed; none when the burst held only removals and folders. */
  onEnd(files: string[]): void;
}

export function createBurst({ debounceMs, clock, onEnd }: BurstOptions) {
  const arrived = new Set<string>();
  const growing = new Map<string, { cancel?: Cancel }>();
  let cancelQuiet: Cancel | undefined;

  function count(): void {
    cancelQuiet?.();
    cancelQuiet = clock.after(debounceMs, () => {
      const files = [...arrived];
      arrived.clear();
      onEnd(files);
    });
  }

  function countWhenWritten(file: string): void {
    if (growing.has(file)) return;
    const wait: { cancel?: Cancel } = {};
    growing.set(file, wait);

    async function look(lastSize: number | null, sameSince: number): Promise<void> {
      const size = (await fs.stat(file).catch(() => null))?.size ?? null;
      if (growing.get(file) !== wait) return;
      const since = size === lastSize ? sameSince : clock.elapsed();
      if (size !== null && clock.elapsed() - since < debounceMs) {
        wait.cancel = clock.after(SIZE_POLL_MS, () => look(size, since));
        return;
      }
      growing.delete(file);
      if (size !== null) arrived.add(file);
      count();
    }
    void look(null, clock.elapsed());
  }

  /** Files that have counted already go out with the next burst. */
  function cancel(): void {
    cancelQuiet?.();
    for (const wait of growing.values()) wait.cancel?.();
    growing.clear();
  }

  return { count, countWhenWritten, cancel };
}
