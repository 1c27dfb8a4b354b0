// Finds a value in what somebody wrote, or in what a text reader made of a picture: the one rule for pictures, texts,
// titles and speech. Only letters and digits are compared. A reader also loses and adds blanks, takes a letter for one
// that looks like it, and gets one or two of a long name wrong.

import { countLettersAndDigits, findAll, type TextRange, wordAt } from './find-words.ts';
import { isDigitAt, type Letters, type Likeness, lettersOf, withoutAccents } from './letters.ts';
import {
  createEndFinder,
  type EndFrom,
  MIN_LETTERS_FOR_MISTAKES,
  type Mistakes,
  mistakesIn,
  surePieces,
} from './mistakes.ts';

/** In a shorter value, blanks and signs count. */
const MIN_LETTERS = 4;
/** A shorter value has too many look-alikes that are other words. */
const MIN_LETTERS_ALIKE = 6;
/** A value as long as this is never a part of another word, so a blank beside it was lost. */
const MIN_LETTERS_TO_CUT = 8;
/** So much of a longer first word tells what was cut off. */
const MIN_LETTERS_LEFT = 6;

/** What readers also make of a letter with an accent. A short value allows for no other mistake. */
const ALSO_READ: Record<string, readonly string[]> = {
  ß: ['b', 'f', 's'],
  æ: ['ce', 'oe', 'a', 'e'],
  ł: ['t', 'k'],
  þ: ['b'],
  ñ: ['ni'],
  ř: ['f'],
  í: ['f'],
  ó: ['6'],
  ö: ['6'],
  ő: ['6', ''],
  ư: ['ur'],
};
const MOST_SPELLINGS = 50;
const SEARCHES_KEPT = 2000;
/** In characters: an SOP with a very long text, too, is searched anew after each key. */
const WRITTEN_KEPT = 2_000_000;

/** Where a line or a column ends, as the offset in its text, and whether the picture ends there too. */
export type TextEnds = ReadonlyMap<number, 'column' | 'picture'>;

export interface SearchedText {
  text: string;
  /** What a reader made of a picture. */
  isRead: boolean;
  ends: TextEnds;
  lettersAs(kind: Likeness): Letters;
}

function searchedText(text: string, isRead: boolean, ends: TextEnds): SearchedText {
  const known: Partial<Record<Likeness, Letters>> = {};
  // Where it was written, a "|" is no letter that was misread.
  const compared = isRead ? text : text.replaceAll('|', ' ');
  return { text, isRead, ends, lettersAs: (kind) => (known[kind] ??= lettersOf(compared, kind)) };
}

export const readText = (text: string, ends: TextEnds = new Map()): SearchedText => searchedText(text, true, ends);

/** The texts of an SOP are searched for every blur, whenever one of them changes. */
const written = new Map<string, SearchedText>();
let charactersKept = 0;

export function writtenText(text: string): SearchedText {
  const known = written.get(text);
  if (known) return known;
  charactersKept += text.length;
  if (charactersKept > WRITTEN_KEPT) {
    written.clear();
    charactersKept = text.length;
  }
  const searched = searchedText(text, false, new Map());
  written.set(text, searched);
  return searched;
}

function placesOf(piece: string, text: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(piece); at !== -1; at = text.indexOf(piece, at + 1)) places.push(at);
  return places;
}

/** Where in the text the value may begin. */
function startsOf({ pieces, most }: Search, text: string): Set<number> {
  const starts = new Set<number>();
  for (const { piece, at } of pieces) {
    for (const found of placesOf(piece, text)) {
      for (let shift = -most.all; shift <= most.all; shift++) starts.add(found - at + shift);
    }
  }
  return starts;
}

/** Also where a blank was lost, as in "4711Marta" or "MartaKowalczyk", or written as in "marta_2.png". */
function isEdge(text: string, at: number): boolean {
  const [before = '', after = ''] = [text[at - 1], text[at]];
  const isNewKind = /\d/.test(before) !== /\d/.test(after) || (/\p{Ll}/u.test(before) && /\p{Lu}/u.test(after));
  if (isNewKind || before === '_' || after === '_') return true;
  return wordAt(text, at, at) || /%[\da-f]{2}/i.test(text.slice(Math.max(0, at - 3), at));
}

const countBlanks = (text: string) => text.match(/\s+/g)?.length ?? 0;
/** Where it has a blank, or a sign that may be read as one, or a capital that may begin a word. */
const countGaps = (value: string) => value.match(/[^\p{L}\p{N}]+|(?<=\p{Ll})(?=\p{Lu})/gu)?.length ?? 0;

