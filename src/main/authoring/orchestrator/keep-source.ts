// Puts back what a model has left out of a text, at its place and as the user wrote it: headings, lines, warnings,
// captions and pictures. What it only said in other words is not put in twice.

import { sentencesOf, wordsOfLine } from '../../../shared/source-lines.ts';
import { outlineOf, withoutNumber } from '../../../shared/source-outline.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';
import { type Scale, type Words, wordsOf } from '../../shell/ai/said-words.ts';
import { type Beside, type Passage, type Place, placeFor, type Reading, readPassages, textOfStep } from './passages.ts';

export type KeptStep = ModelStep & { is_section_header?: true };

export interface Kept {
  steps: KeptStep[];
  /** What the source says about the whole, and neither a step nor the overview does. */
  beside: string[];
  warnings: string[];
  history: string[];
  /** Some of the source is said by the overview alone. */
  needsOverview: boolean;
}

interface Section {
  heading?: string;
  passages: Passage[];
  /** The steps that were written from it, or put back. */
  places: Place[];
}

const RULES = Object.freeze({ sameHeading: 0.8, shortLine: 160, fewestWords: 3, near: 3 });

const joined = (...texts: string[]) => texts.filter((text) => text.trim() !== '').join('\n');

function sectionsOf(passages: readonly Passage[]): Section[] {
  const sections: Section[] = [{ passages: [], places: [] }];
  for (const passage of passages) {
    const heading = passage.kind === 'heading' ? wordsOfLine(passage) : undefined;
    if (heading !== undefined || passage.kind === 'file') sections.push({ heading, passages: [], places: [] });
    else sections.at(-1)?.passages.push(passage);
  }
  return sections;
}

/** Without headings and numbers each short line of a text is one step. */
function stepTestFor(passages: readonly Passage[]) {
  const isPlainList = !passages.some(({ kind }) => ['heading', 'step', 'code'].includes(kind));
  const isShort = (text: string) =>
    text.length <= RULES.shortLine && sentencesOf(text).length === 1 && wordsOf(text).size >= RULES.fewestWords;
  return ({ kind, text, isLost }: Passage) =>
    isLost && (kind === 'step' || (isPlainList && ['text', 'item'].includes(kind) && isShort(text)));
}

/** Before whatever of the lines after it the notes have already: a lost "Here is an example:" leads to its example. */
function addNote({ step }: Place, lost: string, after: readonly Passage[]): void {
  const next = after.find(({ text }) => step.notes.includes(text))?.text;
  if (next === undefined) step.notes = joined(step.notes, lost);
  else step.notes = step.notes.replace(next, () => `${lost}\n${next}`);
}

/** The caption follows its picture's marker, and there `attachDocxImages` finds it. */
function addPicture({ step }: Place, marker: string, caption = ''): void {
  const withCaption = joined(marker, caption);
  if (textOfStep(step).includes(withCaption)) return;
  if (step.notes.includes(marker)) step.notes = step.notes.replace(marker, () => `${withCaption}\n`).trim();
  else step.notes = joined(step.notes, withCaption);
}

