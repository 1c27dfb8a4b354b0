// The requests that look for duplicates: of one SOP, and among all of a library or a folder.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { numberWithin } from '../../shared/numbers.ts';
import { finiteOrNull, type PlainRecord } from '../../shared/plain.ts';
import type { ReplyOf } from '../../shared/requests/declared.ts';
import type { AuditPair, ModelState } from '../../shared/requests/duplicates.ts';
import { resolveUnderRoot } from '../library/folders/folder-names.ts';
import type { Packages } from '../packages/packages.ts';
import type { DecisionStores } from './decisions/decision-stores.ts';
import { amongListed, deriveThresholdNudge, isSuppressed, latestVerdictByPair, pairKey } from './decisions/verdicts.ts';
import type { Embed } from './embedding/embed-engine.ts';
import { type Catalogue, cardsByLineage, type Stock } from './fingerprints/catalogue.ts';
import { describe } from './fingerprints/described.ts';
import { buildEmbedText } from './fingerprints/embed-text.ts';
import type { FingerprintCache } from './fingerprints/fingerprint-cache.ts';
import type { Catalogued } from './fingerprints/sop-reader.ts';
import type { Comparer } from './ranking/comparer.ts';
import { rankDuplicates } from './ranking/rank.ts';

/**
 * Answers three requests from the same parts: the catalogue's stock, the verdicts people gave, and
 * the vectors the catalogue has for each SOP. `find` ranks the others against one package, and
 * embeds that package itself if no vector is at hand. `audit` and `flagged` both go through
 * `auditPairs`, but `audit` waits for a refreshed stock while `flagged` takes the current one.
 * Nothing is kept here between requests, so each answer rests on the stock and verdicts read for
 * it.
 */
interface Deps {
  root(): string;
  resolveShown(token: unknown): Promise<string | null>;
  packages: Pick<Packages, 'readManifest'>;
  catalogue: Catalogue;
  cache: FingerprintCache;
  stores: DecisionStores;
  comparer: Comparer;
  embed: Embed;
  modelState(): Promise<ModelState>;
  thumbnailsOf(sops: Iterable<Catalogued>): Promise<Record<string, string>>;
}

