// Where each SOP lay when its library was last read, be it before this start. Of several files with one id, the one that
// lies there is the SOP; what somebody has put beside it since, under whatever name, is a copy.

import { existsSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf } from '../../shared/plain.ts';
import { createStateFile } from '../kit/state-file.ts';
import type { IndexTables } from './index-tables.ts';
import type { HomeOf } from './listing/lineage-roles.ts';

export type Homes = ReturnType<typeof createHomes>;

export function createHomes(userDataDir: string) {
  /** Lineage → the file's place in the library, so that it outlives a move of the whole. */
  const places = createStateFile<Map<string, string>>(path.join(userDataDir, 'sop-homes.json'), {
    read: (stored) =>
      new Map(
        Object.entries(fieldsOf(stored)).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      ),
    write: Object.fromEntries,
  });

  function remember(next: Map<string, string>): void {
    const known = places.get();
    const isSame = next.size === known.size && next.entries().every(([id, place]) => known.get(id) === place);
    if (!isSame) void places.set(next);
  }

  const homesIn =
    (root: string): HomeOf =>
    (lineageId) => {
      const place = places.get().get(lineageId ?? '');
      return place === undefined ? null : path.join(root, place);
    };

  return {
    homesIn,
    learn(root: string, { lineages, titles }: IndexTables): void {
      const homeOf = homesIn(root);
      function placeOf(lineageId: string, now: string): string {
        const home = homeOf(lineageId);
        // One that has gone back to the cloud is still the SOP, and not its copy that can be read.
        const isAway = home !== null && home !== now && !titles.has(home) && existsSync(home);
        return path.relative(root, isAway ? home : now);
      }
      remember(new Map(lineages.entries().map(([id, { preferred }]) => [id, placeOf(id, preferred.path)])));
    },
    /** `follow` gives each file's present place. */
    moved(root: string, follow: (file: string) => string): void {
      const now = (place: string) => path.relative(root, follow(path.join(root, place)));
      remember(
        new Map(
          places
            .get()
            .entries()
            .map(([id, place]) => [id, now(place)]),
        ),
      );
    },
  };
}
