// Reads SOPs for the search for duplicates, each only once for as long as its file stays the same.

import { sideBySide } from '../../kit/side-by-side.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import type { PackageFacts } from '../../library/listing/package-facts.ts';
import type { Packages } from '../../packages/packages.ts';
import { type Described, describe } from './described.ts';
import type { FingerprintCache } from './fingerprint-cache.ts';
import { type ReadSop, readInThread } from './reading-thread.ts';

/** For fewer files a thread is not worth its start. */
const WORTH_A_THREAD = 50;

export interface Catalogued extends Described {
  path: string;
}

export interface ListedFile {
  file: string;
  facts: PackageFacts;
  /** By which the listing calls it. */
  id: string;
}

interface Deps {
  packages: Pick<Packages, 'readManifest'>;
  cache: FingerprintCache;
}

export function createSopReader({ packages, cache }: Deps) {
  /** The listing hands out the same facts for as long as a file's path, time and size stay the same. */
  let described = new WeakMap<PackageFacts, Catalogued>();

  function knownAs({ facts, id }: ListedFile): Catalogued | null {
    const known = described.get(facts);
    return known?.card.id === id ? known : null;
  }

  async function readHere(file: string): Promise<ReadSop | null> {
    const manifest = await packages.readManifest(file).catch(() => null);
    const sop = manifest && describe(manifest);
    return sop && { sop, vector: sop.hash !== null && !sop.ownVector ? await cache.get(sop.hash) : null };
  }

  return {
    /** Those that cannot be read are left out. Fails when `signal` calls it off. */
    async read(listed: ListedFile[], signal: AbortSignal): Promise<Catalogued[]> {
      const unread = listed.filter((one) => !knownAs(one));
      const files = unread.map(({ file }) => file);
      const found = await (files.length < WORTH_A_THREAD
        ? sideBySide(files, FILES_AT_ONCE, readHere)
        : readInThread({ files, cacheDir: cache.dir }, signal));
      for (const [at, { file, facts, id }] of unread.entries()) {
        const { sop, vector = null } = found[at] ?? {};
        if (!sop) continue;
        if (sop.hash && vector) cache.remember(sop.hash, vector);
        described.set(facts, { ...sop, card: { ...sop.card, id }, path: file });
      }
      return listed.map(knownAs).filter((sop) => sop !== null);
    },
    forget(): void {
      described = new WeakMap();
    },
  };
}
