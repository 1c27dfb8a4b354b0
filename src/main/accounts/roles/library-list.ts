// The list of the libraries that an account may see, as it comes from the service or from the cache file.

import type { LibraryEntry } from '../../../shared/capabilities.ts';
import { fieldsOf, listOf } from '../../../shared/plain.ts';
import { libraryIdOf } from '../../../shared/service-ids.ts';

const LIBRARY_LIMIT = 500;

const cut = (value: unknown, length: number) => (typeof value === 'string' ? value.slice(0, length) : null);

function entryOf(row: unknown): LibraryEntry | null {
  const given = fieldsOf<LibraryEntry>(row);
  const id = libraryIdOf(given.id);
  if (!id) return null;
  const [org, { set, proved }, linked] = [fieldsOf(given.org), fieldsOf(given.proof), given.linked === true];
  return {
    id,
    name: cut(given.name, 200),
    mode: cut(given.mode, 16),
    org: { id: cut(org.id, 64), name: cut(org.name, 200), role: cut(org.role, 16) },
    role: cut(given.role, 16),
    linked,
    proof: typeof set === 'boolean' ? { set, ...(linked && { proved: proved === true }) } : null,
  };
}

export function sanitizeLibraries(list: unknown): readonly LibraryEntry[] {
  const entries = listOf(list).map(entryOf);
  return entries.filter((entry) => entry !== null).slice(0, LIBRARY_LIMIT);
}
