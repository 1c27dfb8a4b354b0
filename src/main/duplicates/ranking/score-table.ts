// Remembers which vectors are near each other, so that one more vector costs one row of comparisons.

import { DUP_THRESHOLD_FLOOR } from '../../../shared/requests/duplicates.ts';
import { cosineSimilarity, norm, roundScore } from './similarity.ts';

export interface ScoreQuestion {
  /** The number of each SOP's vector. SOPs with the same text have the same. */
  members: number[];
  /** The vectors that the last question did not name. */
  fresh: [number: number, vector: Float32Array][];
  floor: number;
}

/** Two places in `members`, the earlier first, and their rounded score. */
export type Scored = [first: number, second: number, score: number];

interface Row {
  vector: Float32Array;
  norm: number;
  /** The scores against itself and the rows before it, by their numbers. */
  near: Map<number, number>;
}

export function createScoreTable() {
  const rows = new Map<number, Row>();
  let keptFrom = DUP_THRESHOLD_FLOOR;

  function add(number: number, vector: Float32Array): void {
    const row: Row = { vector, norm: norm(vector), near: new Map() };
    rows.set(number, row);
    // Three times as fast as a loop over the entries, which the engine does not optimise here.
    rows.forEach((earlier, other) => {
      const score = cosineSimilarity(vector, earlier.vector, row.norm, earlier.norm);
      if (score >= keptFrom) row.near.set(other, score);
    });
  }

  function keepOnly(wanted: (number: number) => boolean): void {
    const gone = [...rows.keys()].filter((number) => !wanted(number));
    for (const number of gone) rows.delete(number);
    for (const { near } of gone.length > 0 ? rows.values() : []) {
      for (const other of near.keys()) if (!rows.has(other)) near.delete(other);
    }
  }

  function keepScoresFrom(floor: number): void {
    if (floor >= keptFrom) return;
    keptFrom = floor;
    const all = [...rows];
    rows.clear();
    for (const [number, { vector }] of all) add(number, vector);
  }

  /** Most alike first, then by place. */
  return function pairsOf({ members, fresh, floor }: ScoreQuestion): Scored[] {
    const placesOf = Map.groupBy(members.keys(), (place) => members[place]);
    keepOnly((number) => placesOf.has(number));
    keepScoresFrom(floor);
    for (const [number, vector] of fresh) add(number, vector);

    const pairs: Scored[] = [];
    for (const [place, number] of members.entries()) {
      for (const [other, score] of rows.get(number)?.near ?? []) {
        for (const otherPlace of score >= floor ? (placesOf.get(other) ?? []) : []) {
          if (other === number && otherPlace >= place) continue;
          pairs.push([Math.min(place, otherPlace), Math.max(place, otherPlace), roundScore(score)]);
        }
      }
    }
    return pairs.sort((a, b) => b[2] - a[2] || a[0] - b[0] || a[1] - b[1]);
  };
}
