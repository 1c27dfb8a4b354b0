// Holds a text against the steps that a model wrote from it: what of each line do they say, and which of them says it?

import { readSourceLines, type SourceLine, sentencesOf, wordsOfLine } from '../../../shared/source-lines.ts';
import { titleLineOf } from '../../../shared/source-outline.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';
import { createScale, isTranslated, type Scale, type Words, wordsOf } from '../../shell/ai/said-words.ts';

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
  /** The step that says the line, or its end. */
  place?: Place;
}

export interface Reading {
  passages: Passage[];
  scale: Scale;
  isTranslated: boolean;
  /** Some of the source is said by the overview alone. */
  needsOverview: boolean;
}

const RULES = Object.freeze({ sameStep: 0.34, tie: 0.05 });

export const textOfStep = ({ instruction, notes, image_caption }: ModelStep) =>
  `${instruction}\n${notes}\n${image_caption}`;

export function placeFor({ instruction, notes, image_caption }: ModelStep): Place {
  const step = { instruction, notes, image_caption };
  return { step, words: wordsOf(textOfStep(step)), headings: [] };
}

/** Finds the step of a sentence: of equally good ones the next in order. */
function createFinder(places: readonly Place[], scale: Scale) {
  let last = 0;
  return (sentence: string): Place | undefined => {
    const words = wordsOf(sentence);
    const shares = places.map((place) => (words.size === 0 ? 0 : scale.shareOf(words, place.words)));
    const best = Math.max(0, ...shares);
    if (best < RULES.sameStep) return undefined;
    const good = shares.flatMap((share, at) => (share >= best - RULES.tie ? at : []));
    last = good.find((at) => at >= last) ?? good.at(-1) ?? last;
    return places[last];
  };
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
  const placeOf = createFinder(places, scale);
  // A model may spread one line over two steps.
  const neighbours = places.map(({ words }, at) => words.union(places[at + 1]?.words ?? words));
  const others = [...neighbours, ...[...beside.warnings, beside.history].map(wordsOf)];
  const overview = wordsOf(`${beside.title} ${beside.overview}`);
  const written = new Set([...others, overview].flatMap((words) => [...words]));
  const translated = isTranslated(wordsOf(lines.map(({ text }) => text).join('\n')), written);
  let needsOverview = false;

  function isSaid(sentence: string): boolean {
    // Only the figures are the same in every language.
    if (translated) return [...wordsOf(sentence)].every((word) => !/\d/.test(word) || written.has(word));
    if (scale.isSaid(sentence, others)) return true;
    const isInOverview = scale.isSaid(sentence, [...others, overview]);
    needsOverview ||= isInOverview;
    return isInOverview;
  }

  const passages = lines.map((line): Passage => {
    const sentences = ['heading', 'picture', 'file'].includes(line.kind) ? [] : sentencesOf(wordsOfLine(line));
    const lost = sentences.filter((sentence) => !isSaid(sentence));
    const place = sentences
      .filter((sentence) => !lost.includes(sentence))
      .map(placeOf)
      .findLast(Boolean);
    return { ...line, lost: lost.join('').trim(), isLost: lost.length === sentences.length && lost.length > 0, place };
  });
  return { passages, scale, isTranslated: translated, needsOverview };
}