/** One way in which a value may be read. */
interface Search {
  value: string;
  kind: Likeness;
  letters: Letters;
  most: Mistakes;
  pieces: { piece: string; at: number }[];
  gaps: number;
  /** So many of its letters tell that a text which breaks off after them is this value. */
  least: number;
}

interface Found {
  range: TextRange;
  mistakes: number;
}

/** With as few mistakes as can be. */
function findAt(start: number, text: Letters, endFrom: EndFrom, most: Mistakes): Found | null {
  if (start < 0 || endFrom(0, start, most.plain, most.all) === -1) return null;
  for (let mistakes = 0; mistakes <= most.all; mistakes++) {
    const end = endFrom(0, start, Math.min(most.plain, mistakes), mistakes);
    const [from = 0, to = 0] = [text.from[start], text.to[end - 1]];
    if (end !== -1) return to > from ? { range: [from, to], mistakes } : null;
  }
  return null;
}

function spellingsOf(value: string): string[] {
  let spellings = [''];
  for (const letter of value) {
    const forms = [letter, ...(ALSO_READ[letter.toLowerCase()] ?? [])];
    spellings = forms.flatMap((form) => spellings.map((spelling) => spelling + form)).slice(0, MOST_SPELLINGS);
  }
  return spellings;
}

function searchFor(value: string, kind: Likeness, isRead: boolean): Search {
  const letters = lettersOf(value, kind);
  const most = isRead ? mistakesIn(letters) : { plain: 0, all: 0 };
  const firstWord = lettersOf(value.trim().split(/\s/, 1)[0] ?? '', kind).text.length;
  const least = Math.max(MIN_LETTERS, Math.min(MIN_LETTERS_LEFT, firstWord));
  return { value, kind, letters, most, pieces: surePieces(letters, most), gaps: countGaps(value), least };
}

function searchesFor(value: string, isRead: boolean): Search[] {
  const count = countLettersAndDigits(value);
  // Also as it stands: its first letter may be merged with one before it.
  const kinds: Likeness[] = count >= MIN_LETTERS_ALIKE ? [isRead ? 'read' : 'alike', 'plain'] : ['plain'];
  return (isRead && count < MIN_LETTERS_FOR_MISTAKES ? spellingsOf(value) : [value]).flatMap((spelling) =>
    kinds.map((kind) => searchFor(spelling, kind, isRead)),
  );
}

const searches = new Map<string, Search[]>();

/** Every value is searched in thousands of lines. */
function knownSearches(value: string, isRead: boolean): Search[] {
  const key = `${isRead} ${value}`;
  const known = searches.get(key) ?? searchesFor(value, isRead);
  if (searches.size >= SEARCHES_KEPT) searches.clear();
  searches.set(key, known);
  return known;
}

/** Whether a value that is one word may stand there in several: "North Gate" is Northgate, but "just in" is not Justin. */
function isOneWord(value: string, found: string, isRead: boolean): boolean {
  if (/^\p{Lu}/u.test(value) && /^\p{Ll}/u.test(found)) return false;
  return isRead ? !/[^\p{L}\p{N}\s]/u.test(found) : !/\s\p{Ll}/u.test(found);
}

/** Nobody loses a blank in writing, but an address joins names with other words. A number is never part of another. */
function isJoined(text: string, range: TextRange, gaps: number): boolean {
  const [from, to] = range;
  if (/\s/.test(text.slice(from, to)) || range.some((at) => /\d\d/.test(text.slice(at - 1, at + 1)))) return false;
  const [before] = /\S*$/.exec(text.slice(Math.max(0, from - 99), from)) ?? [];
  const [after] = /^\S*/.exec(text.slice(to, to + 99)) ?? [];
  return gaps > 0 || /@|\p{L}\.\p{L}/u.test(`${before}a${after}`);
}

function isLikely({ value, letters, most, gaps }: Search, where: SearchedText, found: Found, words: boolean): boolean {
  const { text, isRead } = where;
  const { range, mistakes } = found;
  const cuts = range.filter((at) => !isEdge(text, at));
  const isLong = letters.text.length >= MIN_LETTERS_TO_CUT;
  if (words && cuts.length > 0 && !isLong) return false;
  const piece = text.slice(...range);
  const added = Math.max(0, countBlanks(piece) - gaps);
  if (cuts.length > 0 && (words || added > 0)) {
    if (!isLong || (!isRead && !isJoined(text, range, gaps))) return false;
  }
  if (mistakes > 0) return mistakes + added + cuts.length <= most.all;
  return added === 0 || gaps > 0 || isOneWord(value, piece, isRead);
}

