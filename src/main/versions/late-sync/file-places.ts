// Finds the files that a sync client has put where nobody would have put them, and sees to each.

import path from 'node:path';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import type { IdIndex } from '../../library/id-index.ts';
import type { Sibling } from '../../library/index-tables.ts';
import { ordinaryNameFor } from '../../storage/cloud/ordinary-names.ts';
import type { Store } from '../store.ts';
import { createOwnMoves, type OwnMove, placeAfterMove } from './own-moves.ts';
import { followMove, settleConflictName } from './returned-files.ts';

interface Deps {
  index: Pick<IdIndex, 'lineageIds' | 'siblingsOf'>;
  store(): Store;
  userDataDir: string;
  /** Runs the work under the lineages' locks unless somebody edits, and logs what it was. Never fails. */
  settle(lineageIds: string[], what: string, work: () => Promise<boolean>): Promise<boolean>;
}

const liesWhereItWent = (file: string, { to }: OwnMove): boolean => isLexicallyUnder(file, to);

export function createFilePlaces({ index, store, userDataDir, settle }: Deps) {
  const moves = createOwnMoves({ store, userDataDir });

  async function settleConflictNames(): Promise<boolean> {
    let settled = false;
    for (const lineageId of index.lineageIds()) {
      const siblings = index.siblingsOf(lineageId);
      for (const { path: file } of siblings.filter((one) => ordinaryNameFor(one.path) !== null)) {
        const what = 'a conflict copy got an ordinary name, or was spare';
        settled = (await settle([lineageId], what, () => settleConflictName(store(), file, siblings))) || settled;
      }
    }
    return settled;
  }

  /** The move that took the SOP away from this file's place, and where it lies now. */
  function findMove(
    { path: file, id }: Sibling,
    siblings: readonly Sibling[],
  ): { move: OwnMove; moved: string } | null {
    for (const move of moves.list()) {
      const place = placeAfterMove(file, move);
      if (place === null) continue;
      const others = siblings.filter((one) => one.path !== file);
      const moved =
        // It may have followed the move before, and have come back once more.
        others.find((one) => one.id === id && path.dirname(one.path) === path.dirname(place)) ??
        others.find((one) => one.path === place) ??
        others.find((one) => liesWhereItWent(one.path, move));
      if (moved) return { move, moved: moved.path };
    }
    return null;
  }

  /** The folder that was renamed is there again only because of what has come back into it. */
  async function removeEmptied(folder: string, { from }: OwnMove): Promise<void> {
    for (let at = folder; isLexicallyUnder(at, from); at = path.dirname(at)) await store().files.rmdir(at);
  }

  async function settleMoves(): Promise<boolean> {
    let settled = false;
    await moves.forgetUndone();
    for (const lineageId of moves.list().length > 0 ? index.lineageIds() : []) {
      const siblings = index.siblingsOf(lineageId);
      for (const sibling of siblings.length > 1 ? siblings : []) {
        const found = findMove(sibling, siblings);
        if (!found) continue;
        const follow = async () => {
          const { packages } = store();
          await followMove(store(), await packages.seePackage(sibling.path), await packages.seePackage(found.moved));
          await removeEmptied(path.dirname(sibling.path), found.move).catch(() => {});
          return true;
        };
        settled = (await settle([lineageId], 'what had come back after a move has followed it', follow)) || settled;
      }
    }
    return settled;
  }

  const wasMovedHere = (file: string): boolean => moves.list().some((move) => liesWhereItWent(file, move));

  return { noteMove: moves.note, wasMovedHere, settleConflictNames, settleMoves };
}
