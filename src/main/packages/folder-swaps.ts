// While a working folder is swapped for a newer one, it stands under no name for a moment. Whoever misses a file there
// waits for the end of the swap and looks again.

import { isLexicallyUnder } from '../kit/path-confine.ts';

export type FolderSwaps = ReturnType<typeof createFolderSwaps>;

export function createFolderSwaps() {
  const running = new Map<string, Promise<unknown>>();
  return {
    run(folder: string, swap: () => Promise<void>): Promise<void> {
      const ended = swap().finally(() => running.delete(folder));
      running.set(
        folder,
        ended.catch(() => {}),
      );
      return ended;
    },
    /** Undefined when no folder above the file is being swapped. */
    swapOver: (file: string): Promise<unknown> | undefined =>
      running.entries().find(([folder]) => isLexicallyUnder(file, folder))?.[1],
  };
}
