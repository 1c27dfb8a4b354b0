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

const words = new Intl.Segmenter('en', { granularity: 'word' });

/** Of any script, also of those that set no spaces. */
export function wordsOf(text: string): Words {
  const found = Array.from(words.segment(text.normalize('NFKC').toLowerCase()));
  return new Set(found.flatMap(({ segment, isWordLike }) => (isWordLike ? segment : [])));
}

const lengthOf = (some: Words) => [...some].join('').length;
const union = (places: readonly Words[]): Words => new Set(places.flatMap((place) => [...place]));

export type Scale = ReturnType<typeof createScale>;

/** `texts` are all sentences of the user: a word tells the more of one the fewer others have it. */
export function createScale(texts: readonly string[]) {
  const uses = new Map<string, number>();
  for (const word of texts.flatMap((text) => [...wordsOf(text)])) uses.set(word, (uses.get(word) ?? 0) + 1);
  const usesOf = (word: string) => uses.get(word) ?? 1;
  const weightOf = (some: Words) =>
    [...some].reduce((sum, word) => sum + Math.min(word.length, RULES.longWord) / Math.sqrt(usesOf(word)), 0);
  const shareOf = (some: Words, within: Words) =>
    some.size === 0 ? 1 : weightOf(some.intersection(within)) / weightOf(some);

  /** By the share of the sentence that its places say, each part of it where it is said best. */
  function isSaid(sentence: string, places: readonly Words[], least: number = RULES.said): boolean {
    const own = wordsOf(sentence);
    if (own.size === 0) return true;
    const everywhere = union(places);
    const hasFigures = [...own].every((word) => !/\d/.test(word) || everywhere.has(word));
    // Lines that differ in a word or two ("Open the left valve") would all pass for said by one step.
    const unique = new Set([...own].filter((word) => usesOf(word) === 1));
    const lacksOwnWords = unique.isDisjointFrom(everywhere) && lengthOf(unique) >= RULES.telling * lengthOf(own);
    if (!hasFigures || lacksOwnWords) return false;

    const clauses = sentence.split(CLAUSE_END).map(wordsOf);
    const said = clauses.map((clause) => Math.max(0, ...places.map((place) => shareOf(clause, place))));
    const lacksClause = clauses.some(({ size }, at) => size >= RULES.clauseWords && (said[at] ?? 0) < RULES.clauseSaid);
    const saidWeight = clauses.reduce((sum, clause, at) => sum + weightOf(clause) * (said[at] ?? 0), 0);
    return !lacksClause && saidWeight >= least * clauses.reduce((sum, clause) => sum + weightOf(clause), 0);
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
