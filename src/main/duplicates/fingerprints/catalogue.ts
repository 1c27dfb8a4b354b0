// The library's SOPs as the search for duplicates sees them: one for each lineage, the listing's main row.
// A package is read again only when the listing found it changed, and a save is followed without a walk.

import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { createQueue } from '../../../shared/queue.ts';
import type { Library } from '../../library/library.ts';
import type { PackageFacts } from '../../library/listing/package-facts.ts';
import type { Packages } from '../../packages/packages.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import type { LibraryChange } from '../../storage/watcher/burst.ts';
import type { Vector } from '../embedding/vector.ts';
import type { Described } from './described.ts';
import type { FingerprintCache } from './fingerprint-cache.ts';
import { type Catalogued, createSopReader, type ListedFile } from './sop-reader.ts';

export interface Stock {
  /** In the order of the walk. */
  sops: Catalogued[];
  /** The files that are still in the cloud. They are never read: that would download them. */
  away: string[];
}

export const cardsByLineage = ({ sops }: Stock) => new Map(sops.map(({ card }) => [card.lineageId, card]));

interface Deps {
  library: Pick<Library, 'listedSops' | 'probe'>;
  packages: Pick<Packages, 'readManifest'>;
  cache: FingerprintCache;
  clock: Pick<Clock, 'elapsed'>;
}

export type Catalogue = ReturnType<typeof createCatalogue>;

export function createCatalogue({ library, packages, cache, clock }: Deps) {
  const reader = createSopReader({ packages, cache });
  let walked: (Stock & { factsAt: Map<string, PackageFacts> }) | null = null;
  let needsWalk = true;
  /** No walk that began earlier will do. */
  let outdatedAt = 0;
  const saved = new Set<string>();
  const inTurn = createQueue();
  let reading = new AbortController();

  async function walk() {
    const { signal } = reading;
    needsWalk = false;
    saved.clear();
    const listed = await library.listedSops(outdatedAt);
    const factsAt = new Map<string, PackageFacts>();
    const wanted: ListedFile[] = [];
    for (const { row, found } of listed) {
      const { abs: file, facts } = found;
      if (typeof facts !== 'object' || facts.id === null) continue;
      factsAt.set(file, facts);
      if (!row.copy) wanted.push({ file, facts, id: row.id });
    }
    const away = listed.filter(({ row }) => row.syncing).map(({ found }) => found.abs);
    return { sops: await reader.read(wanted, signal), away, factsAt };
  }

  /** False when the file is not the one that was known at this place. */
  async function followSave(stock: NonNullable<typeof walked>, file: string): Promise<boolean> {
    const before = stock.factsAt.get(file);
    const facts = before && (await library.probe(file)).facts;
    if (typeof facts !== 'object' || facts.id !== before?.id || facts.lineage_id !== before.lineage_id) return false;
    const old = stock.sops.find((sop) => sop.path === file);
    const [fresh] = old ? await reader.read([{ file, facts, id: old.card.id }], reading.signal) : [];
    if (fresh) stock.sops = stock.sops.map((sop) => (sop === old ? fresh : sop));
    return fresh !== undefined || !old;
  }

  async function catchUp(): Promise<Stock> {
    for (const file of saved) {
      saved.delete(file);
      if (needsWalk || !walked || !(await followSave(walked, file))) outdate();
    }
    try {
      if (needsWalk || !walked) walked = await walk();
    } catch (error) {
      outdate();
      throw error;
    }
    return walked;
  }

  /** As things stood at the last change that the watcher told of. */
  const current = (): Promise<Stock> => inTurn(catchUp);

  function outdate(): void {
    needsWalk = true;
    outdatedAt = clock.elapsed();
  }

  /** Of the SOP's present text. */
  const freshVector = ({ ownVector, hash }: Described): Vector | null => ownVector ?? (hash ? cache.peek(hash) : null);

  return {
    current,
    outdate,
    /** After a look at every file, which the watcher may not have told of yet. */
    refreshed(): Promise<Stock> {
      outdate();
      return current();
    },
    changed({ files, onlyThese }: LibraryChange): void {
      if (!onlyThese) outdate();
      for (const file of files) if (file.endsWith(OSTREL_EXT)) saved.add(path.resolve(file));
    },
    stop(): void {
      reading.abort();
      reading = new AbortController();
    },
    /** For another library. */
    forget(): void {
      reader.forget();
      cache.forget();
      outdate();
    },
    freshVector,
    vectorOf: (sop: Described): Vector | null => freshVector(sop) ?? sop.olderVector,
    lacksFingerprint: (sop: Described): boolean => sop.hash !== null && !freshVector(sop),
  };
}
