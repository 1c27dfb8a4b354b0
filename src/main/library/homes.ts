// Where each SOP lay when its library was last read, be it before this start. Of several files with one id, the one that
// lies there is the SOP; what somebody has put beside it since, under whatever name, is a copy.

import { existsSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf, textOr } from '../../shared/plain.ts';
import { createStateFile } from '../kit/state-file.ts';
import type { IndexTables } from './index-tables.ts';
import type { HomeOf } from './listing/lineage-roles.ts';

export type Homes = ReturnType<typeof createHomes>;

/** Lineage → the file's place in the library, so that it outlives a move of the whole. */
type Places = ReadonlyMap<string, string>;

const isSame = (a: Places, b: Places) => a.size === b.size && a.entries().every(([id, place]) => b.get(id) === place);

const prefixOf = (root: string) => path.join(path.resolve(root), path.sep);

export function createHomes(userDataDir: string) {
  const file = createStateFile<Places>(path.join(userDataDir, 'sop-homes.json'), {
    read: (stored) => new Map(Object.entries(fieldsOf(stored)).map(([id, place]) => [id, textOr(place)])),
    write: Object.fromEntries,
  });
  let moved: Places | null = null;
  const places = () => moved ?? file.get();

  function homesIn(root: string): HomeOf {
    const [known, prefix] = [places(), prefixOf(root)];
    return (lineageId) => {
      const place = known.get(lineageId ?? '');
      return place === undefined ? null : prefix + place;
    };
  }

  return {
    homesIn,
    learn(root: string, { lineages, titles }: IndexTables): void {
      const [homeOf, prefix] = [homesIn(root), prefixOf(root)];
      const next = new Map<string, string>();
      for (const [lineageId, { preferred }] of lineages) {
        const home = homeOf(lineageId);
        // One that has gone back to the cloud is still the SOP, and not its copy that can be read.
        const isAway = home !== null && home !== preferred.path && !titles.has(home) && existsSync(home);
        next.set(lineageId, (isAway ? home : preferred.path).slice(prefix.length));
      }
      moved = null;
      if (!isSame(next, file.get())) void file.set(next);
    },
    /** `follow` gives each file's present place. It is written after the next walk: hundreds may move in a row. */
    moved(root: string, follow: (file: string) => string): void {
      const prefix = prefixOf(root);
      moved = new Map(
        Array.from(places(), ([id, place]) => [id, follow(prefix + place).slice(prefix.length)] as const),
      );
    },
  };
}