function createKeeper(places: Place[], { passages, needsOverview }: Reading, beginning: boolean) {
  const kept: Kept = { steps: [], beside: [], warnings: [], history: [], needsOverview };
  const isStep = stepTestFor(passages);
  const isProse = (lines: readonly Passage[]) => !lines.some((line) => isStep(line) || line.kind === 'picture');
  const withMarker = (marker: string) => places.find(({ step }) => textOfStep(step).includes(marker));

  function insertAfter(before: Place | undefined, lines: readonly Passage[]): Place[] {
    const added = outlineOf(lines, { beginning: false }).steps.map(({ instruction, notes }) =>
      placeFor({ instruction, notes: notes.join('\n'), image_caption: '' }),
    );
    places.splice(before ? places.indexOf(before) + 1 : 0, 0, ...added);
    return added;
  }

  /** Answers whether the line has its own place in an SOP, apart from the steps. */
  function setAside({ kind, lost }: Passage): boolean {
    if (kind === 'warning') kept.warnings.push(lost);
    else if (kind === 'history') kept.history.push(lost);
    else if (kind === 'fact' || kind === 'remark') kept.beside.push(lost);
    else return false;
    return true;
  }

  /** `before` is the last step of the sections before this one. */
  function keepSection(section: Section, before: Place | undefined, hasStepsLater: boolean): Place | undefined {
    const isIntroduction = beginning && !before;
    let here: Place | undefined;
    /** Lost lines before the section's first step. */
    const waiting: Passage[] = [];

    function goTo(place: Place): void {
      const lines = waiting.splice(0);
      const texts = lines.map(({ lost }) => lost);
      if (!isProse(lines)) section.places.push(...insertAfter(places[places.indexOf(place) - 1], lines));
      else if (isIntroduction) kept.beside.push(...texts);
      else place.step.notes = joined(...texts, place.step.notes);
      section.places.push(place);
      here = place;
    }

    function keepPicture(marker: string, caption: string | undefined): void {
      const place = withMarker(marker) ?? here;
      if (place && place !== here) goTo(place);
      if (place) addPicture(place, marker, caption);
    }

    for (const [at, passage] of section.passages.entries()) {
      const [previous, next] = [section.passages[at - 1], section.passages[at + 1]];
      const { kind, text, lost } = passage;
      if (kind === 'picture') {
        keepPicture(text, next?.kind === 'caption' ? next.text : undefined);
        if (!here) waiting.push(passage);
      } else if (kind === 'caption' && previous?.kind === 'picture') {
        if (!here) waiting.push(passage);
      } else {
        for (const place of passage.places) if (place !== here) goTo(place);
        if (lost === '' || setAside(passage)) continue;
        if (!here) waiting.push(passage);
        else if (isStep(passage)) {
          const added = insertAfter(here, [passage]);
          section.places.push(...added);
          here = added.at(-1) ?? here;
        } else addNote(here, lost, section.passages.slice(at + 1, at + 1 + RULES.near));
      }
    }

    if (isIntroduction && hasStepsLater && isProse(waiting)) kept.beside.push(...waiting.map(({ lost }) => lost));
    else if (waiting.length > 0) {
      const added = insertAfter(here ?? before, waiting);
      section.places.push(...added);
      here = added.at(-1);
    }
    return here ?? before;
  }

  function keepAll(sections: readonly Section[]): Kept {
    let last: Place | undefined;
    for (const [at, section] of sections.entries()) {
      const later = sections.slice(at + 1).flatMap((one) => one.passages);
      last = keepSection(
        section,
        last,
        later.some((passage) => passage.places.length > 0),
      );
    }
    return kept;
  }
  return { keepAll };
}

/**
 * The first step of a section. A step that the model took out of its order, and so stands in no section, belongs to the
 * one that says more of it.
 */
function firstPlaceOf(section: Section, previous: Section | undefined, places: readonly Place[], scale: Scale) {
  const nearness = (words: Words, to: Section | undefined) =>
    Math.max(0, ...(to?.passages.map(({ text }) => scale.shareOf(wordsOf(text), words)) ?? []));
  const first = places.find((place) => section.places.includes(place) && !previous?.places.includes(place));
  if (!first) return undefined;
  let at = places.indexOf(first);
  for (let before = places[at - 1]; before && !previous?.places.includes(before); before = places[at - 1]) {
    if (nearness(before.words, section) <= nearness(before.words, previous)) break;
    at--;
  }
  return places[at];
}

/**
 * A heading goes before the first step under it, unless the SOP's title says it, or a step does. After the first heading
 * that stands there all others follow, or their steps would seem to be under it; only a step that says nothing but its
 * heading needs none.
 */
function placeHeadings(sections: readonly Section[], places: readonly Place[], scale: Scale, title: string): string[] {
  const waiting: string[] = [];
  let hasHeadings = false;
  for (const [at, section] of sections.entries()) {
    const { heading = '', places: own, passages } = section;
    const words = wordsOf(withoutNumber(heading));
    const says = (text: string) => scale.shareOf(words, wordsOf(text)) >= RULES.sameHeading;
    const isAll = (text: string) => scale.shareOf(wordsOf(text), words) >= RULES.sameHeading;
    const isStep = own.some(({ step: { instruction } }) => says(instruction) && (!hasHeadings || isAll(instruction)));
    const isSaid = words.size === 0 || says(title) || isStep;
    const first = firstPlaceOf(section, sections[at - 1], places, scale);
    // Over nothing but further headings it goes with the first of these.
    if (!isSaid && !waiting.includes(heading) && (first || passages.length === 0)) waiting.push(heading);
    first?.headings.push(...waiting.splice(0));
    hasHeadings ||= Boolean(first?.headings.length);
  }
  return waiting;
}

const headerFor = (heading: string): KeptStep => ({
  instruction: heading,
  notes: '',
  image_caption: '',
  is_section_header: true,
});

/** Of one source, or of one portion of it: only at its `beginning` stand a document's facts and its introduction. */
export function keepSource(
  source: string,
  written: readonly ModelStep[],
  beside: Beside,
  { beginning = true } = {},
): Kept {
  const places = written.map(placeFor);
  const reading = readPassages(source, places, beside, { beginning });
  const sections = sectionsOf(reading.passages);
  const kept = createKeeper(places, reading, beginning).keepAll(sections);
  const atEnd = reading.isTranslated ? [] : placeHeadings(sections, places, reading.scale, beside.title);
  const steps = places.flatMap(({ headings, step }) => [...headings.map(headerFor), step]);
  return { ...kept, steps: [...steps, ...atEnd.map(headerFor)] };
}
