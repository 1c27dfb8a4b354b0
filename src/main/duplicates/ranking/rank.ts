// The possible duplicates of one SOP: those that say the same, and those with the same title.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { plainWords } from '../../../shared/plain-words.ts';
import type { DuplicateCandidate, SopCard } from '../../../shared/requests/duplicates.ts';
import type { Vector } from '../embedding/vector.ts';
import { cosineSimilarity, norm, roundScore } from './similarity.ts';

/** A few milliseconds of comparing. */
const AT_A_STRETCH = 1000;

export interface Comparable {
  card: SopCard;
  plainTitle: string;
  path: string;
  vector: Vector;
}

export const normalizeTitle = (title: string): string => plainWords(title.normalize('NFC')).join(' ');

/** Most alike first; equal scores keep their order. */
export async function rankDuplicates(target: Comparable, candidates: readonly Comparable[], threshold: number) {
  const targetNorm = norm(target.vector);
  const kept: DuplicateCandidate[] = [];
  for (const [at, { card, plainTitle, path, vector }] of candidates.entries()) {
    if (at % AT_A_STRETCH === AT_A_STRETCH - 1) await nextTurn();
    if (card.lineageId === target.card.lineageId || path === target.path) continue;
    const score = cosineSimilarity(target.vector, vector, targetNorm);
    const [titleMatch, aboveThreshold] = [plainTitle !== '' && plainTitle === target.plainTitle, score >= threshold];
    if (titleMatch || aboveThreshold)
      kept.push({ ...card, path, score: roundScore(score), titleMatch, aboveThreshold });
  }
  return kept.sort((a, b) => b.score - a.score);
}