function findWhole(search: Search, where: SearchedText, words: boolean): Found[] {
  const { kind, letters, most } = search;
  const text = where.lettersAs(kind);
  const isExact = most.all === 0;
  const starts = isExact ? placesOf(letters.text, text.text) : [...startsOf(search, text.text)];
  if (starts.length === 0) return [];
  // Without mistakes, the value ends with the letters that were looked for.
  const endFrom: EndFrom = isExact ? (_, start) => start + letters.text.length : createEndFinder(letters, text);
  return starts
    .values()
    .map((start) => findAt(start, text, endFrom, most))
    .filter((one) => one !== null)
    .filter((one) => isLikely(search, where, one, words))
    .toArray();
}

const DOTS = /^\s?(?:…|\.\.)/;
const SIGNS = /^[^\p{L}\p{N}\s]*/u;

/** Whether a column may end after so many letters of the value: inside a later word, where no other value ends. */
function endsInLaterWord({ value, letters }: Search, count: number): boolean {
  const [end = 0, next = 0] = [letters.to[count - 1], letters.from[count]];
  return (
    count >= MIN_LETTERS_LEFT &&
    !isDigitAt(letters, count - 1) &&
    /[^\p{L}\p{N}]/u.test(value.slice(0, end)) &&
    !/\s/.test(value.slice(end, next))
  );
}

/** Where the text breaks off after `count` letters of the value, of which the first is its letter `at`; else -1. */
function breakAfter(search: Search, { text, ends }: SearchedText, letters: Letters, at: number, count: number): number {
  const [end = 0, next, afterNext = 0] = [letters.to[at + count - 1], letters.from[at + count], letters.to[at + count]];
  if (DOTS.test(text.slice(end, end + 3))) return end;
  // Of a letter that is cut through, the reader makes another one.
  for (const last of next === end ? [end, afterNext] : [end]) {
    const stop = last + (SIGNS.exec(text.slice(last, last + 9))?.[0].length ?? 0);
    const what = ends.get(stop);
    if (what === 'picture' || (what === 'column' && endsInLaterWord(search, count))) return last;
  }
  return -1;
}

/** Where the screen or the window's title had no room for the whole value, as in "Margarethe Hol…". */
function findCutOff(search: Search, where: SearchedText): Found[] {
  const { letters: value, kind, least } = search;
  const text = where.lettersAs(kind);
  const found: Found[] = [];
  if (value.text.length <= least) return found;
  const beginning = value.text.slice(0, least);
  for (const at of placesOf(beginning, text.text)) {
    const from = text.from[at] ?? 0;
    if (!isEdge(where.text, from)) continue;
    let count = least;
    while (count < value.text.length && value.text[count] === text.text[at + count]) count++;
    const to = count < value.text.length ? breakAfter(search, where, text, at, count) : -1;
    if (to !== -1) found.push({ range: [from, to], mistakes: Number.POSITIVE_INFINITY });
  }
  return found;
}

/** Those that are right come first, of these the longest: letters that were merged may have left out the last. */
function byCertainty(a: Found, b: Found): number {
  const lengthOf = ({ range: [from, to] }: Found) => to - from;
  return a.mistakes === 0 && b.mistakes === 0 ? lengthOf(b) - lengthOf(a) : a.mistakes - b.mistakes || 0;
}

/** In the text's order. With `words`, no match cuts a word. */
export function findValue(where: SearchedText, value: string, words: boolean): TextRange[] {
  if (countLettersAndDigits(value) < MIN_LETTERS) {
    return findAll(withoutAccents(where.text), withoutAccents(value), words);
  }
  const found = knownSearches(value, where.isRead).flatMap((search) => [
    ...findWhole(search, where, words),
    ...findCutOff(search, where),
  ]);
  if (found.length === 0) return [];
  const ranges: TextRange[] = [];
  const taken = new Uint8Array(where.text.length);
  for (const { range } of found.sort(byCertainty)) {
    if (taken.subarray(...range).includes(1)) continue;
    taken.fill(1, ...range);
    ranges.push(range);
  }
  return ranges.sort(([a], [b]) => a - b);
}
