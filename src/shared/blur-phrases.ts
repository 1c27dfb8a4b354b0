// Takes the phrases of a blur out of a text.

import { findValue, writtenText } from './find-value.ts';
import { countLettersAndDigits, joinTextRanges, replaceRanges } from './find-words.ts';

export const BLUR_MASK = '█████';

/** The text with each whole-word occurrence masked, and how many those were. */
export function maskBlurPhrases(text: string, phrases: readonly string[]) {
  const written = writtenText(text.normalize());
  const usable = new Set(phrases.map((phrase) => phrase.trim().normalize()));
  const found = [...usable]
    .filter((phrase) => countLettersAndDigits(phrase) >= 2)
    .flatMap((phrase) => findValue(written, phrase, true));
  const ranges = joinTextRanges(found);
  return { masked: ranges.length > 0 ? replaceRanges(written.text, ranges, BLUR_MASK) : text, hits: ranges.length };
}