export function createSearchRequests(deps: Deps) {
  const { catalogue, stores } = deps;

  /** A folder that cannot be used stands for the whole library. */
  function scopeOf({ scope, folderRel }: PlainRecord): (file: string) => boolean {
    const folder = scope === 'folder' ? resolveUnderRoot(deps.root(), folderRel) : null;
    // The separator closes the folder's name, so that /lib/A does not take in /lib/AB/x.ostrel.
    const prefix = folder?.ok ? path.join(folder.abs, path.sep) : '';
    return (file) => file.startsWith(prefix);
  }

  // An SOP without a vector drops out, so a position in this list is not a position in
  // `stock.sops`.
  function candidatesIn({ sops }: Stock) {
    return sops.flatMap((sop) => {
      const vector = catalogue.vectorOf(sop);
      return vector ? { sop, card: sop.card, plainTitle: sop.plainTitle, path: sop.path, vector } : [];
    });
  }

  // Both values come from the same narrowed verdicts, so what is suppressed and where the
  // threshold lies cannot rest on different sets.
  async function decided(stock: Stock) {
    const verdicts = amongListed(await stores.readVerdicts(), cardsByLineage(stock));
    return { latest: latestVerdictByPair(verdicts), threshold: deriveThresholdNudge(verdicts) };
  }

  /** An editor asks this after every pause in typing, so it relies on the watcher and walks nothing. */
  async function find(request: PlainRecord): Promise<ReplyOf<'dup-find'>> {
    const pkg = await deps.resolveShown(request.id);
    if (pkg === null) return { ok: false, reason: 'not-found' };
    const stock = await catalogue.current();
    const { latest, threshold: byRule } = await decided(stock);
    // A requested threshold of 0 counts, since `??` passes over only null and undefined.
    const threshold = finiteOrNull(request.threshold) ?? byRule;
    // A failed read becomes undefined, to keep it apart from a null manifest: the next line
    // answers 'read-failed' for the one and 'no-manifest' for the other.
    const manifest = await deps.packages.readManifest(pkg).catch(() => undefined);
    if (!manifest) return { ok: false, threshold, reason: manifest === null ? 'no-manifest' : 'read-failed' };

    const target = { ...describe(manifest), path: pkg };
    const inScope = scopeOf(request);
    // The scope limits only the others. The package asked about may itself lie outside the folder.
    const others = candidatesIn(stock).filter((other) => other.path !== pkg && inScope(other.path));
    const found = { ok: true, threshold, target: target.card } as const;
    // Leaves before the embedding, so the model is not asked when there is nothing to compare.
    if (target.hash === null || others.length === 0) return { ...found, candidates: [] };

    // The embedding runs only if neither the package's own vector nor the cache has one.
    let vector = target.ownVector ?? (await deps.cache.get(target.hash));
    try {
      vector ??= (await deps.embed(buildEmbedText(manifest))).vector;
    } catch (error) {
      return { ok: false, threshold, reason: `embed-failed: ${errorMessage(error)}` };
    }
    const ranked = await rankDuplicates({ ...target, vector }, others, threshold);
    // The key is made of lineages, so a verdict holds for every version of both SOPs.
    const isOpen = (lineageId: string) => !isSuppressed(latest, pairKey(target.card.lineageId, lineageId));
    return { ...found, candidates: ranked.filter(({ lineageId }) => isOpen(lineageId)) };
  }

  /** The whole library is compared whatever the scope, so that one table of scores serves every request. */
  async function auditPairs(request: PlainRecord, givenFloor: number | null, looking: Promise<Stock>) {
    const stock = await looking;
    const { latest, threshold } = await decided(stock);
    // A floor of 0 is kept; only a missing one falls back to the threshold.
    const [candidates, inScope, floor] = [candidatesIn(stock), scopeOf(request), givenFloor ?? threshold];
    const vectors = candidates.map(({ vector }) => vector);
    const pairs: AuditPair[] = [];
    const paired = new Set<Catalogued>();
    // The comparer answers with positions in `vectors`, which match `candidates` one for one.
    // Filtering or sorting either list in between would pair the wrong SOPs.
    for (const [first, second, score] of await deps.comparer.pairsOf(vectors, floor)) {
      const [a, b] = [candidates[first], candidates[second]];
      // Two files of one lineage are not duplicates of each other. Both sides must be in scope, so
      // a pair with one SOP outside the folder is passed over.
      if (!a || !b || a.card.lineageId === b.card.lineageId || !inScope(a.path) || !inScope(b.path)) continue;
      const key = pairKey(a.card.lineageId, b.card.lineageId);
      if (isSuppressed(latest, key)) continue;
      pairs.push({ pairKey: key, a: a.card, b: b.card, score });
      // A set, as an SOP can be in several pairs: A with B and A with C make two pairs but three
      // SOPs, which `flagged` reports as a count of 2 and three ids.
      paired.add(a.sop).add(b.sop);
    }
    return { stock, inScope, threshold, floor, pairs, paired };
  }

  async function audit(request: PlainRecord): Promise<ReplyOf<'dup-audit'>> {
    const { stock, inScope, paired, ...found } = await auditPairs(
      request,
      numberWithin(request.floor, 0, 1),
      catalogue.refreshed(),
    );
    const sops = stock.sops.filter((sop) => inScope(sop.path));
    const [waiting, away] = [sops.filter(catalogue.lacksFingerprint).length, stock.away.filter(inScope).length];
    // An SOP that is alone has nothing to be compared with, and no model is fetched for it.
    const isAlone = sops.filter(({ hash }) => hash !== null).length < 2;
    // With one hashed SOP that still waits and two files away, `unchecked` is 0 + 2 = 2, and the
    // model is called ready without asking for its state.
    return {
      ok: true,
      ...found,
      scanned: sops.filter(catalogue.vectorOf).length,
      thumbs: await deps.thumbnailsOf(paired),
      unchecked: (isAlone ? 0 : waiting) + away,
      model: waiting > 0 && !isAlone ? await deps.modelState() : { state: 'ready' },
    };
  }

  /** The page asks this after each listing, which follows the watcher: another walk would find nothing new. */
  async function flagged(request: PlainRecord): Promise<ReplyOf<'dup-flagged'>> {
    const { pairs, paired } = await auditPairs(request, null, catalogue.current());
    return { ok: true, ids: [...paired].map(({ card }) => card.id), count: pairs.length };
  }

  return { find, audit, flagged };
}
