// Verdicts, cross-references and the AI model's explanations. They lie inside the library and travel with it.

import { hash, randomBytes } from 'node:crypto';
import type { Clock } from '../../../shared/clock.ts';
import { textOrNull } from '../../../shared/plain.ts';
import type { Verdict } from '../../../shared/requests/duplicates.ts';
import { isValidDocId } from '../../packages/ids.ts';
import { createFlatStore } from './flat-store.ts';
import { pairKey, readDecision } from './verdicts.ts';

const MAX_TITLE = 300;
/**
 * Part of every explanation's key. With another tag the stored explanations are no longer found,
 * though their files stay until `drop` removes them.
 */
const MODEL_TAG = 'haiku';

export interface Lineages {
  lineageA: string;
  lineageB: string;
}

/**
 * A and B may come in either order, but `titleA` must belong to `lineageA`. A missing similarity
 * is stored as null.
 */
export interface NewVerdict extends Lineages {
  verdict: Verdict;
  by: string | null;
  similarity?: number | null;
  titleA?: string | null;
  titleB?: string | null;
}

export interface ExplainedPair extends Lineages {
  contentHashA: string;
  contentHashB: string;
}

/** An explanation belongs to one pair of lineages with one pair of texts. */
function explainKey({ lineageA, lineageB, contentHashA, contentHashB }: ExplainedPair): string {
  // Sorted like the lineages in `pairKey`, so asking for B and A finds what was stored for A and
  // B.
  const texts = [contentHashA, contentHashB].sort().join('|');
  return `${hash('sha256', `${pairKey(lineageA, lineageB)} ${texts} ${MODEL_TAG}`)}.json`;
}

/** The pair's key becomes a file name. */
function pairFields({ lineageA, lineageB }: Lineages, writer: string) {
  if (!isValidDocId(lineageA) || !isValidDocId(lineageB)) throw new Error(`${writer}: invalid lineage id`);
  return { pair: pairKey(lineageA, lineageB), lineage_a: lineageA, lineage_b: lineageB };
}

export type DecisionStores = ReturnType<typeof createDecisionStores>;

export function createDecisionStores(root: () => string, clock: Pick<Clock, 'now'>) {
  const verdicts = createFlatStore(root, 'verdicts');
  const crossrefs = createFlatStore(root, 'crossrefs');
  const explains = createFlatStore(root, 'dup-explains');
  // ISO times in UTC sort as text in order of time, which the comparisons of `at` in verdicts.ts
  // rely on.
  const now = () => new Date(clock.now()).toISOString();

  /** Every decision gets a file of its own. */
  async function writeVerdict({ verdict, by, similarity = null, titleA, titleB, ...lineages }: NewVerdict) {
    const record = {
      ...pairFields(lineages, 'writeVerdict'),
      verdict,
      by,
      similarity,
      at: now(),
      ...(titleA && { title_a: titleA.slice(0, MAX_TITLE) }),
      ...(titleB && { title_b: titleB.slice(0, MAX_TITLE) }),
    };
    // The random bytes keep two names apart even when two computers decide on the same pair in the
    // same millisecond.
    const discriminator = hash('sha256', `${record.at}-${randomBytes(4).toString('hex')}`).slice(0, 12);
    await verdicts.write(`${record.pair}.${discriminator}.json`, record);
  }

  /** False when the pair has one already; that one stays. */
  async function writeCrossRef({ by, why, ...lineages }: Lineages & Record<'by' | 'why', string | null>) {
    const record = { ...pairFields(lineages, 'writeCrossRef'), by, why, at: now() };
    // The name is the pair alone, without a discriminator, so a second link meets the existing
    // file and `write` returns false.
    return crossrefs.write(`${record.pair}.json`, record);
  }

  async function readExplain(pair: ExplainedPair): Promise<string | null> {
    const key = explainKey(pair);
    // Names are compared before files are read, so at most this one record is opened. None gives
    // null.
    const [record] = await explains.read((name) => name === key);
    return textOrNull(record?.explanation);
  }

  // The name is a hash, so the lineage ids are not checked here. They are stored as fields because
  // `drop` finds its records by them. A similarity of 0 is stored as null.
  function writeExplain(pair: ExplainedPair, explanation: string, similarity: number | null): Promise<boolean> {
    return explains.write(explainKey(pair), {
      lineage_a: pair.lineageA,
      lineage_b: pair.lineageB,
      content_hash_a: pair.contentHashA,
      content_hash_b: pair.contentHashB,
      model: MODEL_TAG,
      explanation,
      similarity: similarity || null,
      created_at: now(),
    });
  }

  // Only explanations can be dropped. Verdicts and links stay, and a later verdict overrides them.
  return {
    writeVerdict,
    writeCrossRef,
    writeExplain,
    // They come in order of file name, not of time, so whoever needs the latest must compare `at`.
    readVerdicts: async () => (await verdicts.read()).map(readDecision),
    readCrossRefs: async () => (await crossrefs.read()).map(readDecision),
    readExplain,
    dropExplanations: explains.drop,
  };
}
