// What counts as a word, a letter or the same sign when a value is looked for in a text.

/** From, and up to but without; in UTF-16 code units. */
export type TextRange = [start: number, end: number];

const WORD_CHARACTER = /[\p{L}\p{N}_]/u;
const UNSPACED_SCRIPT = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const PATTERNS_KEPT = 2000;

/** Of a script that is written without spaces between its words. */
export const isUnspaced = (character: string): boolean => UNSPACED_SCRIPT.test(character);

export const countLettersAndDigits = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

/** A text as it is typed, pasted or read: in one line, and each letter with its accent as one character. */
export const collapseSpaces = (text: string): string => text.replace(/\s+/g, ' ').trim().normalize();

/** Equal for two texts that blur the same. */
export const keyOf = (text: string): string => collapseSpaces(text).toLowerCase();

function cutsWord(text: string, at: number): boolean {
  const before = [...text.slice(Math.max(0, at - 2), at)].at(-1) ?? '';
  const [after = ''] = text.slice(at, at + 2);
  return [before, after].every((character) => WORD_CHARACTER.test(character) && !isUnspaced(character));
}

export const wordAt = (text: string, start: number, end: number): boolean =>
  !cutsWord(text, start) && !cutsWord(text, end);

/** Signs that people type, and readers read, in place of each other. */
const SAME_SIGNS = ["'’‘ʼ′`´", '-‐‑–—−'];

function patternOf(character: string): string {
  const signs = SAME_SIGNS.find((group) => group.includes(character));
  return signs ? `[${signs}]` : character.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

const patterns = new Map<string, RegExp>();

/** Every value is searched in thousands of lines. */
function patternFor(value: string): RegExp {
  let pattern = patterns.get(value);
  if (!pattern) {
    const words = value.trim().split(/\s+/);
    pattern = new RegExp(words.map((word) => [...word].map(patternOf).join('')).join('\\s+'), 'giu');
    if (patterns.size >= PATTERNS_KEPT) patterns.clear();
    patterns.set(value, pattern);
  }
  return pattern;
}

function scan(text: string, pattern: RegExp, words: boolean): TextRange[] {
  const found: TextRange[] = [];
  pattern.lastIndex = 0;
  for (let match = pattern.exec(text); match; match = pattern.exec(text)) {
    const [first = ''] = match[0];
    if (!words || wordAt(text, match.index, pattern.lastIndex)) found.push([match.index, pattern.lastIndex]);
    else pattern.lastIndex = match.index + first.length;
  }
  return found;
}

/** In any case, and with any white space between the value's words. With `words`, no match cuts a word. */
export const findAll = (text: string, value: string, words = false): TextRange[] =>
  value.trim() === '' ? [] : scan(text, patternFor(value), words);

/** In order; those that overlap or touch become one. */
export function joinTextRanges(ranges: readonly TextRange[]): TextRange[] {
  const joined: TextRange[] = [];
  for (const [start, end] of ranges.toSorted(([a], [b]) => a - b)) {
    const last = joined.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else joined.push([start, end]);
  }
  return joined;
}

/** The ranges are in order and don't overlap. */
export function replaceRanges(text: string, ranges: readonly TextRange[], mask: string): string {
  const kept = [0, ...ranges.map(([, end]) => end)].map((from, at) => text.slice(from, ranges[at]?.[0]));
  return kept.join(mask);
}
