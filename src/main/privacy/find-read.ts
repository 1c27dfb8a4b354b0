// Finds a value in what a text reader made of a picture. A reader loses and adds blanks, signs and accents, takes a letter
// for one that looks like it, and in a long name it gets one or two wrong. So only letters and digits are compared.

import {
  countLettersAndDigits,
  findAll,
  LETTER_PAIRS,
  lookAlikeOf,
  mayBeMisread,
  type TextRange,
  withoutAccents,
  wordAt,
} from '../../shared/find-words.ts';

/** So many letters make one that is wrong, and then two, a mistake of the reader's rather than another name. */
const LETTERS_FOR_MISTAKES = [7, 12];
/** Of a long name's letters, with accents among them. */
const MOST_MISTAKEN = 0.3;
/** In a shorter value, blanks and signs count. */
const MIN_LETTERS = 4;
/** A value as long as this is never a part of another word, so a blank beside it was lost. */
const MIN_LETTERS_TO_CUT = 8;

/** What readers also make of a letter with an accent. A short value allows for no other mistake. */
const ALSO_READ: Record<string, readonly string[]> = {
  ...{ ß: ['b', 'f', 's'], æ: ['ce', 'oe', 'a', 'e'], ł: ['t', 'k'], þ: ['b'], ñ: ['ni'], ř: ['f'], í: ['f'] },
  ...{ ó: ['6'], ö: ['6'], ő: ['6', ''], ư: ['ur'] },
};
const MOST_SPELLINGS = 50;
const SEARCHES_KEPT = 2000;

interface Character {
  /** In lower case and without accents; empty for a sign. */
  plain: string;
  /** The same for all that look like it. */
  folded: string;
  isDigit: boolean;
  isAccented: boolean;
}

/** The characters of a text that count; each list has one entry for each of them. */
interface Letters {
  text: string;
  sources: Character[];
  from: number[];
  to: number[];
}

/** What was read, as it stands and in letters. */
export interface ReadText {
  text: string;
  plain: Letters;
  folded: Letters;
}

function characterOf(written: string): Character {
  const bare = withoutAccents(written).toLowerCase();
  const plain = /[\p{L}\p{N}]/u.test(bare) ? (LETTER_PAIRS[bare] ?? bare) : '';
  return {
    plain,
    folded: written === '|' ? 'l' : [...plain].map(lookAlikeOf).join(''),
    isDigit: /\p{N}/u.test(written),
    isAccented: plain !== '' && plain !== written.toLowerCase(),
  };
}

/** Screens hold few different ones, again and again. */
const characters = new Map<string, Character>();

function knownCharacter(written: string): Character {
  const character = characters.get(written) ?? characterOf(written);
  characters.set(written, character);
  return character;
}

/** A web address writes some characters as numbers, as in "Marta%20Kowalczyk". */
const WRITTEN = /(?:%[\da-f]{2})+|./gisu;

function charactersIn(written: string): string[] {
  if (written.length < 3) return [written];
  try {
    return [...decodeURIComponent(written)];
  } catch {
    return [...written];
  }
}

/** An "rn" is also read as "m" or "rm", and of several strokes or equal digits in a row one is lost or doubled. */
function mergedWith(word: readonly string[], letter: string): string | null {
  const last = word.at(-1);
  if (last === 'r' && (letter === 'n' || letter === 'm')) return 'm';
  return last === letter && word.at(-2) === letter ? letter : null;
}

function lettersOf(written: string, kind: 'plain' | 'folded'): Letters {
  const letters: string[] = [];
  const found: Omit<Letters, 'text'> = { sources: [], from: [], to: [] };
  // What ends one word and begins the next, as in "Mr Nowak", is never merged.
  let wordBegins = 0;
  for (const { 0: piece, index: at } of written.matchAll(WRITTEN)) {
    for (const source of charactersIn(piece).map(knownCharacter)) {
      if (source[kind] === '') wordBegins = letters.length;
      for (const letter of source[kind].split('')) {
        const merged =
          kind === 'folded' ? mergedWith(letters.slice(Math.max(wordBegins, letters.length - 2)), letter) : null;
        if (merged) {
          letters[letters.length - 1] = merged;
          found.to[letters.length - 1] = at + piece.length;
          continue;
        }
        letters.push(letter);
        found.sources.push(source);
        found.from.push(at);
        found.to.push(at + piece.length);
      }
    }
  }
  return { text: letters.join(''), ...found };
}

