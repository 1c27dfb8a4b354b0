// What was moved or renamed from this computer. An edit that a colleague made meanwhile brings the file back to its old
// place, and only who moved it can tell that from a second file that somebody put there on purpose.

import path from 'node:path';
import { fieldsOf, finiteOrNull, listOf } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import { createStateFile } from '../../kit/state-file.ts';
import type { Store } from '../store.ts';

export interface OwnMove {
  from: string;
  to: string;
  at: number;
}

const KEPT_FOR_MS = 30 * 24 * 60 * 60 * 1000;
const MOST_KEPT = 500;

/** The file's place after the move; null when it lay elsewhere. */
export function placeAfterMove(file: string, { from, to }: OwnMove): string | null {
  return file === from || file.startsWith(from + path.sep) ? to + file.slice(from.length) : null;
}

function readMove(stored: unknown): OwnMove[] {
  const { from, to, at } = fieldsOf<OwnMove>(stored);
  return typeof from === 'string' && typeof to === 'string' ? [{ from, to, at: finiteOrNull(at) ?? 0 }] : [];
}

export function createOwnMoves({ store, userDataDir }: { store(): Store; userDataDir: string }) {
  const file = createStateFile<OwnMove[]>(path.join(userDataDir, 'own-moves.json'), {
    read: (stored) => listOf(stored).flatMap(readMove),
  });

  return {
    /** Latest first. */
    list(): OwnMove[] {
      const now = store().clock.now();
      return file.get().filter(({ at }) => now - at < KEPT_FOR_MS);
    },
    /** Somebody has moved it back. */
    async forgetUndone(): Promise<void> {
      const { files } = store();
      const undone = new Set<OwnMove>();
      for (const move of file.get())
        if ((await pathExists(move.from, files)) && !(await pathExists(move.to, files))) undone.add(move);
      if (undone.size > 0) await file.set(file.get().filter((move) => !undone.has(move)));
    },
    note(from: string, to: string): void {
      const move = { from, to, at: store().clock.now() };
      // What had gone there before has now gone further; and where something is put on purpose, it may stay.
      const earlier = file.get().map((one) => ({ ...one, to: placeAfterMove(one.to, move) ?? one.to }));
      const still = earlier.filter((one) => one.from !== to && one.from !== one.to && one.from !== from);
      void file.set([move, ...still].slice(0, MOST_KEPT));
    },
  };
}
