// What can be made of a text without understanding it: a title, steps and warnings, by the form of its lines. A service
// without a model answers with it, and the program takes from it what a model has left out.

import { isMarkerLine } from './picture-markers.ts';
import { PICTURE_ALONE } from './prompt-kinds.ts';
import { numbersOf, type SourceLine, sentencesOf, wordsOfLine } from './source-lines.ts';
import { fileNamedIn } from './source-text.ts';

export interface OutlineStep {
  instruction: string;
  /** Line by line, each warning and each picture's marker at its place. */
  notes: string[];
  /** The numbers of the pieces that it was written from. */
  from: number[];
}

export interface Outline {
  /** The first heading, the line before "1.", or the first file's name without its ending. */
  title: string;
  /** What is said about the whole before it begins. */
  beside: string[];
  steps: OutlineStep[];
  warnings: string[];
  history: string[];
  /** The pieces of the title, of what is beside the steps and of the warnings. */
  elsewhere: number[];
  /** Those of the history. */
  earlier: number[];
}

/** What stands under one heading, or before the first. */
export interface Section {
  heading?: SourceLine;
  lines: SourceLine[];
}

/** "2. Open", "2 Open" or "6.3.1. Open" */
const NUMBERED_HEADING = /^(?:\d{1,3}[.)]\s+(?=\S)|\d{1,3}\s+(?=\p{Lu})|[A-Z\d]{1,3}(?:\.\d{1,3})+\.?\s+(?=\S))/u;
/** They say more about the step before them. */
const BELONGS_TO_STEP = ['picture', 'caption', 'code'];

export const withoutNumber = (heading: string): string => heading.replace(NUMBERED_HEADING, '');
const nameOf = ({ heading }: Section) => (heading ? wordsOfLine(heading) : '');
const numberOf = (section: Section) => NUMBERED_HEADING.exec(nameOf(section))?.[0].replace(/[.)]*\s+$/, '') ?? '';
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

export function sectionsOf(lines: readonly SourceLine[]): Section[] {
  const sections: Section[] = [{ lines: [] }];
  for (const line of lines) {
    if (line.kind === 'heading') sections.push({ heading: line, lines: [] });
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
  const isTitle = (section: Section) => !section.heading || withoutNumber(nameOf(section)) === title;
  const begins = (section: Section) =>
    !isTitle(section) || section.lines.some(({ kind }) => kind === 'step' || kind === 'item');
  const numbered = sections.findIndex((section) => isNumbered(section) && !isTitle(section));
  const first = numbered === -1 ? sections.findIndex(begins) : numbered;
  return Math.max(0, first);
}

/** The sentences of a line, each with the numbers of its pieces. */
function numberedSentencesOf(line: SourceLine): Told[] {
  const ends = line.pieces.map((_, at) => line.pieces.slice(0, at + 1).join('').length);
  let start = 0;
  return sentencesOf(line.text).map((text) => {
    const end = start + text.length;
    const from = numbersOf(line).filter((_, at) => (ends[at - 1] ?? 0) < end && (ends[at] ?? 0) > start);
    start = end;
    return { text: text.trim(), from };
  });
}

interface Told {
  text: string;
  from: number[];
}

const told = (line: SourceLine): Told => ({ text: line.text, from: numbersOf(line) });

/** Only at a document's `beginning` stand its title and what it says about the whole. */
export function outlineOf(all: readonly SourceLine[], { beginning = true } = {}): Outline {
  const titleLine = beginning ? titleLineOf(all) : undefined;
  const sections = sectionsOf(all.filter((line) => line !== titleLine));
  const firstNamed = sections.find(({ heading }) => heading);
  const file = all.map(({ text }) => fileNamedIn(text)).find(Boolean);
  const otherTitle = titleLine?.text.replace(/:$/, '') ?? file?.replace(/\.\w+$/, '') ?? '';
  const title = firstNamed ? withoutNumber(nameOf(firstNamed)) : otherTitle;
  const outline: Outline = { title, beside: [], steps: [], warnings: [], history: [], elsewhere: [], earlier: [] };
  if (titleLine) outline.elsewhere.push(...numbersOf(titleLine));
  /** The warnings before the first step of a section. */
  const waiting: Told[] = [];
  const firstSection = beginning ? firstSectionIn(sections, title) : 0;
  const singleSteps = singleStepsIn(sections).filter((section) => sections.indexOf(section) >= firstSection);

  function addNotes(step: OutlineStep, notes: readonly Told[]): void {
    step.notes.push(...notes.map(({ text }) => text));
    step.from.push(...notes.flatMap(({ from }) => from));
  }

  function addStep({ text, from }: Told): OutlineStep {
    const step: OutlineStep = { instruction: text, notes: [], from };
    addNotes(step, waiting.splice(0));
    outline.steps.push(step);
    return step;
  }

  /** Answers whether the line has its own place in an SOP, apart from the steps. */
  function setAside(line: SourceLine, step: OutlineStep | undefined, isIntroduction: boolean): boolean {
    const words = wordsOfLine(line);
    if (line.kind === 'history') {
      outline.history.push(line.text);
      outline.earlier.push(...numbersOf(line));
      return true;
    }
    if (line.kind === 'warning') {
      outline.warnings.push(words);
      // It speaks about the step before it, if there is one.
      if (step) addNotes(step, [told(line)]);
      else waiting.push(told(line));
    } else if (['fact', 'remark'].includes(line.kind) || isIntroduction) {
      if (withoutNumber(words) !== title) outline.beside.push(words);
    } else return false;
    outline.elsewhere.push(...numbersOf(line));
    return true;
  }

  function addLine(line: SourceLine, before: OutlineStep | undefined): OutlineStep {
    const { kind, text } = line;
    const from = numbersOf(line);
    if (BELONGS_TO_STEP.includes(kind)) {
      const ofStep = kind === 'picture' && before?.notes.some(isMarkerLine) ? undefined : before;
      if (!ofStep && kind === 'code') return addStep({ text, from });
      const step = ofStep ?? addStep({ text: PICTURE_ALONE, from: [] });
      addNotes(step, [told(line)]);
      return step;
    }
    const [first, ...others] = kind === 'text' ? numberedSentencesOf(line) : [{ text: wordsOfLine(line), from }];
    return others.reduce((_, sentence) => addStep(sentence), addStep(first ?? told(line)));
  }

  function addSection(section: Section, at: number): void {
    const { lines, heading } = section;
    const isWhole = singleSteps.includes(section);
    let step = isWhole && heading ? addStep({ ...told(heading), text: withoutNumber(nameOf(section)) }) : undefined;
    if (heading && !isWhole && withoutNumber(nameOf(section)) === title) outline.elsewhere.push(heading.first);
    /** Beside numbered steps, a line without a number says more about the one before it. */
    let follows = false;
    for (const line of lines) {
      const isText = line.kind === 'text' || line.kind === 'item';
      if (setAside(line, step, isText && at < firstSection)) continue;
      if (step && (isWhole || (follows && line.kind === 'text'))) addNotes(step, [told(line)]);
      else step = addLine(line, step);
      follows = line.kind === 'step' || (follows && line.kind !== 'item');
    }
  }

  for (const [at, section] of sections.entries()) addSection(section, at);
  const last = outline.steps.at(-1);
  if (last) addNotes(last, waiting);
  return outline;
}
