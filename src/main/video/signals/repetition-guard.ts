// Speech recognition can fall into a loop and write one word or phrase over and over. The first of them is kept.

import type { SpeechSegment } from '../../../shared/recording.ts';

const MAX_PHRASE_WORDS = 300;
/** The longest silence across which a loop is followed. */
const MAX_GAP_SECONDS = 1.5;
export const MAX_WINDOW_WORDS = 1000;
const MAX_PASSES = 4;
/**
 * "go go go" may be meant and stays; a fourth "go" makes it a loop.
 */
const COPIES_NEEDED = Object.freeze({ word: 4, phrase: 3 });

interface Token {
  word: string;
  /** What is compared: "Okay," and "okay" are one word. */
  key: string;
  /**
   * Index in the sorted segments, by which the kept words find their way back.
   */
  segment: number;
}

type AreJoined = (earlier: Token, later: Token) => boolean;

const wordsOf = (text: string) => text.match(/\S+/g) ?? [];
const textOf = (tokens: readonly Token[]) => tokens.map(({ word }) => word).join(' ');
/**
 * A word of mere punctuation gets an empty key.
 */
const tokensOf = (text: string, segment: number): Token[] =>
  wordsOf(text).map((word) => ({ word, key: word.toLowerCase().replace(/[^\p{L}\p{N}']/gu, ''), segment }));

/** For each position, the next one at which the same two words follow each other. */
function nextSamePair(keys: readonly string[]): (number | undefined)[] {
  const next = new Array<number | undefined>(keys.length);
  const seenAt = new Map<string, number>();
  // Backwards, so that the map holds the nearest later place of a pair when it is read.
  for (let at = keys.length - 2; at >= 0; at--) {
    const pair = `${keys[at]} ${keys[at + 1]}`;
    next[at] = seenAt.get(pair);
    seenAt.set(pair, at);
  }
  return next;
}

function loopFinder(tokens: readonly Token[], areJoined: AreJoined) {
  const keys = tokens.map(({ key }) => key);
  const next = nextSamePair(keys);
  let breaks = 0;
  // The number rises at each break, so two positions with the same number have no break between
  // them. The first token is compared with itself.
  const stretchOf = tokens.map((token, at) => (areJoined(tokens[at - 1] ?? token, token) ? breaks : ++breaks));

  // Candidate lengths of a phrase, shortest first. A copy of two or more words must begin with the
  // same pair, so only those places are tried.
  function* periodsAt(start: number) {
    if (keys[start + 1] === keys[start]) yield 1;
    for (let at = next[start]; at !== undefined && at - start <= MAX_PHRASE_WORDS; at = next[at]) {
      if (at - start >= 2) yield at - start;
    }
  }

  function copiesAt(start: number, period: number): number {
    let end = start + period;
    // Behind the last token `stretchOf` is undefined, which ends the walk. For "click it click it
    // click it click" it stops at 7, and 7 / 2 gives three whole copies.
    while (stretchOf[end] === stretchOf[start] && keys[end] === keys[end - period]) end++;
    return Math.floor((end - start) / period);
  }

  return (start: number): { period: number; copies: number } | null => {
    for (const period of periodsAt(start)) {
      const needed = period === 1 ? COPIES_NEEDED.word : COPIES_NEEDED.phrase;
      // Longer periods need even more words, so none of them can fit either.
      if (start + needed * period > keys.length) break;
      const copies = copiesAt(start, period);
      // Without the check for a key that is not empty, "- - - -" would be a loop.
      if (copies >= needed && keys.slice(start, start + period).some(Boolean)) return { period, copies };
    }
    return null;
  };
}

/** In several passes, because a loop can hold loops. */
function collapse(all: Token[], areJoined: AreJoined): Token[] {
  let tokens = all;
  for (let pass = 0; pass < MAX_PASSES; pass++) {
    // Made anew in each pass, since dropping words shifts the positions. "a a a a b" three times
    // becomes "a b a b a b", then "a b".
    const loopAt = loopFinder(tokens, areJoined);
    const kept: Token[] = [];
    for (let at = 0; at < tokens.length; ) {
      const { period, copies } = loopAt(at) ?? { period: 1, copies: 1 };
      kept.push(...tokens.slice(at, at + period));
      // Skips whole copies only; the start of an unfinished one is kept.
      at += period * copies;
    }
    if (kept.length === tokens.length) break;
    tokens = kept;
  }
  return tokens;
}

export const collapseRepeats = (text: string): string => textOf(collapse(tokensOf(text, 0), () => true));

/** Follows loops across the borders of segments. The answer is in time order. */
export function collapseSegmentRepeats(given: readonly SpeechSegment[]): SpeechSegment[] {
  // A time that is not finite would upset the sorting and the gaps. Text breaks ties, so the given
  // order has no effect.
  const sorted = given
    .filter(({ start, end }) => Number.isFinite(start) && Number.isFinite(end))
    .sort((a, b) => a.start - b.start || a.end - b.end || Number(a.text > b.text) - Number(a.text < b.text));
  // Segments that overlap have a negative gap and are joined.
  const areJoined: AreJoined = (a, b) =>
    a.segment === b.segment || (sorted[b.segment]?.start ?? 0) - (sorted[a.segment]?.end ?? 0) <= MAX_GAP_SECONDS;
  const all = sorted.flatMap(({ text }, at) => tokensOf(text, at));
  const kept = Map.groupBy(collapse(all, areJoined), ({ segment }) => segment);
  // A segment whose words were all repeats of an earlier one ends up empty and is dropped below.
  const segments = sorted.map((segment, at) => ({ ...segment, text: textOf(kept.get(at) ?? []) }));
  return segments.filter(({ text }) => text !== '');
}

/**
 * A negative `left` counts as zero. "a b c" with 2 left gives "a b", 2 words, cut.
 */
export function keepWords(text: string, left: number): { text: string; words: number; cut: boolean } {
  const words = wordsOf(text);
  const kept = words.slice(0, Math.max(0, left));
  return { text: kept.join(' '), words: kept.length, cut: kept.length < words.length };
}
