// Looks at one package for the listing and the id index. A file whose time and size are unchanged
// costs one stat, and a cloud placeholder is never read, for that would download it.

import fs from 'node:fs/promises';
import { errorCode } from '../../../shared/errors.ts';
import { createLruCache } from '../../kit/lru-cache.ts';
import type { Packages } from '../../packages/packages.ts';
import { type StatSignature, signatureChanged } from '../../storage/cloud/package-integrity.ts';
import { type CloudOptions, placeholderReason, stateOfBytes } from '../../storage/cloud/sync-state.ts';
import { factsOf, type PackageFacts } from './package-facts.ts';

export interface Probed {
  /** "broken": on this disk as far as it will ever be, but without a manifest that can be read. */
  facts: PackageFacts | 'syncing' | 'broken';
  /** When the file was last written; 0 when unknown. */
  fileTimeMs: number;
}

export type ProbePackage = (file: string, options?: CloudOptions) => Promise<Probed>;

type Remembered = StatSignature & { facts: PackageFacts | 'broken' };

// Every walk goes through all files in turn, so a cache smaller than the library would never hit.
const CACHE = Object.freeze({ maxEntries: 50_000, maxBytes: 64 * 2 ** 20 });

export function createPackageProbe(readManifest: Packages['readManifest'], platform = process.platform): ProbePackage {
  const cache = createLruCache<string, Remembered>({ ...CACHE, sizeOf: (entry) => JSON.stringify(entry).length });

  async function read(file: string, { mtimeMs, size }: StatSignature): Promise<Probed['facts']> {
    try {
      const manifest = await readManifest(file);
      const facts = manifest ? factsOf(manifest) : 'broken';
      cache.set(file, { mtimeMs, size, facts });
      return facts;
    } catch (error) {
      if (errorCode(error) === 'EPKGTIMEOUT') return 'syncing';
      // Reading these again would cost as much, and end the same.
      if (error instanceof SyntaxError || errorCode(error) === 'EPKGTOOLARGE') {
        cache.set(file, { mtimeMs, size, facts: 'broken' });
      }
      return (await stateOfBytes(file, { mtimeMs, size })) === 'no-central-directory' ? 'syncing' : 'broken';
    }
  }

  return async (file, options) => {
    const found = await fs.stat(file).catch(() => null);
    const fileTimeMs = found?.mtimeMs || found?.birthtimeMs || 0;
    if (!found?.isFile() || (await placeholderReason(file, found, { platform, ...options }))) {
      return { facts: 'syncing', fileTimeMs };
    }
    const known = cache.get(file);
    return { facts: known && !signatureChanged(known, found) ? known.facts : await read(file, found), fileTimeMs };
  };
}
