// Selecting spoken words to blur them: whole words, a clean text, and a place for the button.

import { collapseSpaces, countLettersAndDigits, isUnspaced, type TextRange } from '../../../shared/find-words.ts';
import { clamp } from '../../../shared/numbers.ts';
import { MAX_TEXT } from '../../../shared/privacy-review.ts';

const WORD_CHARACTER = /[\p{L}\p{M}\p{N}_@.'’-]/u;
const AT_THE_ENDS = /^[\s.,;:!?"'“”‘’()[\]。、，]+|[\s.,;:!?"'“”‘’()[\]。、，]+$/g;
const BUTTON = { halfWidth: 66, lift: 40 };

/** The word that this offset would cut. In a script without spaces no offset cuts one. */
export function wordAt(text: string, at: number): TextRange | null {
  const isInWord = (index: number) => WORD_CHARACTER.test(text.charAt(index)) && !isUnspaced(text.charAt(index));
  if (!isInWord(at - 1) || !isInWord(at)) return null;
  let [start, end] = [at, at];
  while (isInWord(start - 1)) start--;
  while (isInWord(end)) end++;
  return [start, end];
}

/** A word that is selected by half or more is taken whole, and any other is left out. */
export function snapToWords(text: string, from: number, to: number): TextRange {
  const first = clamp(from, 0, text.length);
  const last = clamp(to, first, text.length);
  const isTaken = ([start, end]: TextRange) => (Math.min(end, last) - Math.max(start, first)) * 2 >= end - start;
  const [opening, closing] = [wordAt(text, first), wordAt(text, last)];
  if (opening && opening[0] === closing?.[0]) return isTaken(opening) ? opening : [first, first];
  let start = opening ? opening[isTaken(opening) ? 0 : 1] : first;
  let end = closing ? closing[isTaken(closing) ? 1 : 0] : last;
  while (start < end && /\s/.test(text.charAt(start))) start++;
  while (start < end && /\s/.test(text.charAt(end - 1))) end--;
  return [start, end];
}

/** Null for what can't be blurred; the dots are those of a word that is blurred already. */
export function cleanSelection(selected: string): string | null {
  const text = collapseSpaces(selected).replace(AT_THE_ENDS, '');
  return text.length < 2 || text.length > MAX_TEXT || /[•…]/.test(text) || !countLettersAndDigits(text) ? null : text;
}

type Edges = Pick<DOMRect, 'left' | 'top' | 'right' | 'bottom'>;

/** Over the selection, and inside the transcript. */
export function labelPoint(selection: Edges, container: Edges): { x: number; y: number } {
  const hasExtent = selection.right > selection.left || selection.bottom > selection.top;
  const { left, right, top } = hasExtent ? selection : { ...container, top: (container.top + container.bottom) / 2 };
  const between = (value: number, low: number, high: number) =>
    Math.round(high < low ? (low + high) / 2 : clamp(value, low, high));
  return {
    x: between((left + right) / 2, container.left + BUTTON.halfWidth, container.right - BUTTON.halfWidth),
    y: between(top, container.top + BUTTON.lift, container.bottom),
  };
}

export interface PickPoint {
  text: string;
  x: number;
  y: number;
}

/** The button stays where it came while the selection is adjusted, and moves when that is settled. */
export const pickPoint = (previous: PickPoint | null, next: PickPoint, isSettled: boolean): PickPoint =>
  previous && !isSettled ? { ...previous, text: next.text } : next;
