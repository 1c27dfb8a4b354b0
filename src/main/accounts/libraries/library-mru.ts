// The library that was used last in each organisation. It is where picking that organisation lands.

import path from 'node:path';
import { fieldsOf } from '../../../shared/plain.ts';
import { isLibraryId, isOrgId } from '../../../shared/service-ids.ts';
import { createStateFile } from '../../kit/state-file.ts';

/**
 * How many organisations the file remembers; note() drops the surplus from the front of the list.
 */
const MAX_ORGS = 200;

/** The least recently noted first. */
type Uses = (readonly [orgId: string, libraryId: string])[];

function readUses(stored: unknown): Uses {
  const { v, byOrg } = fieldsOf(stored);
  // With any v but 1, fieldsOf gets false in place of the stored pairs. A pair with a bad id is
  // dropped on its own and the rest are kept.
  return Object.entries(fieldsOf(v === 1 && byOrg)).flatMap(([orgId, id]) =>
    isOrgId(orgId) && isLibraryId(id) ? [[orgId, id] as const] : [],
  );
}

export type LibraryMru = ReturnType<typeof createLibraryMru>;

export function createLibraryMru(stateDir: string) {
  const file = createStateFile(path.join(stateDir, 'library-mru.json'), {
    read: readUses,
    write: (uses) => ({ v: 1, byOrg: Object.fromEntries(uses) }),
  });
  const get = (orgId: string) => file.get().find(([org]) => org === orgId)?.[1] ?? null;

  return {
    get,
    note(orgId: string, libraryId: string): void {
      if (get(orgId) === libraryId) return;
      // The old pair goes out and the new one goes to the end, so slicing from the end drops the
      // organisations noted longest ago: a 201st pushes out the first.
      void file.set([...file.get().filter(([org]) => org !== orgId), [orgId, libraryId] as const].slice(-MAX_ORGS));
    },
    forget(libraryId: string): void {
      // Searches by library, under whichever organisation it was noted. The shorter length shows
      // that something went, so otherwise nothing is written.
      const others = file.get().filter(([, id]) => id !== libraryId);
      if (others.length < file.get().length) void file.set(others);
    },
  };
}
