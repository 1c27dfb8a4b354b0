// Finds a word or phrase in a text: the one rule for what is read on pictures, what is said and what is written.

/** From, and up to but without; in UTF-16 code units. */
export type TextRange = [start: number, end: number];

const WORD_CHARACTER = /[\p{L}\p{N}_]/u;
const UNSPACED_SCRIPT = /[\p{scx=Han}\p{scx=Hira}\p{scx=Kana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}]/u;
const PATTERNS_KEPT = 2000;
/** A shorter value would be found inside too many words. */
export const RUN_ON_MIN_LENGTH = 4;

/** Of a script that is written without spaces between its words. */
export const isUnspaced = (character: string): boolean => UNSPACED_SCRIPT.test(character);

export const countLettersAndDigits = (text: string): number => text.match(/[\p{L}\p{N}]/gu)?.length ?? 0;

export const collapseSpaces = (text: string): string => text.replace(/\s+/g, ' ').trim();

/** Equal for two texts that blur the same. */
export const keyOf = (text: string): string => collapseSpaces(text).toLowerCase();

function cutsWord(text: string, at: number): boolean {
  const before = [...text.slice(Math.max(0, at - 2), at)].at(-1) ?? '';
  const [after = ''] = text.slice(at, at + 2);
  return [before, after].every((character) => WORD_CHARACTER.test(character) && !isUnspaced(character));
}

export const wordAt = (text: string, start: number, end: number): boolean =>
  !cutsWord(text, start) && !cutsWord(text, end);

const patterns = new Map<string, RegExp>();

/** Every value is searched in thousands of lines. */
function patternFor(value: string, gap: '\\s+' | '\\s*'): RegExp {
  let pattern = patterns.get(gap + value);
  if (!pattern) {
    const pieces = gap === '\\s+' ? value.trim().split(/\s+/) : [...value.replace(/\s+/g, '')];
    pattern = new RegExp(pieces.map((piece) => piece.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')).join(gap), 'giu');
    if (patterns.size >= PATTERNS_KEPT) patterns.clear();
    patterns.set(gap + value, pattern);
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
export function findAll(text: string, value: string, words = false): TextRange[] {
  return value.trim() === '' ? [] : scan(text, patternFor(value, '\\s+'), words);
}

/** For a text or a value whose spaces may be lost: spaces and the ends of words count for nothing. */
export function findRunOn(text: string, value: string, words = false): TextRange[] {
  const isLong = value.replace(/\s+/g, '').length >= RUN_ON_MIN_LENGTH;
  return isLong ? scan(text, patternFor(value, '\\s*'), false) : findAll(text, value, words);
}

/** In speech a value is also found with its spaces elsewhere: a screen's "NorthGate" is said "North Gate". */
export function findSpoken(text: string, value: string, words = false): TextRange[] {
  const asWritten = findAll(text, value, words);
  if (value.replace(/\s+/g, '').length < RUN_ON_MIN_LENGTH) return asWritten;
  const isNew = ([start, end]: TextRange) => asWritten.every(([from, to]) => to <= start || end <= from);
  return [...asWritten, ...scan(text, patternFor(value, '\\s*'), true).filter(isNew)].sort(([a], [b]) => a - b);
}

/** The ranges are in order and don't overlap. */
export function replaceRanges(text: string, ranges: readonly TextRange[], mask: string): string {
  return ranges.reduceRight((result, [start, end]) => result.slice(0, start) + mask + result.slice(end), text);
}
