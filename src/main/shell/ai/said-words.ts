// Tells whether a written SOP says what a user's sentence says, by the words that they share. It never has to
// understand either: in doubt the sentence counts as lost, and whoever asks puts it back as the user wrote it.

export type Words = ReadonlySet<string>;

const RULES = Object.freeze({
  said: 0.6,
  /** A longer word tells more than "at" or "the", in any language. */
  longWord: 6,
  /** A part of a sentence with so many words must be said too: "…, and never open the lid while it turns". */
  clauseWords: 4,
  clauseSaid: 0.34,
  /** The share of its own words by which a sentence is known. */
  telling: 0.2,
  wordsForLanguage: 20,
  sameLanguage: 0.12,
});
const CLAUSE_END = /[,;:()]\s|\s[-–—&|]\s/;

/** Numbers with their signs are one: "6.4", "1,000". */
const WORD = /[\p{L}\p{M}\p{N}]+(?:[.,:'’][\p{L}\p{M}\p{N}]+)*/gu;
const SETS_NO_SPACES =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Khmer}\p{Script=Lao}]/u;
const words = new Intl.Segmenter('en', { granularity: 'word' });

/** Of any script. */
export function wordsOf(text: string): Words {
  const plain = text.normalize('NFKC').toLowerCase();
  if (!SETS_NO_SPACES.test(plain)) return new Set(plain.match(WORD));
  return new Set(Array.from(words.segment(plain)).flatMap(({ segment, isWordLike }) => (isWordLike ? segment : [])));
}

const lengthOf = (some: Words) => [...some].join('').length;

/** Where a sentence may be said: each text by itself, and all their words. */
export interface Places {
  each: readonly Words[];
  all: Words;
}

export const placesOf = (each: readonly Words[]): Places => ({
  each,
  all: new Set(each.flatMap((place) => [...place])),
});

/** Of each step the words with those of the next: a model may spread one line over two. */
export const withNextWords = (steps: readonly Words[]): Words[] =>
  steps.map((words, at) => words.union(steps[at + 1] ?? words));

export type Scale = ReturnType<typeof createScale>;

/** `texts` are all sentences of the user: a word tells the more of one the fewer others have it. */
export function createScale(texts: readonly string[]) {
  const uses = new Map<string, number>();
  for (const word of texts.flatMap((text) => [...wordsOf(text)])) uses.set(word, (uses.get(word) ?? 0) + 1);
  const usesOf = (word: string) => uses.get(word) ?? 1;

  /** Of the words that stand there too. */
  function weightWithin(some: Words, within: Words): number {
    let weight = 0;
    for (const word of some) {
      if (within.has(word)) weight += Math.min(word.length, RULES.longWord) / Math.sqrt(usesOf(word));
    }
    return weight;
  }
  const shareOf = (some: Words, within: Words) =>
    some.size === 0 ? 1 : weightWithin(some, within) / weightWithin(some, some);

  /** By the share of the sentence that its places say, each part of it where it is said best. */
  function isSaid(sentence: string, { each, all }: Places, least: number = RULES.said): boolean {
    const own = wordsOf(sentence);
    if (own.size === 0) return true;
    const hasFigures = [...own].every((word) => !/\d/.test(word) || all.has(word));
    // Lines that differ in a word or two ("Open the left valve") would all pass for said by one step.
    const unique = new Set([...own].filter((word) => usesOf(word) === 1));
    const lacksOwnWords = unique.isDisjointFrom(all) && lengthOf(unique) >= RULES.telling * lengthOf(own);
    if (!hasFigures || lacksOwnWords) return false;

    const clauses = sentence.split(CLAUSE_END).map((clause) => {
      const words = wordsOf(clause);
      const said = Math.max(0, ...each.map((place) => weightWithin(words, place)));
      return { said, whole: weightWithin(words, words), size: words.size };
    });
    const [said, whole] = [
      clauses.reduce((sum, clause) => sum + clause.said, 0),
      clauses.reduce((sum, clause) => sum + clause.whole, 0),
    ];
    const lacksClause = clauses.some(
      (clause) => clause.size >= RULES.clauseWords && clause.said < RULES.clauseSaid * clause.whole,
    );
    return !lacksClause && said >= least * whole;
  }

  return { shareOf, isSaid };
}

/** Whether a text was written in another language: it has next to none of the source's words, not even the small ones. */
export function isTranslated(source: Words, written: Words): boolean {
  const letters = [...source].filter((word) => !/\d/.test(word));
  const shared = letters.filter((word) => written.has(word)).length;
  // Few words are not a translation, but a poor answer.
  const isLong = letters.length >= RULES.wordsForLanguage && written.size >= letters.length / 2;
  return isLong && shared < RULES.sameLanguage * letters.length;
}
