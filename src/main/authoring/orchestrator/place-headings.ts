// Puts the headings of a text before the first steps that were written from under them.

import { withoutNumber } from '../../../shared/source-outline.ts';
import { type Scale, type Words, wordsOf } from '../../shell/ai/said-words.ts';
import type { Place, Section } from './passages.ts';

/** The share of its words by which a heading counts as said. */
const SAID = 0.8;

/**
 * The first step of a section. One whose notes also say something of the section before belongs where its instruction
 * stands. A step that the model took out of its order, and so stands in no section, belongs to the one that says more
 * of it.
 */
function firstPlaceOf(sections: readonly Section[], section: Section, places: readonly Place[], scale: Scale) {
  const previous = sections[sections.indexOf(section) - 1];
  const nearness = (words: Words, to: Section | undefined) =>
    Math.max(0, ...(to?.passages.map(({ text }) => scale.shareOf(wordsOf(text), words)) ?? []));
  function beginsHere(place: Place): boolean {
    if (!section.places.includes(place)) return false;
    const instruction = wordsOf(place.step.instruction);
    const saidIn = (one: Section) =>
      Math.max(0, ...one.passages.map(({ text }) => scale.shareOf(instruction, wordsOf(text))));
    return !previous?.places.includes(place) || saidIn(section) > saidIn(previous);
  }
  const first = places.find(beginsHere);
  if (!first || previous?.places.includes(first)) return first;
  let at = places.indexOf(first);
  const standsInNone = (place: Place) => !sections.some((one) => one.places.includes(place));
  for (let before = places[at - 1]; before && standsInNone(before); before = places[at - 1]) {
    if (nearness(before.words, section) <= nearness(before.words, previous)) break;
    at--;
  }
  return places[at];
}

/**
 * A heading stands nowhere when the SOP's title says it, or a step does. After the first that stands there all others
 * follow, or their steps would seem to be under it. Answers those that have no step after them.
 */
export function placeHeadings(
  sections: readonly Section[],
  places: readonly Place[],
  scale: Scale,
  { title, hasHeadings: areBefore }: { title: string; hasHeadings: boolean },
): string[] {
  const waiting: string[] = [];
  let hasHeadings = areBefore;
  for (const section of sections) {
    const { heading = '', places: own, passages } = section;
    const words = wordsOf(withoutNumber(heading));
    const says = (text: string) => scale.shareOf(words, wordsOf(text)) >= SAID;
    const isStep = !hasHeadings && own.some(({ step }) => says(step.instruction));
    const isSaid = words.size === 0 || says(title) || isStep;
    const first = firstPlaceOf(sections, section, places, scale);
    // Over nothing but further headings it goes with the first of these.
    if (!isSaid && !waiting.includes(heading) && (first || passages.length === 0)) waiting.push(heading);
    first?.headings.push(...waiting.splice(0));
    hasHeadings ||= Boolean(first?.headings.length);
  }
  return waiting;
}
