// Which words lie under a box that somebody drew.

import { collapseSpaces } from '../../shared/find-words.ts';
import { type TextLine, type TextWord, wordsOf } from '../../shared/reading.ts';
import { overlapOf, type Rect, shareInside, unionOf } from '../../shared/rects.ts';

const MOSTLY = 0.45;
const WORD_INSIDE = 0.6;
const SPLIT_GAP = 0.05;
const MAX_TEXT_LENGTH = 1000;

export interface BoxText {
  text: string;
  box: Rect;
}

/** The reader sometimes breaks a word into pieces that nearly touch. */
function joinSplitWords(words: readonly TextWord[], lineText: string, lineHeight: number): TextWord[] {
  const joined: TextWord[] = [];
  for (const word of words.toSorted((a, b) => a.box[0] - b.box[0])) {
    const last = joined.at(-1);
    const height = lineHeight || Math.max(word.box[3], last?.box[3] ?? 0);
    if (
      last?.at !== undefined &&
      word.at !== undefined &&
      word.box[0] - last.box[0] - last.box[2] < SPLIT_GAP * height
    ) {
      const text = lineText.slice(last.at, word.at + word.text.length);
      joined.splice(-1, 1, { text, at: last.at, box: unionOf([last.box, word.box]) });
    } else joined.push(word);
  }
  return joined;
}

/** The stretch of the line that these of its words span. */
export function textOfWords(lineText: string, words: readonly TextWord[]): string {
  const start = Math.min(...words.map(({ at }) => at ?? Number.NaN));
  const end = Math.max(...words.map(({ at = 0, text }) => at + text.length));
  const text = Number.isNaN(start) ? words.map((word) => word.text).join(' ') : lineText.slice(start, end);
  return collapseSpaces(text).slice(0, MAX_TEXT_LENGTH);
}

/** One text for each line that the box mostly covers, the largest first; else that of the line it covers most. */
export function boxTexts(
  reading: { lines: readonly TextLine[] } | null | undefined,
  box: Rect,
  usable: (text: string) => boolean = () => true,
): BoxText[] {
  const candidates = (reading?.lines ?? []).flatMap((line) => {
    const words = joinSplitWords(wordsOf(line), line.text, line.box[3]);
    const hit = words.filter((word) => shareInside(word.box, box) >= WORD_INSIDE);
    const text = textOfWords(line.text, hit);
    if (hit.length === 0 || !text || !usable(text)) return [];
    const union = unionOf(hit.map((word) => word.box));
    return [{ text, box: union, cover: shareInside(line.box, box), share: overlapOf(union, box) }];
  });
  candidates.sort((a, b) => b.share - a.share);
  const mostly = candidates.filter(({ cover }) => cover >= MOSTLY);
  return (mostly.length > 0 ? mostly : candidates.slice(0, 1))
    .filter(({ text }, at, all) => all.findIndex((other) => other.text.toLowerCase() === text.toLowerCase()) === at)
    .map(({ text, box }) => ({ text, box }));
}
