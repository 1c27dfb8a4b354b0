// A text as the finder compares it: its letters and digits alone, in lower case and without accents, and where each
// of them stands. What is typed and what is read differ in signs, blanks and accents, and in letters that look alike.

/**
 * `alike`: letters that a reader mistakes for each other are equal, as in "Lindgvist" and "Cormer"; so a value that was
 * read is found in what was written. `read`: so are digits, of which a reader loses or doubles one.
 */
export type Likeness = 'plain' | 'alike' | 'read';

const LOOKS_LIKE: Record<string, string> = { q: 'g', i: 'l', 1: 'l', 0: 'o', 5: 's' };
/** Letters that have no plain letter in them for Unicode. A zero with a stroke is read as a theta. */
const PLAIN_LETTERS: Record<string, string> = {
  ø: 'o',
  Ø: 'O',
  đ: 'd',
  Đ: 'D',
  ł: 'l',
  Ł: 'L',
  ı: 'i',
  ð: 'd',
  Ð: 'D',
  þ: 'p',
  Þ: 'P',
  θ: '0',
};
/** Letters that are also written, and read, as two. */
const LETTER_PAIRS: Record<string, string> = { ß: 'ss', æ: 'ae', œ: 'oe' };

/** A reader drops accents from words of any length. No offset moves. */
export const withoutAccents = (text: string): string =>
  text.replace(/[\u00c0-\u04ff\u1e00-\u1fff]/g, (letter) => PLAIN_LETTERS[letter] ?? letter.normalize('NFD').charAt(0));

interface Character {
  /** In lower case and without accents; none for a sign. */
  plain: string[];
  /** The same for all that look like it. */
  folded: string[];
  mark: number;
}

/** What is kept of each letter beside its place. */
const DIGIT = 1;
const ACCENTED = 2;

/** Each list has one entry for each letter of the text. */
export interface Letters {
  text: string;
  from: Int32Array;
  to: Int32Array;
  marks: Uint8Array;
}

export const isDigitAt = ({ marks }: Letters, at: number): boolean => ((marks[at] ?? 0) & DIGIT) > 0;
export const isAccentedAt = ({ marks }: Letters, at: number): boolean => ((marks[at] ?? 0) & ACCENTED) > 0;

function characterOf(written: string): Character {
  const bare = withoutAccents(written).toLowerCase();
  const plain = /[\p{L}\p{N}]/u.test(bare) ? (LETTER_PAIRS[bare] ?? bare).split('') : [];
  return {
    plain,
    folded: written === '|' ? ['l'] : plain.map((letter) => LOOKS_LIKE[letter] ?? letter),
    mark: /\p{N}/u.test(written) ? DIGIT : ['', written.toLowerCase()].includes(plain.join('')) ? 0 : ACCENTED,
  };
}

/** Texts hold few different ones, again and again. */
const characters = new Map<string, Character>();

function knownCharacter(written: string): Character {
  const known = characters.get(written) ?? characterOf(written);
  characters.set(written, known);
  return known;
}

/** A web address writes some characters as numbers, as in "Marta%20Kowalczyk". */
const NUMBERS = /(?:%[\da-f]{2})+/iy;

function numbersAt(text: string, at: number): string {
  NUMBERS.lastIndex = at;
  return NUMBERS.exec(text)?.[0] ?? '';
}

function charactersIn(numbers: string): string[] {
  try {
    return [...decodeURIComponent(numbers)];
  } catch {
    return [...numbers];
  }
}

/** An "rn" is also read as "m" or "rm", and of several strokes or equal digits in a row one is lost or doubled. */
function mergedWith(before: string | undefined, last: string | undefined, letter: string): string | null {
  if (last === 'r' && (letter === 'n' || letter === 'm')) return 'm';
  return last === letter && before === letter ? letter : null;
}

export function lettersOf(text: string, kind: Likeness): Letters {
  const letters: string[] = [];
  // One character may be written as two letters.
  const [from, to] = [new Int32Array(2 * text.length), new Int32Array(2 * text.length)];
  const marks = new Uint8Array(2 * text.length);
  // What ends one word and begins the next, as in "Mr Nowak", is never merged.
  let wordBegins = 0;

  function add(letter: string, mark: number, at: number, end: number): void {
    const last = letters.length - 1;
    const mayMerge = last >= wordBegins && (kind === 'read' || (kind === 'alike' && mark !== DIGIT));
    const merged = mayMerge ? mergedWith(last > wordBegins ? letters[last - 1] : '', letters[last], letter) : null;
    if (merged) letters[last] = merged;
    else {
      from[letters.length] = at;
      marks[letters.length] = mark;
      letters.push(letter);
    }
    to[letters.length - 1] = end;
  }

  function addCharacter(written: string, at: number, end: number): void {
    const { plain, folded, mark } = knownCharacter(written);
    const found = kind === 'plain' ? plain : folded;
    if (found.length === 0) wordBegins = letters.length;
    for (const letter of found) add(letter, mark, at, end);
  }

  for (let at = 0, end = 0; at < text.length; at = end) {
    const numbers = text[at] === '%' ? numbersAt(text, at) : '';
    const character = String.fromCodePoint(text.codePointAt(at) ?? 0);
    end = at + (numbers || character).length;
    if (numbers) for (const each of charactersIn(numbers)) addCharacter(each, at, end);
    else addCharacter(character, at, end);
  }
  const count = letters.length;
  return { text: letters.join(''), from: from.slice(0, count), to: to.slice(0, count), marks: marks.slice(0, count) };
}
