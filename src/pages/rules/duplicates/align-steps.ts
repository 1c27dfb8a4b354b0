// Lays the steps of two SOPs side by side: a global alignment with a linear gap cost, scored on shared words.

import { plainWords } from '../../../shared/plain-words.ts';

/**
 * A pair scores its similarity less 0.45, and leaving both steps unpaired costs 2 × 0.12 = 0.24.
 * So two lone steps are paired from a similarity of about 0.21, and from 0.5 the pair counts as a
 * match.
 */
const ALIGN_DIAGONAL_COST = 0.45;
const ALIGN_GAP_PENALTY = 0.12;
const ALIGN_MATCH_MIN = 0.5;

export const ALIGNMENT_MARKS = Object.freeze({
  match: { glyph: '≈', label: 'Matching step' },
  differ: { glyph: '≠', label: 'Step differs' },
  'only-a': { glyph: '+', label: 'Only in Document A' },
  'only-b': { glyph: '+', label: 'Only in Document B' },
});

interface Worded {
  instruction?: string;
  notes?: string;
}

export interface AlignmentRow<Step> {
  kind: keyof typeof ALIGNMENT_MARKS;
  a: { step: Step; idx: number } | null;
  b: { step: Step; idx: number } | null;
  score: number;
}

const stepWordSet = ({ instruction = '', notes = '' }: Worded) => new Set(plainWords(`${instruction} ${notes}`));

/**
 * Shared words divided by all distinct words: {a, b, c} and {a, d, e} give 1 / (3 + 3 − 1) = 0.2.
 * Two steps without words count as equal, which also avoids 0 / 0. The defaults serve the table's
 * edges, where one side has no step.
 */
function wordSetSimilarity(a = new Set<string>(), b = new Set<string>()): number {
  let shared = 0;
  for (const word of a) if (b.has(word)) shared++;
  return a.size + b.size === 0 ? 1 : shared / (a.size + b.size - shared);
}

export function alignSteps<Step extends Worded>(stepsA: readonly Step[], stepsB: readonly Step[]) {
  const [wordsA, wordsB] = [stepsA.map(stepWordSet), stepsB.map(stepWordSet)];
  const width = stepsB.length + 1;
  const table = new Float64Array((stepsA.length + 1) * width);
  // Outside the table nothing can win, so the first row and column are reached by gaps alone.
  const best = (i: number, j: number) => (i < 0 || j < 0 ? Number.NEGATIVE_INFINITY : (table[i * width + j] ?? 0));

  /** The three ways to have used up `i` steps of A and `j` of B. */
  function waysTo(i: number, j: number) {
    const score = wordSetSimilarity(wordsA[i - 1], wordsB[j - 1]);
    const diagonal = best(i - 1, j - 1) + (score - ALIGN_DIAGONAL_COST);
    return { score, diagonal, up: best(i - 1, j) - ALIGN_GAP_PENALTY, left: best(i, j - 1) - ALIGN_GAP_PENALTY };
  }

  // Cell 0, nothing used on either side, stays 0. Going row by row, the cells above, to the left
  // and diagonally before are filled already.
  for (let cell = 1; cell < table.length; cell++) {
    const { diagonal, up, left } = waysTo(Math.floor(cell / width), cell % width);
    table[cell] = Math.max(diagonal, up, left);
  }

  const side = (steps: readonly Step[], idx: number) => (steps[idx] ? { step: steps[idx], idx } : null);
  const rows: AlignmentRow<Step>[] = [];
  // Walks back from the last cell, working out the three ways again instead of storing the choice.
  // The rows come out last first, hence the reversal at the end.
  for (let [i, j] = [stepsA.length, stepsB.length]; i > 0 || j > 0; ) {
    const { score, diagonal, up, left } = waysTo(i, j);
    const paired = score >= ALIGN_MATCH_MIN ? 'match' : 'differ';
    // A tie goes to the pair. At an edge the diagonal is minus infinity, so neither index falls
    // below 0.
    if (diagonal >= Math.max(up, left)) rows.push({ kind: paired, a: side(stepsA, --i), b: side(stepsB, --j), score });
    else if (up >= left) rows.push({ kind: 'only-a', a: side(stepsA, --i), b: null, score: 0 });
    else rows.push({ kind: 'only-b', a: null, b: side(stepsB, --j), score: 0 });
  }
  return rows.reverse();
}

/**
 * Unpaired steps of both documents are added into one number.
 */
export function alignmentCounts(rows: readonly AlignmentRow<unknown>[]) {
  const count = (wanted: string) => rows.filter(({ kind }) => kind === wanted).length;
  return { match: count('match'), differ: count('differ'), only: count('only-a') + count('only-b') };
}
