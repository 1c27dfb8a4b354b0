// Holds a text against the steps that a model wrote from it: what of each line do they say, and which of them says it?

import { readSourceLines, type SourceLine, sentencesOf, wordsOfLine } from '../../../shared/source-lines.ts';
import { titleLineOf, withoutNumber } from '../../../shared/source-outline.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';
import {
  createScale,
  isTranslated,
  placesOf,
  type Scale,
  type Words,
  withNextWords,
  wordsOf,
} from '../../shell/ai/said-words.ts';

/** What the model wrote beside the steps. */
export interface Beside {
  title: string;
  overview: string;
  warnings: readonly string[];
  /** The source's own earlier versions. */
  history: string;
}

/** A step in its place, with the headings that stand before it. */
export interface Place {
  step: ModelStep;
  words: Words;
  headings: string[];
}

export interface Passage extends SourceLine {
  /** The sentences that the SOP doesn't say, as they were written. */
  lost: string;
  /** Whether it says none of them. */
  isLost: boolean;
  /** The steps that say the line, in order. */
  places: Place[];
}

/** What stands under one heading, or before the first. */
export interface Section {
  heading?: string;
  passages: Passage[];
  /** The steps that were written from it, or put back. */
  places: Place[];
}

export interface Reading {
  passages: Passage[];
  scale: Scale;
  isTranslated: boolean;
  /** Some of the source is said by the overview alone. */
  needsOverview: boolean;
}

interface Sentence {
  text: string;
  isSaid: boolean;
}

const RULES = Object.freeze({
  sameStep: 0.34,
  /** "This procedure is for…" is not repeated in an overview, so that may say less of a sentence's words. */
  saidOfAll: 0.45,
});

export const textOfStep = ({ instruction, notes, image_caption }: ModelStep) =>
  `${instruction}\n${notes}\n${image_caption}`;

export function placeFor({ instruction, notes, image_caption }: ModelStep): Place {
  const step = { instruction, notes, image_caption };
  return { step, words: wordsOf(textOfStep(step)), headings: [] };
}

/**
 * The step of each sentence, by the words that they share. Both go on in order: a sentence for which that leaves no step
 * has none, and so a long step cannot draw the sentences of others to it.
 */
function matchInOrder(sentences: readonly Words[], places: readonly Place[], scale: Scale): (Place | undefined)[] {
  const gainOf = (sentence: Words, { words }: Place) =>
    sentence.size === 0 ? 0 : scale.shareOf(sentence, words) - RULES.sameStep;
  /** For each sentence and step: what the sentences up to here gain at best with the steps up to this one. */
  const totals: number[][] = [places.map(() => 0)];
  const gains = sentences.map((sentence) => places.map((place) => gainOf(sentence, place)));
  for (const [at, gain] of gains.entries()) {
    const row: number[] = [];
    for (const [step, before] of (totals[at] ?? []).entries()) {
      row.push(Math.max(row[step - 1] ?? 0, before + Math.max(0, gain[step] ?? 0)));
    }
    totals.push(row);
  }

  const found: (Place | undefined)[] = [];
  let step = places.length - 1;
  for (let at = sentences.length; at > 0; at--) {
    const [row = [], above = []] = [totals[at], totals[at - 1]];
    while (step > 0 && row[step] === row[step - 1]) step--;
    found.unshift((row[step] ?? 0) > (above[step] ?? 0) ? places[step] : undefined);
  }
  return found;
}

/** As the user wrote it; a warning or a fact goes where its mark would only be repeated. */
function lostOf(line: SourceLine, sentences: readonly Sentence[]): string {
  const lost = sentences.filter(({ isSaid }) => !isSaid).map(({ text }) => text);
  const isWhole = lost.length > 0 && lost.length === sentences.length;
  return isWhole && !['warning', 'fact', 'remark'].includes(line.kind) ? line.text : lost.join('').trimEnd();
}

function linesOf(source: string, beginning: boolean): SourceLine[] {
  const lines = readSourceLines(source, { beginning });
  const titleLine = beginning ? titleLineOf(lines) : undefined;
  return lines.map((line) => (line === titleLine ? { ...line, kind: 'heading' } : line));
}

export function readPassages(
  source: string,
  places: readonly Place[],
  beside: Beside,
  { beginning }: { beginning: boolean },
): Reading {
  const lines = linesOf(source, beginning);
  const scale = createScale(lines.flatMap(({ text }) => sentencesOf(text)));
  const neighbours = withNextWords(places.map(({ words }) => words));
  const others = placesOf([...neighbours, ...[...beside.warnings, beside.history].map(wordsOf)]);
  const overview = placesOf([wordsOf(`${beside.title} ${beside.overview}`)]);
  const everywhere = placesOf([...others.each, ...overview.each]);
  const translated = isTranslated(wordsOf(lines.map(({ text }) => text).join('\n')), everywhere.all);
  let needsOverview = false;

  const headings = lines.filter(({ kind }) => kind === 'heading').map((line) => withoutNumber(wordsOfLine(line)));

  function isSaid(sentence: string): boolean {
    // Only the figures are the same in every language.
    if (translated) return [...wordsOf(sentence)].every((word) => !/\d/.test(word) || everywhere.all.has(word));
    if (scale.isSaid(sentence, others)) return true;
    const isInOverview = scale.isSaid(sentence, overview, RULES.saidOfAll) || scale.isSaid(sentence, everywhere);
    needsOverview ||= isInOverview;
    return isInOverview;
  }

  const read = lines.map((line) => {
    const isNoSentence =
      ['heading', 'picture', 'file'].includes(line.kind) || headings.includes(withoutNumber(line.text));
    const sentences = isNoSentence ? [] : sentencesOf(wordsOfLine(line));
    return { line, sentences: sentences.map((text) => ({ text, isSaid: isSaid(text) })) };
  });
  const said = read.flatMap(({ sentences }) => sentences.filter((sentence) => sentence.isSaid));
  const found = translated
    ? said.map((_, at) => places[Math.floor((at * places.length) / said.length)])
    : matchInOrder(
        said.map(({ text }) => wordsOf(text)),
        places,
        scale,
      );
  const placeOf = new Map(said.map((sentence, at) => [sentence, found[at]]));
  const passages = read.map(
    ({ line, sentences }): Passage => ({
      ...line,
      lost: lostOf(line, sentences),
      isLost: sentences.length > 0 && sentences.every((sentence) => !sentence.isSaid),
      places: sentences.flatMap((sentence) => placeOf.get(sentence) ?? []),
    }),
  );
  return { passages, scale, isTranslated: translated, needsOverview };
}
