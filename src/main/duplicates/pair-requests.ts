// The requests about one pair: deciding on it, explaining it, and what was decided so far.

import { errorMessage } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { fieldsOf, finiteOrNull, type PlainRecord, textOrNull } from '../../shared/plain.ts';
import { COMPARED_BY_RULE } from '../../shared/prompt-kinds.ts';
import type { ReplyOf } from '../../shared/requests/declared.ts';
import type { DupFailure } from '../../shared/requests/duplicates.ts';
import type { LogLine } from '../kit/log-file.ts';
import type { Packages } from '../packages/packages.ts';
import type { Asker } from '../shell/ai/ask-model.ts';
import type { DecisionStores, Lineages } from './decisions/decision-stores.ts';
import { activityEvents, amongListed, latestVerdictByPair, liveCrossRefsFor } from './decisions/verdicts.ts';
import { explainDuplicate } from './explanation.ts';
import { type Catalogue, cardsByLineage } from './fingerprints/catalogue.ts';
import { lineageOf } from './fingerprints/described.ts';
import { fingerprintContentHash } from './fingerprints/embed-text.ts';

/**
 * A page's token becomes a package path, or null when nothing is found. Requests about a pair go
 * through `resolve`, and only `related` goes through `resolveShown`.
 */
interface Deps {
  resolve(token: unknown): Promise<string | null>;
  resolveShown(token: unknown): Promise<string | null>;
  packages: Pick<Packages, 'readManifest'>;
  catalogue: Catalogue;
  stores: DecisionStores;
  ai: Asker;
  log: LogLine;
}

/**
 * Side A comes from the request's `id` and side B from its `otherId`, for the lineages as for the
 * manifests.
 */
interface Pair {
  lineages: Lineages;
  docA: StoredManifest;
  docB: StoredManifest;
}

export function createPairRequests({ resolve, resolveShown, packages, catalogue, stores, ai, log }: Deps) {
  // A token without a path gives 'not-found', and a path without a manifest gives 'no-manifest'.
  // What the lookup or the reading throws is passed on to the caller.
  async function readSop(token: unknown, find = resolve): Promise<{ ok: true; doc: StoredManifest } | DupFailure> {
    const pkg = await find(token);
    const doc = pkg === null ? null : await packages.readManifest(pkg);
    return doc ? { ok: true, doc } : { ok: false, reason: pkg === null ? 'not-found' : 'no-manifest' };
  }

  // Wraps a request so that `work` runs only when both manifests were read. They are read one
  // after the other, and when both fail the reply names the failure of the first.
  function aboutPair<Answer>(work: (pair: Pair, request: PlainRecord) => Promise<Answer>) {
    return async (request: PlainRecord): Promise<Answer | DupFailure> => {
      const [a, b] = [await readSop(request.id), await readSop(request.otherId)];
      if (!a.ok) return a;
      if (!b.ok) return b;
      const lineages = { lineageA: lineageOf(a.doc), lineageB: lineageOf(b.doc) };
      return work({ lineages, docA: a.doc, docB: b.doc }, request);
    };
  }

  const keepSeparate = aboutPair<ReplyOf<'dup-keep-separate'>>(async ({ lineages }, request) => {
    const [by, similarity] = [textOrNull(request.by), finiteOrNull(request.similarity)];
    await stores.writeVerdict({ ...lineages, verdict: 'keep-separate', by, similarity });
    return { ok: true };
  });

  const crossReference = aboutPair<ReplyOf<'dup-cross-reference'>>(async ({ lineages }, request) => {
    const by = textOrNull(request.by);
    // The link is written before the verdict, so when it fails no 'cross-referenced' verdict is
    // left without its link.
    const created = await stores.writeCrossRef({ ...lineages, by, why: textOrNull(request.why) });
    await stores.writeVerdict({ ...lineages, verdict: 'cross-referenced', by });
    return { ok: true, created };
  });

  // Adds a verdict and asks for no link to be removed: `related` weighs the stored links against
  // the latest verdict of each pair.
  const unlink = aboutPair<ReplyOf<'dup-unlink'>>(async ({ lineages }, { by }) => {
    await stores.writeVerdict({ ...lineages, verdict: 'unlinked', by: textOrNull(by) });
    return { ok: true };
  });

  const explain = aboutPair<ReplyOf<'dup-explain'>>(async ({ lineages, docA, docB }, request) => {
    // The hashes tie a stored explanation to both texts. A changed instruction gives another hash
    // and so asks the model anew, while a change of tags or pictures alone still finds the old
    // one.
    const pair = {
      ...lineages,
      contentHashA: fingerprintContentHash(docA),
      contentHashB: fingerprintContentHash(docB),
    };
    const stored = await stores.readExplain(pair);
    if (stored) return { ok: true, explanation: stored, cached: true };

    const similarity = finiteOrNull(request.similarity);
    // Only status 429 turns into null, which becomes the 'blocked' reply below; every other error
    // makes the request fail.
    const explanation = await explainDuplicate(ai, docA, docB, similarity).catch((error: unknown) => {
      if (fieldsOf(error).status === 429) return null;
      throw error;
    });
    if (explanation === null) return { ok: false, reason: 'blocked', status: 429 };
    // Kept in the library, a rule's sentence would stand in for the model's after the service has got one.
    if (!explanation.endsWith(COMPARED_BY_RULE)) {
      // A failed write is only logged, since the explanation is already there to be shown. The
      // next request for the pair then has to ask again.
      await stores
        .writeExplain(pair, explanation, similarity)
        .catch((error: unknown) => log(`[dup-explain] cache write failed: ${errorMessage(error)}`));
    }
    return { ok: true, explanation, cached: false };
  });

  async function related({ id }: PlainRecord): Promise<ReplyOf<'dup-related'>> {
    const sop = await readSop(id, resolveShown);
    if (!sop.ok) return sop;
    const latest = latestVerdictByPair(await stores.readVerdicts());
    const links = liveCrossRefsFor(await stores.readCrossRefs(), latest, lineageOf(sop.doc));
    // The catalogue is asked only when there is a link to show; otherwise `cards` stays null and
    // the list comes out empty.
    const cards = links.size > 0 ? cardsByLineage(await catalogue.current()) : null;
    const listed = [...links].flatMap(([lineageId, { by, why, at }]) => {
      // A link to an SOP that the catalogue does not list is left out, as there would be no card
      // to open.
      const card = cards?.get(lineageId);
      return card ? { id: card.id, title: card.title || null, by, why, at: at || null } : [];
    });
    return { ok: true, related: listed };
  }

  async function activity(): Promise<ReplyOf<'dup-activity'>> {
    const cards = cardsByLineage(await catalogue.current());
    const told = activityEvents(amongListed(await stores.readVerdicts(), cards));
    // `pair` keeps the lineages and the titles stored with the verdict. A current title goes
    // before a stored one, which serves when the SOP is gone or its title is empty.
    const events = told.map(({ verdict, by, at, similarity, ...pair }) => {
      // A merged SOP may now bear the other's title, which would then stand on both sides.
      const isOneNow = verdict === 'merged' && !cards.has(pair.lineageB);
      // If A and B were merged and B is no longer listed, A's stored title is used even though A
      // has a card. While B is still listed, A's current title is used.
      const titleA = (!isOneNow && cards.get(pair.lineageA)?.title) || pair.titleA;
      return { action: verdict, titleA, titleB: cards.get(pair.lineageB)?.title || pair.titleB, by, at, similarity };
    });
    return { ok: true, events };
  }

  return { keepSeparate, crossReference, unlink, explain, related, activity };
}
