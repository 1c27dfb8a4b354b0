// Which pairs the Duplicates screen shows, which one is selected, and what it says about them.

import { counted } from '../../../shared/counted.ts';
import type { Audit, AuditPair } from '../../../shared/requests/duplicates.ts';

/** `id` is document A. Without a pair's `key` it is an SOP that was asked for, whose pair is not known yet. */
export interface DupSelection {
  id: string;
  otherId: string | null;
  seed: number | null;
  key: string | null;
}

export const DUP_THRESHOLD_MOST = 0.95;

export const similarityPercent = (score: number): number => Math.round(score * 100);

export function duplicateScoreWording(score: number): string {
  if (score >= 0.88) return 'very likely the same procedure';
  if (score >= 0.78) return 'likely the same procedure';
  return score >= 0.7 ? 'possibly the same — worth a look' : 'similar subject — probably not a duplicate';
}

const plainName = (name: string | null) => name?.trim().toLowerCase() ?? '';

/** The report comes sorted. With an `author`, only the pairs in which they wrote one SOP. */
export function visiblePairs(pairs: readonly AuditPair[], threshold: number, author: string): AuditPair[] {
  const wanted = plainName(author);
  const isTheirs = ({ a, b }: AuditPair) => plainName(a.author) === wanted || plainName(b.author) === wanted;
  return pairs.filter((pair) => pair.score >= threshold && (wanted === '' || isTheirs(pair)));
}

export function selectPair({ a, b, pairKey }: AuditPair, seed: number, firstId = a.id): DupSelection {
  return { id: firstId, otherId: firstId === a.id ? b.id : a.id, seed, key: pairKey };
}

/** The same record when it still holds. */
export function settleSelection(now: DupSelection | null, pairs: readonly AuditPair[], threshold: number) {
  if (now?.key === null) {
    const pair = pairs.find(({ a, b }) => a.id === now.id || b.id === now.id);
    return pair ? selectPair(pair, threshold, now.id) : now;
  }
  const same = pairs.find(({ pairKey }) => pairKey === now?.key);
  // A new version of either SOP keeps the pair's key, but has another id.
  const ids = [same?.a.id, same?.b.id];
  if (now?.otherId && ids.includes(now.id) && ids.includes(now.otherId)) return now;
  const pair = same ?? pairs[0];
  return pair ? selectPair(pair, threshold) : null;
}

/** Empty when every SOP has been checked. */
export function uncheckedLine({ unchecked, model }: Pick<Audit, 'unchecked' | 'model'>): string {
  if (unchecked === 0) return '';
  const count = `${counted(unchecked, 'SOP')} ${unchecked === 1 ? 'isn’t' : 'aren’t'} checked yet.`;
  return model.state === 'ready' ? count : `${count} ${model.sentence}`;
}

export function emptyQueueLine(hasPairs: boolean, mineOnly: boolean, threshold: number, folder: string | null): string {
  if (hasPairs && mineOnly) return 'No possible duplicates to review among the SOPs you created.';
  if (hasPairs)
    return `No possible duplicates at ${similarityPercent(threshold)}% or above — lower the threshold to see more.`;
  return folder === null ? 'No possible duplicates to review.' : `No possible duplicates to review in “${folder}”.`;
}
