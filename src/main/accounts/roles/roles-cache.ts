// What this computer remembers of an account's libraries, so that it allows the same with the service out of reach.

import { existsSync } from 'node:fs';
import path from 'node:path';
import type { LibraryEntry, RegistrationState } from '../../../shared/capabilities.ts';
import { fieldsOf, finiteOrNull, isOneOf } from '../../../shared/plain.ts';
import { isLibraryId } from '../../../shared/service-ids.ts';
import { createStateFile } from '../../kit/state-file.ts';
import { sanitizeLibraries } from './library-list.ts';

export const ROLES_DIRNAME = 'library-roles';
const CACHE_VERSION = 2;
const OWNER_ONLY = 0o600;

/** These settle a library's standing, and may be remembered. */
const DEFINITIVE_REGISTRATIONS = Object.freeze([
  'registered',
  'already',
  'linked',
  'member-of-owner',
  'elsewhere',
  'unregistered',
] as const);

export const isDefinitive = (word: unknown): word is RegistrationState => isOneOf(DEFINITIVE_REGISTRATIONS, word);

export interface RolesCache {
  tokenHash: string;
  fetchedAt: number;
  libraries: readonly LibraryEntry[];
  registrations: Readonly<Record<string, RegistrationState>>;
}

function readCache(stored: unknown): RolesCache | null {
  const { v, tokenHash, fetchedAt, libraries, registrations } = fieldsOf(stored);
  if (v !== CACHE_VERSION || typeof tokenHash !== 'string') return null;
  const remembered = Object.entries(fieldsOf(registrations)).flatMap(([id, word]) =>
    isLibraryId(id) && isDefinitive(word) ? [[id, word] as const] : [],
  );
  return {
    tokenHash,
    fetchedAt: finiteOrNull(fetchedAt) ?? 0,
    libraries: sanitizeLibraries(libraries),
    registrations: Object.fromEntries(remembered),
  };
}

export function createRolesFiles(stateDir: string) {
  const cacheFile = path.join(stateDir, 'roles.json');
  return {
    cache: createStateFile(cacheFile, {
      read: readCache,
      write: (cache) => ({ v: CACHE_VERSION, ...cache }),
      mode: OWNER_ONLY,
    }),
    /** Whether this computer has ever fetched roles. It outlives a sign-out, which must be no way around them. */
    device: createStateFile(path.join(stateDir, 'device.json'), {
      read: (stored) => fieldsOf(stored).rolesFetched === true || existsSync(cacheFile),
      write: (rolesFetched) => ({ v: 1, rolesFetched }),
      mode: OWNER_ONLY,
    }),
  };
}
