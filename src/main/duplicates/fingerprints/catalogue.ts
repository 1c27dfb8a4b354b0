// The library's SOPs as the search for duplicates sees them: one for each lineage, the listing's main row.
// A package is read again only when the listing found it changed, and a save is followed without a walk.

import path from 'node:path';
import { MAX_TAGS, type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { SopCard } from '../../../shared/requests/duplicates.ts';
import { createLocks } from '../../kit/locks.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import type { Library } from '../../library/library.ts';
import { FILES_AT_ONCE } from '../../library/listing/library-walk.ts';
import type { PackageFacts } from '../../library/listing/package-facts.ts';
import type { Packages } from '../../packages/packages.ts';
import { hasInlineImage } from '../../packages/step-image.ts';
import { OSTREL_EXT } from '../../storage/library-names.ts';
import type { LibraryChange } from '../../storage/watcher/burst.ts';
import { contentHash, type Vector } from '../embedding/vector.ts';
import { normalizeTitle } from '../ranking/rank.ts';
import { buildEmbedText } from './embed-text.ts';
import { type FingerprintCache, matchingVector, vectorOfModel } from './fingerprint-cache.ts';

export type Described = ReturnType<typeof describe>;

export interface Catalogued extends Described {
  path: string;
}

export interface Stock {
  /** In the order of the walk. */
  sops: Catalogued[];
  /** The files that are still in the cloud. They are never read: that would download them. */
  away: string[];
}

interface Deps {
  library: Pick<Library, 'listedSops' | 'probe'>;
  packages: Pick<Packages, 'readManifest'>;
  cache: FingerprintCache;
}

export const lineageOf = (manifest: StoredManifest): string => textOrNull(manifest.lineage_id) ?? textOr(manifest.id);

export function describe(manifest: StoredManifest) {
  const [text, steps] = [buildEmbedText(manifest), stepsOf(manifest)];
  const hash = text.trim() === '' ? null : contentHash(text);
  const card: SopCard = {
    lineageId: lineageOf(manifest),
    id: textOr(manifest.id),
    title: textOr(manifest.title),
    stepCount: steps.filter((step) => step.step_number).length,
    author: textOrNull(manifest.author),
    createdAt: textOrNull(manifest.created_at),
    tags: listOf(manifest.tags)
      .filter((tag) => typeof tag === 'string')
      .slice(0, MAX_TAGS),
  };
  return {
    card,
    plainTitle: normalizeTitle(card.title),
    /** Null for an SOP without a word. */
    hash,
    /** The manifest's own fingerprint, when it is of this text. */
    ownVector: hash === null ? null : matchingVector(manifest.embedding_fingerprint, hash),
    /** The same when it may be of an older text, which is better than none. */
    olderVector: vectorOfModel(manifest.embedding_fingerprint),
    hasInlinePicture: steps.some(hasInlineImage),
  };
}

export type Catalogue = ReturnType<typeof createCatalogue>;

export function createCatalogue({ library, packages, cache }: Deps) {
  /** The listing hands out the same facts for as long as a file's path, time and size stay the same. */
  let described = new WeakMap<PackageFacts, Catalogued>();
  let walked: (Stock & { factsAt: Map<string, PackageFacts> }) | null = null;
  let needsWalk = true;
  const saved = new Set<string>();
  const turns = createLocks();

  async function read(file: string, facts: PackageFacts, id: string): Promise<Catalogued | null> {
    const known = described.get(facts);
    if (known?.card.id === id) return known;
    const manifest = await packages.readManifest(file).catch(() => null);
    if (!manifest) return null;
    const sop = { ...describe(manifest), path: file };
    sop.card.id = id;
    if (sop.hash !== null && !sop.ownVector) await cache.get(sop.hash);
    described.set(facts, sop);
    return sop;
  }

  async function walk() {
    needsWalk = false;
    saved.clear();
    const listed = await library.listedSops();
    const factsAt = new Map<string, PackageFacts>();
    const sops = await sideBySide(listed, FILES_AT_ONCE, async ({ row, found: { abs, facts } }) => {
      if (typeof facts !== 'object' || facts.id === null) return null;
      factsAt.set(abs, facts);
      return row.copy ? null : read(abs, facts, row.id);
    });
    const away = listed.filter(({ row }) => row.syncing).map(({ found }) => found.abs);
    return { sops: sops.filter((sop) => sop !== null), away, factsAt };
  }

  /** False when the file is not the one that was known at this place. */
  async function followSave(stock: NonNullable<typeof walked>, file: string): Promise<boolean> {
    const before = stock.factsAt.get(file);
    const facts = before && (await library.probe(file)).facts;
    if (typeof facts !== 'object' || facts.id !== before?.id || facts.lineage_id !== before.lineage_id) return false;
    const old = stock.sops.find((sop) => sop.path === file);
    const fresh = old && (await read(file, facts, old.card.id));
    if (fresh) stock.sops = stock.sops.map((sop) => (sop === old ? fresh : sop));
    return fresh !== null;
  }

  async function catchUp(): Promise<Stock> {
    for (const file of saved) {
      saved.delete(file);
      needsWalk ||= !walked || !(await followSave(walked, file));
    }
    if (needsWalk || !walked) walked = await walk();
    return walked;
  }

  /** As things stood at the last change that the watcher told of. */
  const current = (): Promise<Stock> => turns.run('catalogue', catchUp);

  function outdate(): void {
    needsWalk = true;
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
    /** For another library. */
    forget(): void {
      described = new WeakMap();
      cache.forget();
      outdate();
    },
    freshVector,
    vectorOf: (sop: Described): Vector | null => freshVector(sop) ?? sop.olderVector,
    lacksFingerprint: (sop: Described): boolean => sop.hash !== null && !freshVector(sop),
  };
}
