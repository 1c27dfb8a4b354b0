// What can be made of a text without understanding it: a title, steps and warnings, by the form of its lines. A service
// without a model answers with it, and the program takes from it what a model has left out.

import { isMarkerLine } from './picture-markers.ts';
import { type SourceLine, sentencesOf, wordsOfLine } from './source-lines.ts';
import { fileNamedIn } from './source-text.ts';

export interface OutlineStep {
  instruction: string;
  /** Line by line, each warning and each picture's marker at its place. */
  notes: string[];
}

export interface Outline {
  /** The first heading, the line before "1.", or the first file's name without its ending. */
  title: string;
  /** What is said about the whole before it begins. */
  beside: string[];
  steps: OutlineStep[];
  warnings: string[];
  history: string[];
}

/** What stands under one heading, or before the first. */
export interface Section<Line extends SourceLine = SourceLine> {
  heading?: string;
  lines: Line[];
}

const PICTURE_ALONE = 'Do what this picture shows.';
/** "2. Open", "2 Open" or "6.3.1. Open" */
const NUMBERED_HEADING = /^(?:\d{1,3}[.)]\s+(?=\S)|\d{1,3}\s+(?=\p{Lu})|[A-Z\d]{1,3}(?:\.\d{1,3})+\.?\s+(?=\S))/u;
/** They say more about the step before them. */
const BELONGS_TO_STEP = ['picture', 'caption', 'code'];

export const withoutNumber = (heading: string): string => heading.replace(NUMBERED_HEADING, '');
const numberOf = ({ heading = '' }: Section) => NUMBERED_HEADING.exec(heading)?.[0].replace(/[.)]*\s+$/, '') ?? '';
const isNumbered = (section: Section) => numberOf(section) !== '';

const hasNumberedLines = ({ lines }: Section) => lines.some(({ kind }) => kind === 'step');

/** The sections that are one step each: under a numbered heading, unless it stands only over further headings. */
function singleStepsIn(sections: readonly Section[]): Section[] {
  const numbered = sections.filter(isNumbered);
  // Where most of them stand over numbered lines, these are the steps.
  const haveSteps = numbered.filter(hasNumberedLines).length > numbered.length / 2;
  return numbered.filter((section) => {
    const next = sections[sections.indexOf(section) + 1];
    const isParent = section.lines.length === 0 && next && numberOf(next).startsWith(`${numberOf(section)}.`);
    return !isParent && !(haveSteps && hasNumberedLines(section));
  });
}

export function sectionsOf<Line extends SourceLine>(lines: readonly Line[]): Section<Line>[] {
  const sections: Section<Line>[] = [{ lines: [] }];
  for (const line of lines) {
    if (line.kind === 'heading') sections.push({ heading: wordsOfLine(line), lines: [] });
    else if (line.kind === 'file') sections.push({ lines: [] });
    else sections.at(-1)?.lines.push(line);
  }
  return sections;
}

/** "Forklift check", when the next line is "1. Walk around it", or "Owner: Ines". */
export function titleLineOf(lines: readonly SourceLine[]): SourceLine | undefined {
  const [first, second] = lines.filter(({ kind }) => kind !== 'file' && kind !== 'remark');
  const begins = second?.kind === 'fact' || (second?.kind === 'step' && /^1\D/.test(second.text));
  return first?.kind === 'text' && begins && sentencesOf(first.text).length === 1 ? first : undefined;
}

/** The first section of the procedure itself: what stands before it is about the whole. */
function firstSectionIn(sections: readonly Section[], title: string): number {
  const isTitle = ({ heading }: Section) => heading === undefined || withoutNumber(heading) === title;
  const begins = (section: Section) =>
    !isTitle(section) || section.lines.some(({ kind }) => kind === 'step' || kind === 'item');
  const numbered = sections.findIndex((section) => isNumbered(section) && !isTitle(section));
  const first = numbered === -1 ? sections.findIndex(begins) : numbered;
  return Math.max(0, first);
}

/** Only at a document's `beginning` stand its title and what it says about the whole. */
export function outlineOf(all: readonly SourceLine[], { beginning = true } = {}): Outline {
  const titleLine = beginning ? titleLineOf(all) : undefined;
  const sections = sectionsOf(all.filter((line) => line !== titleLine));
  const heading = sections.find((section) => section.heading)?.heading;
  const file = all.map(({ text }) => fileNamedIn(text)).find(Boolean);
  const otherTitle = titleLine?.text.replace(/:$/, '') ?? file?.replace(/\.\w+$/, '') ?? '';
  const title = heading === undefined ? otherTitle : withoutNumber(heading);
  const outline: Outline = { title, beside: [], steps: [], warnings: [], history: [] };
  /** The warnings before the next step. */
  const waiting: string[] = [];
  const firstSection = beginning ? firstSectionIn(sections, title) : 0;
  const singleSteps = singleStepsIn(sections).filter((section) => sections.indexOf(section) >= firstSection);

  function addStep(instruction: string): OutlineStep {
    const step = { instruction, notes: waiting.splice(0) };
    outline.steps.push(step);
    return step;
  }

  /** Answers whether the line has its own place in an SOP, apart from the steps. */
  function setAside(line: SourceLine, isIntroduction: boolean): boolean {
    const words = wordsOfLine(line);
    if (line.kind === 'warning') {
      outline.warnings.push(words);
      waiting.push(line.text);
    } else if (line.kind === 'history') outline.history.push(line.text);
    else if (['fact', 'remark'].includes(line.kind) || isIntroduction) {
      if (withoutNumber(words) !== title) outline.beside.push(words);
    } else return false;
    return true;
  }

  function addLine({ kind, text }: SourceLine, words: string, before: OutlineStep | undefined): OutlineStep {
    if (BELONGS_TO_STEP.includes(kind)) {
      const ofStep = kind === 'picture' && before?.notes.some(isMarkerLine) ? undefined : before;
      const step = ofStep ?? addStep(kind === 'code' ? text : PICTURE_ALONE);
      if (ofStep || kind !== 'code') step.notes.push(text);
      return step;
    }
    const [first = '', ...others] = kind === 'text' ? sentencesOf(text) : [words];
    return others.reduce((_, sentence) => addStep(sentence.trim()), addStep(first.trim()));
  }

  function addSection(section: Section, at: number): void {
    const { lines, heading: name = '' } = section;
    const isWhole = singleSteps.includes(section);
    let step = isWhole ? addStep(withoutNumber(name)) : undefined;
    /** Beside numbered steps, a line without a number says more about the one before it. */
    let follows = false;
    for (const line of lines) {
      const isText = line.kind === 'text' || line.kind === 'item';
      if (setAside(line, isText && at < firstSection)) {
        if (isWhole) step?.notes.push(...waiting.splice(0));
        continue;
      }
      if (step && (isWhole || (follows && line.kind === 'text'))) step.notes.push(line.text);
      else step = addLine(line, wordsOfLine(line), step);
      follows = line.kind === 'step' || (follows && line.kind !== 'item');
    }
    step?.notes.push(...waiting.splice(0));
  }

  for (const [at, section] of sections.entries()) addSection(section, at);
  outline.steps.at(-1)?.notes.push(...waiting);
  return outline;
}
