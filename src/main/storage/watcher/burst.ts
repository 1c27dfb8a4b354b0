// Gathers changes into bursts. A file counts once it has stopped growing; a burst ends when nothing has counted for a while.

import fs from 'node:fs/promises';
import type { Cancel, Clock } from '../../../shared/clock.ts';

const SIZE_POLL_MS = 100;

export interface LibraryChange {
  /** Those that arrived or changed. */
  files: string[];
  /** False when more may have happened: a removal, a folder, a time in which nobody watched. */
  onlyThese: boolean;
}

export interface BurstOptions {
  debounceMs: number;
  clock: Clock;
  onEnd(change: LibraryChange): void;
}

export function createBurst({ debounceMs, clock, onEnd }: BurstOptions) {
  const arrived = new Set<string>();
  const growing = new Map<string, { cancel?: Cancel }>();
  let onlyThese = true;
  let cancelQuiet: Cancel | undefined;

  /** Without a file, the change is one that only a walk can find. */
  function count(file?: string): void {
    if (file === undefined) onlyThese = false;
    else arrived.add(file);
    cancelQuiet?.();
    cancelQuiet = clock.after(debounceMs, () => {
      const change = { files: [...arrived], onlyThese };
      arrived.clear();
      onlyThese = true;
      onEnd(change);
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
      count(size === null ? undefined : file);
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
