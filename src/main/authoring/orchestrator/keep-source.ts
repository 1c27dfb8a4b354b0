// Puts back what a model has left out of a text, at its place and as the user wrote it: headings, lines, warnings,
// captions and pictures. What it only said in other words is not put in twice.

import { readSourceLines, sentencesOf } from '../../../shared/source-lines.ts';
import { outlineOf, sectionsOf, withoutNumber } from '../../../shared/source-outline.ts';
import type { ModelStep } from '../../shell/ai/model-sop.ts';
import { wordsOf } from '../../shell/ai/said-words.ts';
import {
  type Beside,
  type Passage,
  type Place,
  placeFor,
  type Reading,
  readPassages,
  type Section,
  textOfStep,
} from './passages.ts';
import { placeHeadings } from './place-headings.ts';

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

/** Of the source from which the text is taken. */
export interface Setting {
  /** Only at the beginning stand a document's facts and its introduction. */
  beginning: boolean;
  /** It has neither headings nor numbers, and so each short line is one step. */
  isPlainList: boolean;
  /** Headings stand over the steps from what is before it. */
  hasHeadings: boolean;
}

const RULES = Object.freeze({ shortLine: 160, fewestWords: 3, near: 3 });

export const isPlainList = (source: string): boolean =>
  !readSourceLines(source).some(({ kind }) => ['heading', 'step', 'code'].includes(kind));

export const joined = (...texts: string[]) => texts.filter((text) => text.trim() !== '').join('\n');

function isShortSentence({ kind, text }: Passage): boolean {
  const isLine = (kind === 'text' || kind === 'item') && text.length <= RULES.shortLine && !text.endsWith(':');
  return isLine && sentencesOf(text).length === 1 && wordsOf(text).size >= RULES.fewestWords;
}

/** Before whatever of the lines after it the notes have already: a lost "Here is an example:" leads to its example. */
function addNote({ step }: Place, lost: string, after: readonly Passage[]): void {
  const next = after.map(({ text }) => text.trim()).find((text) => step.notes.includes(text));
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

function createKeeper(places: Place[], { passages, needsOverview }: Reading, setting: Setting) {
  const kept: Kept = { steps: [], beside: [], warnings: [], history: [], needsOverview };
  const written = new Set(passages.flatMap((passage) => passage.places));
  const isStep = (line: Passage) =>
    line.isLost && (line.kind === 'step' || (setting.isPlainList && isShortSentence(line)));
  const isProse = (lines: readonly Passage[]) => !lines.some((line) => isStep(line) || line.kind === 'picture');

  function insert(at: number, steps: readonly ModelStep[], { places: own }: Section): Place | undefined {
    const added = steps.map(placeFor);
    places.splice(at, 0, ...added);
    own.push(...added);
    return added.at(-1);
  }

  const asSteps = (lines: readonly Passage[]): ModelStep[] =>
    outlineOf(lines, { beginning: false }).steps.map(({ instruction, notes }) => ({
      ...{ instruction, notes: notes.join('\n'), image_caption: '' },
    }));

  /** The lines before the first step of a section, once that is known. */
  function keepBefore(next: Place, lines: readonly Passage[], section: Section, isIntroduction: boolean): void {
    const texts = lines.map(({ lost }) => lost);
    if (!isProse(lines)) insert(places.indexOf(next), asSteps(lines), section);
    else if (isIntroduction) kept.beside.push(...texts);
    else next.step.notes = joined(...texts, next.step.notes);
  }

  /** The lines of a section without any step. What only explains is one step under its heading, not many. */
  function keepWhole(lines: readonly Passage[], section: Section, before: Place | undefined): Place | undefined {
    // Steps out of their order belong to what is before them.
    const next = places.findIndex((place, i) => i > (before ? places.indexOf(before) : -1) && written.has(place));
    const at = before ? (next === -1 ? places.length : next) : 0;
    const { heading } = section;
    const explains = heading !== undefined && isProse(lines);
    const notes = lines.map(({ text }) => text).join('\n');
    const steps = explains ? [{ instruction: withoutNumber(heading), notes, image_caption: '' }] : asSteps(lines);
    return insert(at, steps, section);
  }

  /** Answers whether the line has its own place in an SOP, apart from the steps. */
  function setAside({ kind, lost }: Passage): boolean {
    if (kind === 'warning') kept.warnings.push(lost);
    else if (kind === 'history') kept.history.push(lost);
    else if (kind === 'fact' || kind === 'remark') kept.beside.push(lost);
    else return false;
    return true;
  }

  /** `before` is the last step of the sections before this one. Answers the last of this one. */
  function keepSection(section: Section, before: Place | undefined, isIntroduction: boolean): Place | undefined {
    let here: Place | undefined;
    const waiting: Passage[] = [];

    function goTo(place: Place | undefined): void {
      if (!place || place === here) return;
      keepBefore(place, waiting.splice(0), section, isIntroduction);
      section.places.push(place);
      here = place;
    }

    function keepPicture(picture: Passage, next: Passage | undefined): void {
      goTo(places.find(({ step }) => textOfStep(step).includes(picture.text)));
      if (here) addPicture(here, picture.text, next?.kind === 'caption' ? next.text : undefined);
      else waiting.push(picture);
    }

    for (const [at, passage] of section.passages.entries()) {
      for (const place of passage.places) goTo(place);
      const isCaption = passage.kind === 'caption' && section.passages[at - 1]?.kind === 'picture';
      if (passage.kind === 'picture') keepPicture(passage, section.passages[at + 1]);
      else if (passage.lost === '' || (isCaption && here) || (!isCaption && setAside(passage))) continue;
      else if (!here) waiting.push(passage);
      else if (isStep(passage)) here = insert(places.indexOf(here) + 1, asSteps([passage]), section) ?? here;
      else addNote(here, passage.lost, section.passages.slice(at + 1, at + 1 + RULES.near));
    }

    if (waiting.length === 0) return here ?? before;
    if (!isIntroduction || written.size === 0 || !isProse(waiting)) return keepWhole(waiting, section, before);
    kept.beside.push(...waiting.map(({ lost }) => lost));
    return before;
  }

  return function keepAll(sections: readonly Section[]): Kept {
    const title = sections.find(({ heading }) => heading !== undefined)?.heading;
    let last: Place | undefined;
    for (const section of sections) {
      const isTitle = section.heading === undefined || section.heading === title;
      last = keepSection(section, last, setting.beginning && !last && isTitle);
    }
    return kept;
  };
}

const headerFor = (heading: string): KeptStep => ({
  instruction: heading,
  notes: '',
  image_caption: '',
  is_section_header: true,
});

export function keepSource(source: string, written: readonly ModelStep[], beside: Beside, setting: Setting): Kept {
  const places = written.map(placeFor);
  const reading = readPassages(source, places, beside, setting);
  const sections = sectionsOf(reading.passages).map(
    ({ heading, lines }): Section => ({ heading, passages: lines, places: [] }),
  );
  const kept = createKeeper(places, reading, setting)(sections);
  const atEnd = reading.isTranslated
    ? []
    : placeHeadings(sections, places, reading.scale, { ...setting, title: beside.title });
  const steps = places.flatMap(({ headings, step }) => [...headings.map(headerFor), step]);
  return { ...kept, steps: [...steps, ...atEnd.map(headerFor)] };
}
