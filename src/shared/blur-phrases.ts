// Takes the phrases of a blur out of a text.

import {
  countLettersAndDigits,
  findSpoken,
  foldLookAlikes,
  mayBeMisread,
  replaceRanges,
  withoutAccents,
} from './find-words.ts';

export const BLUR_MASK = '█████';

/** Longest first, so that a phrase inside a longer one is not found in what is left of it. */
function blurPhraseList(phrases: readonly string[]): string[] {
  const usable = phrases
    .map((phrase) => phrase.trim().normalize())
    .filter((phrase) => countLettersAndDigits(phrase) >= 2);
  return [...new Set(usable)].sort((a, b) => b.length - a.length);
}

/**
 * The text with each whole-word occurrence masked, and how many those were.
 * A phrase that was read on a picture may have lost its spaces and be misread, so it is found as in speech.
 */
export function maskBlurPhrases(text: string, phrases: readonly string[], find = findSpoken) {
  let hits = 0;
  const masked = blurPhraseList(phrases).reduce((result, phrase) => {
    const misread = mayBeMisread(phrase);
    const ranges = find((misread ? foldLookAlikes : withoutAccents)(result), withoutAccents(phrase), true, misread);
    hits += ranges.length;
    return replaceRanges(result, ranges, BLUR_MASK);
  }, text.normalize());
  return { masked: hits > 0 ? masked : text, hits };
}