export const readText = (text: string): ReadText => ({
  text,
  plain: lettersOf(text, 'plain'),
  folded: lettersOf(text, 'folded'),
});

/** How many letters may be wrong: of those without an accent, and in all. Readers make anything of one with an accent. */
interface Mistakes {
  plain: number;
  all: number;
}

function mistakesIn({ sources }: Letters): Mistakes {
  const letters = sources.filter(({ isDigit }) => !isDigit);
  const plain = LETTERS_FOR_MISTAKES.filter((least) => letters.length >= least).length;
  const isAccented = plain > 0 && letters.some((letter) => letter.isAccented);
  return { plain, all: isAccented ? Math.max(plain, Math.floor(letters.length * MOST_MISTAKEN)) : plain };
}

type EndFrom = (v: number, t: number, plain: number, all: number) => number;

/** Gives where the value, from `v` on, ends in the text if it goes on at `t`; -1 when it doesn't. A digit is never a mistake. */
function createEndFinder(value: Letters, text: Letters): EndFrom {
  /** With how many mistakes each was tried. In a long value with many accents, countless ways lead to the same one. */
  const deadEnds = new Map<string, number>();

  function endAfterMistake(v: number, t: number, plain: number, all: number): number {
    const letter = value.sources[v];
    const other = text.sources[t];
    let end = -1;
    const left = letter?.isAccented ? plain : plain - 1;
    if (left >= 0 && !letter?.isDigit) {
      if (other) end = endFrom(v + 1, t + 1, left, all - 1);
      if (end === -1) end = endFrom(v + 1, t, left, all - 1);
    }
    if (end !== -1 || v === 0 || !other || other.isDigit) return end;
    const leftAfter = value.sources[v - 1]?.isAccented ? plain : plain - 1;
    return leftAfter < 0 ? -1 : endFrom(v, t + 1, leftAfter, all - 1);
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
function surePieces({ text, sources }: Letters, { plain: mistakes, all }: Mistakes): { piece: string; at: number }[] {
  for (let length = Math.floor(text.length / (mistakes + 1)); length > 0; length--) {
    const pieces: { piece: string; at: number }[] = [];
    for (let from = 0, to = 1; to <= text.length; to++) {
      if (all > mistakes && sources[to - 1]?.isAccented) from = to;
      else if (to - from === length) {
        pieces.push({ piece: text.slice(from, to), at: from });
        from = to;
      }
    }
    if (pieces.length > mistakes) return pieces;
  }
  return [{ piece: text, at: 0 }];
}

/** Where in the text the value may begin. */
function startsOf({ pieces, most }: Search, text: string): Set<number> {
  const starts = new Set<number>();
  for (const { piece, at } of pieces) {
    for (let found = text.indexOf(piece); found !== -1; found = text.indexOf(piece, found + 1)) {
      for (let shift = -most.all; shift <= most.all; shift++) starts.add(found - at + shift);
    }
  }
  return starts;
}

/** Also where a blank was lost, as in "4711Marta" or "MartaKowalczyk". */
function isEdge(text: string, at: number): boolean {
  const [before = '', after = ''] = [text[at - 1], text[at]];
  const isNewKind = /\d/.test(before) !== /\d/.test(after) || (/\p{Ll}/u.test(before) && /\p{Lu}/u.test(after));
  return isNewKind || wordAt(text, at, at) || /%[\da-f]{2}/i.test(text.slice(Math.max(0, at - 3), at));
}

const countBlanks = (text: string) => text.match(/\s+/g)?.length ?? 0;
/** Where it has a blank, or a sign that may be read as one. */
const countGaps = (value: string) => value.match(/[^\p{L}\p{N}]+/gu)?.length ?? 0;

/** One way in which a value may be read. */
interface Search {
  kind: 'folded' | 'plain';
  letters: Letters;
  most: Mistakes;
  pieces: { piece: string; at: number }[];
  gaps: number;
}

interface Found {
  range: TextRange;
  mistakes: number;
}

/** With as few mistakes as can be. */
function findAt(start: number, text: Letters, endFrom: EndFrom, most: Mistakes): Found | null {
  const endWith = (mistakes: number) => endFrom(0, start, Math.min(most.plain, mistakes), mistakes);
  if (start < 0 || endWith(most.all) === -1) return null;
  let mistakes = 0;
  while (endWith(mistakes) === -1) mistakes++;
  const [from = 0, to = 0] = [text.from[start], text.to[endWith(mistakes) - 1]];
  return to > from ? { range: [from, to], mistakes } : null;
}

function spellingsOf(value: string): string[] {
  let spellings = [''];
  for (const letter of value.toLowerCase()) {
    const forms = [letter, ...(ALSO_READ[letter] ?? [])];
    spellings = forms.flatMap((form) => spellings.map((spelling) => spelling + form)).slice(0, MOST_SPELLINGS);
  }
  return spellings;
}

/** Letters that may be merged are also searched as they are: a reader may have lost or added a blank between them. */
function kindsFor(value: string): ('folded' | 'plain')[] {
  if (!mayBeMisread(value)) return ['plain'];
  const joined = lettersOf(value, 'plain').text;
  return lettersOf(joined, 'folded').text.length < joined.length ? ['folded', 'plain'] : ['folded'];
}

function searchesFor(value: string): Search[] {
  const spellings = countLettersAndDigits(value) < (LETTERS_FOR_MISTAKES[0] ?? 0) ? spellingsOf(value) : [value];
  return spellings.flatMap((spelling) =>
    kindsFor(spelling).map((kind) => {
      const letters = lettersOf(spelling, kind);
      const most = mistakesIn(letters);
      return { kind, letters, most, pieces: surePieces(letters, most), gaps: countGaps(spelling) };
    }),
  );
}

const searches = new Map<string, Search[]>();

/** Every value is searched in thousands of lines. */
function knownSearches(value: string): Search[] {
  const known = searches.get(value) ?? searchesFor(value);
  if (searches.size >= SEARCHES_KEPT) searches.clear();
  searches.set(value, known);
  return known;
}

function find(search: Search, read: ReadText, words: boolean): Found[] {
  const { kind, letters, most, gaps } = search;
  const { text } = read;
  const mayCut = !words || letters.text.length >= MIN_LETTERS_TO_CUT;
  function isLikely({ range, mistakes }: Found): boolean {
    if (!mayCut && !range.every((at) => isEdge(text, at))) return false;
    const added = Math.max(0, countBlanks(text.slice(...range)) - gaps);
    return mistakes === 0 || mistakes + added <= most.all;
  }
  const endFrom = createEndFinder(letters, read[kind]);
  return [...startsOf(search, read[kind].text)]
    .map((start) => findAt(start, read[kind], endFrom, most))
    .filter((one) => one !== null)
    .filter(isLikely);
}

/** With `words`, no match cuts a word. */
export function findRead(read: ReadText, value: string, words: boolean): TextRange[] {
  if (countLettersAndDigits(value) < MIN_LETTERS) {
    return findAll(withoutAccents(read.text), withoutAccents(value), words);
  }
  const found = knownSearches(value).flatMap((search) => find(search, read, words));
  const ranges: TextRange[] = [];
  for (const { range } of found.sort((a, b) => a.mistakes - b.mistakes)) {
    if (ranges.every(([from, to]) => to <= range[0] || range[1] <= from)) ranges.push(range);
  }
  return ranges;
}
