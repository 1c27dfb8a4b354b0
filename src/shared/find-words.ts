// Finds a word or phrase in a text: the one rule for what is read on pictures, what is said and what is written.

/** From, and up to but without; in UTF-16 code units. */
export type TextRange = [start: number, end: number];

const WORD_CHARACTER = /[\p{L}\p{N}_]/u;
const UNSPACED_SCRIPT = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const PATTERNS_KEPT = 2000;
/** A shorter value would be found inside too many words. */
const RUN_ON_MIN_LENGTH = 4;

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
const LOOKS_LIKE: Record<string, string> = { q: 'g', i: 'l', 1: 'l', 0: 'o', 5: 's' };
/** A shorter value has too many look-alikes that are other words. */
const LOOK_ALIKE_MIN_LENGTH = 6;

/** Letters that have no plain letter in them for Unicode. A zero with a stroke is read as a theta. */
const PLAIN_LETTERS: Record<string, string> = {
  ...{ ø: 'o', Ø: 'O', đ: 'd', Đ: 'D', ł: 'l', Ł: 'L', ı: 'i', ð: 'd', Ð: 'D', þ: 'p', Þ: 'P', θ: '0' },
};
/** Letters that are also written, and read, as two. */
export const LETTER_PAIRS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe' };

/** A reader drops accents from words of any length. No offset moves. */
export const withoutAccents = (text: string): string =>
  text.replace(/[\u00c0-\u04ff\u1e00-\u1fff]/g, (letter) => PLAIN_LETTERS[letter] ?? letter.normalize('NFD').charAt(0));

export const lookAlikeOf = (character: string): string => LOOKS_LIKE[character.toLowerCase()] ?? character;

/** Makes equal the letters that a text reader mistakes for each other, as in "Lindgvist". No offset moves. */
export const foldLookAlikes = (text: string): string => withoutAccents(text).replace(/[qi105]/gi, lookAlikeOf);

export const mayBeMisread = (value: string): boolean => countLettersAndDigits(value) >= LOOK_ALIKE_MIN_LENGTH;

/** A "|" may be a letter that was misread, but more often it stands between two words: no fold makes a letter of it. */
const STROKE = '[l|]';
/** An "rn" is also read as "m" or "rm", and of strokes in a row, as in "Ill", one is lost or doubled. */
const MISREAD_PIECES = /[lI|]{2,}|r[nm]|m|[sS]{2}|[aAoO][eE]|./gu;
const PIECES = /[sS]{2}|[aAoO][eE]|./gu;

function misreadPattern(piece: string, gap: string): string {
  const { length } = piece;
  if (/^[lI|]{2}/.test(piece)) return `${STROKE}(?:${gap}${STROKE}){${length - 2},${length}}`;
  if (/^r?[nm]$/.test(piece) && piece !== 'n') return `(?:r${gap}[mn]|m)`;
  const folded = foldLookAlikes(piece);
  return /^[l|]$/i.test(folded) ? STROKE : patternOf(folded, gap);
}

function patternOf(piece: string, gap: string): string {
  const pair = Object.entries(LETTER_PAIRS).find((forms) => forms.includes(piece.toLowerCase()));
  if (pair) return `(?:${pair[0]}|${[...pair[1]].join(gap)})`;
  const signs = SAME_SIGNS.find((group) => group.includes(piece));
  return signs ? `[${signs}]` : piece.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&');
}

const patterns = new Map<string, RegExp>();

/** Every value is searched in thousands of lines. */
function patternFor(value: string, gap: '\\s+' | '\\s*', misread: boolean): RegExp {
  const key = `${gap}${misread}${value}`;
  let pattern = patterns.get(key);
  if (!pattern) {
    const keepsWords = gap === '\\s+';
    const within = keepsWords ? '' : gap;
    const words = keepsWords ? value.trim().split(/\s+/) : [value.replace(/\s+/g, '')];
    const piecesOf = (word: string) =>
      misread
        ? (withoutAccents(word).match(MISREAD_PIECES) ?? []).map((piece) => misreadPattern(piece, within))
        : (word.match(PIECES) ?? []).map((piece) => patternOf(piece, within));
    pattern = new RegExp(words.map((word) => piecesOf(word).join(within)).join(gap), 'giu');
    if (patterns.size >= PATTERNS_KEPT) patterns.clear();
    patterns.set(key, pattern);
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

/**
 * In any case, and with any white space between the value's words. With `words`, no match cuts a word. With `misread`,
 * a reader's mistakes count for nothing; the text must then be a folded one.
 */
export function findAll(text: string, value: string, words = false, misread = false): TextRange[] {
  return value.trim() === '' ? [] : scan(text, patternFor(value, '\\s+', misread), words);
}

/** For a text or a value whose spaces may be lost: spaces and the ends of words count for nothing. */
export function findRunOn(text: string, value: string, words = false, misread = false): TextRange[] {
  const isLong = value.replace(/\s+/g, '').length >= RUN_ON_MIN_LENGTH;
  return isLong ? scan(text, patternFor(value, '\\s*', misread), false) : findAll(text, value, words, misread);
}

/** In speech a value is also found with its spaces elsewhere: a screen's "NorthGate" is said "North Gate". */
export function findSpoken(text: string, value: string, words = false, misread = false): TextRange[] {
  const asWritten = findAll(text, value, words, misread);
  if (value.replace(/\s+/g, '').length < RUN_ON_MIN_LENGTH) return asWritten;
  const isNew = ([start, end]: TextRange) => asWritten.every(([from, to]) => to <= start || end <= from);
  return [...asWritten, ...scan(text, patternFor(value, '\\s*', misread), true).filter(isNew)].sort(
    ([a], [b]) => a - b,
  );
}

/** The ranges are in order and don't overlap. */
export function replaceRanges(text: string, ranges: readonly TextRange[], mask: string): string {
  return ranges.reduceRight((result, [start, end]) => result.slice(0, start) + mask + result.slice(end), text);
}
