// Where the files of each SOP lay when its library was last read, be it before this start. Of several with one id, the
// one that was the SOP still is; what somebody has put beside it since, under whatever name, is a copy.

import { statSync } from 'node:fs';
import path from 'node:path';
import { fieldsOf, listOf, textOr } from '../../shared/plain.ts';
import { createStateFile } from '../kit/state-file.ts';
import type { IndexTables } from './index-tables.ts';
import type { RankOf } from './listing/lineage-roles.ts';

export type Homes = ReturnType<typeof createHomes>;

/** Lineage → its files' places in the library, that of the SOP first. So they outlive a move of the whole. */
type Places = ReadonlyMap<string, readonly string[]>;

function isSame(a: Places, b: Places): boolean {
  const isListed = (id: string, places: readonly string[]) =>
    b.get(id)?.length === places.length && places.every((place, at) => b.get(id)?.[at] === place);
  return a.size === b.size && a.entries().every(([id, places]) => isListed(id, places));
}

/** A network drive may fail for a moment: only what is known to be missing is gone. */
function isGone(file: string): boolean {
  try {
    return statSync(file, { throwIfNoEntry: false }) === undefined;
  } catch {
    return false;
  }
}

const prefixOf = (root: string) => path.join(path.resolve(root), path.sep);

export function createHomes(userDataDir: string) {
  const file = createStateFile<Places>(path.join(userDataDir, 'sop-homes.json'), {
    read: (stored) =>
      new Map(
        Object.entries(fieldsOf(stored)).map(([id, places]) => [id, listOf(places).map((place) => textOr(place))]),
      ),
    write: Object.fromEntries,
  });
  let moved: Places | null = null;
  const known = () => moved ?? file.get();

  return {
    rankIn(root: string): RankOf {
      const [places, prefix] = [known(), prefixOf(root)];
      return ({ abs, facts }) => {
        const at = places.get(facts.lineage_id ?? '')?.indexOf(abs.slice(prefix.length)) ?? -1;
        return at === -1 ? 'newcomer' : at === 0 ? 'home' : 'copy';
      };
    },
    learn(root: string, { lineages, titles }: IndexTables): void {
      const [places, prefix] = [known(), prefixOf(root)];
      // Another library may be open now, or the drive be away: what is known of the others holds when they are back.
      const next = new Map(places);
      for (const [lineageId, { preferred, siblings }] of lineages) {
        const now = [preferred, ...siblings.filter((one) => one !== preferred)].map((one) => one.path);
        const home = prefix + (places.get(lineageId)?.[0] ?? '');
        // One that has gone back to the cloud, or can't be read, is still the SOP, and not its copy.
        const isAway = places.has(lineageId) && !titles.has(home) && !isGone(home);
        next.set(
          lineageId,
          [...(isAway ? [home] : []), ...now].map((one) => one.slice(prefix.length)),
        );
      }
      moved = null;
      if (!isSame(next, file.get())) void file.set(next);
    },
    /** `follow` gives each file's present place. It is written after the next walk: hundreds may move in a row. */
    moved(root: string, follow: (file: string) => string): void {
      const prefix = prefixOf(root);
      const now = (place: string) => follow(prefix + place).slice(prefix.length);
      moved = new Map(Array.from(known(), ([id, places]) => [id, places.map(now)] as const));
    },
  };
}
