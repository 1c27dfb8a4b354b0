// Where a value ends in what a text reader made of it, with a letter or two wrong, lost or added.

import { isAccentedAt, isDigitAt, type Letters } from './letters.ts';

/** With fewer letters, a wrong one makes another name. */
export const MIN_LETTERS_FOR_MISTAKES = 7;
const LETTERS_FOR_TWO = 12;
/** Of a long name's letters, with accents among them. */
const MOST_MISTAKEN = 0.3;

/** How many letters may be wrong: of those without an accent, and in all. Readers make anything of one with an accent. */
export interface Mistakes {
  plain: number;
  all: number;
}

export function mistakesIn(letters: Letters): Mistakes {
  const places = Array.from(letters.text.split(''), (_, at) => at).filter((at) => !isDigitAt(letters, at));
  const plain = [MIN_LETTERS_FOR_MISTAKES, LETTERS_FOR_TWO].filter((least) => places.length >= least).length;
  const isAccented = plain > 0 && places.some((at) => isAccentedAt(letters, at));
  return { plain, all: isAccented ? Math.max(plain, Math.floor(places.length * MOST_MISTAKEN)) : plain };
}

export type EndFrom = (v: number, t: number, plain: number, all: number) => number;

/** Gives where the value, from `v` on, ends in the text if it goes on at `t`; -1 when it doesn't. A digit is never a mistake. */
export function createEndFinder(value: Letters, text: Letters): EndFrom {
  /** With how many mistakes each was tried. In a long value with many accents, countless ways lead to the same one. */
  const deadEnds = new Map<string, number>();
  const leftAfter = (v: number, plain: number) => (isAccentedAt(value, v) ? plain : plain - 1);

  function endAfterMistake(v: number, t: number, plain: number, all: number): number {
    const isOver = t >= text.text.length;
    const left = leftAfter(v, plain);
    let end = -1;
    if (left >= 0 && !isDigitAt(value, v)) {
      if (!isOver) end = endFrom(v + 1, t + 1, left, all - 1);
      if (end === -1) end = endFrom(v + 1, t, left, all - 1);
    }
    if (end !== -1 || v === 0 || isOver || isDigitAt(text, t) || leftAfter(v - 1, plain) < 0) return end;
    return endFrom(v, t + 1, leftAfter(v - 1, plain), all - 1);
  }

  function endFrom(v: number, t: number, plain: number, all: number): number {
    while (v < value.text.length && value.text[v] === text.text[t]) {
      v++;
      t++;
    }
    if (v === value.text.length) return t;
    if (all === 0) return -1;
    const place = `${v} ${t} ${plain}`;
    if (all <= (deadEnds.get(place) ?? 0)) return -1;
    const end = endAfterMistake(v, t, plain, all);
    if (end === -1) deadEnds.set(place, all);
    return end;
  }
  return endFrom;
}

/** More pieces than there may be plain mistakes, so that one of them is read as it is. */
export function surePieces(value: Letters, { plain: mistakes, all }: Mistakes): { piece: string; at: number }[] {
  const { text } = value;
  for (let length = Math.floor(text.length / (mistakes + 1)); length > 0; length--) {
    const pieces: { piece: string; at: number }[] = [];
    for (let from = 0, to = 1; to <= text.length; to++) {
      if (all > mistakes && isAccentedAt(value, to - 1)) from = to;
      else if (to - from === length) {
        pieces.push({ piece: text.slice(from, to), at: from });
        from = to;
      }
    }
    if (pieces.length > mistakes) return pieces;
  }
  return [{ piece: text, at: 0 }];
}
