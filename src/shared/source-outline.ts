// What can be made of a text without understanding it: a title, steps and warnings, by the form of its lines. A service
// without a model answers with it, and the program takes from it what a model has left out.

import { itemOf } from './list-items.ts';
import { isMarkerLine } from './picture-markers.ts';
import { PICTURE_ALONE } from './prompt-kinds.ts';
import { isNamed, isSectionName, type SectionName, STEP_LABEL } from './section-names.ts';
import { cellsOf, numbersOf, type SourceLine, sentencesOf, wordsOfLine } from './source-lines.ts';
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

/** "2. Open", "2 Open", "6.3.1. Open" or "Step 2: Open" */
const NUMBERED_HEADING = new RegExp(
  `^(?:\\d{1,3}[.)]\\s+(?=\\S)|\\d{1,3}\\s+(?=\\p{Lu})|[A-Z\\d]{1,3}(?:\\.\\d{1,3})+\\.?\\s+(?=\\S))|${STEP_LABEL.source}`,
  'u',
);
/** A row of a table, or blanks to fill in. */
const FORM_LINE = / \| |_{3}/;
/** They say more about the step before them. */
const BELONGS_TO_STEP = ['picture', 'caption', 'code'];

export const withoutNumber = (heading: string): string => heading.replace(NUMBERED_HEADING, '');
const nameOf = ({ heading }: Section) => (heading ? wordsOfLine(heading) : '');
const numberOf = (section: Section) => NUMBERED_HEADING.exec(nameOf(section))?.[0].replace(/[.)]*\s+$/, '') ?? '';
const isNumbered = (section: Section) => numberOf(section) !== '';

const isAbout = (section: Section, name: SectionName) => isNamed(withoutNumber(nameOf(section)), name);

const hasNumberedLines = ({ lines }: Section) => lines.some(({ kind }) => kind === 'step');
const isForm = ({ lines }: Section) =>
  lines.length > 0 && lines.every(({ kind, text }) => kind === 'text' && FORM_LINE.test(text));

/** Whether it only tells a document's earlier versions. */
export const isHistory = ({ lines }: Section): boolean =>
  lines.length > 0 && lines.every(({ kind }) => kind === 'history');

/** The sections that are one step each: under a numbered heading, unless it stands over further headings or steps. */
function singleStepsIn(sections: readonly Section[]): Section[] {
  const numbered = sections.filter(isNumbered);
  // Where half of them stand over numbered lines, these are the steps.
  const haveSteps = numbered.filter(hasNumberedLines).length >= numbered.length / 2;
  return sections.filter((section, at) => {
    if (STEP_LABEL.test(nameOf(section))) return true;
    if (!section.heading || hasNumberedLines(section) || isAbout(section, 'procedure')) return false;
    if (section.lines.length > 0) return isForm(section) || (isNumbered(section) && !haveSteps);
    const next = sections[at + 1];
    return isNumbered(section) && !(next && numberOf(next).startsWith(`${numberOf(section)}.`));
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

/** "Forklift check", when "Owner: Ines" or "Purpose" comes next, or "1. Walk around it" after what is said about the whole. */
function titleLineOf(lines: readonly SourceLine[]): SourceLine | undefined {
  const [first, ...others] = lines.filter(({ kind }) => kind !== 'file' && kind !== 'remark');
  const next = others.find(({ kind }) => kind !== 'text' && kind !== 'warning');
  const [second] = others;
  const isBegun = second?.kind === 'fact' || (second && isSectionName(withoutNumber(wordsOfLine(second))));
  const begins = isBegun || (next?.kind === 'step' && itemOf(next.text)?.number === 1);
  return first?.kind === 'text' && begins && sentencesOf(first.text).length === 1 ? first : undefined;
}

/** The first section of the procedure itself: what stands before it is about the whole. */
function firstSectionIn(sections: readonly Section[], title: string): number {
  const procedure = sections.findIndex((section) => isAbout(section, 'procedure'));
  if (procedure !== -1) return procedure;
  const isOther = (section: Section) => withoutNumber(nameOf(section)) !== title && !isAbout(section, 'about');
  const begins = (section: Section) =>
    (section.heading && isOther(section)) || section.lines.some(({ kind }) => kind === 'step' || kind === 'item');
  const numbered = sections.findIndex((section) => isNumbered(section) && isOther(section));
  return Math.max(0, numbered === -1 ? sections.findIndex(begins) : numbered);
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

/** A row of a table of steps says first what to do. `heads` tell what the other cells hold. */
function toldInCells(line: SourceLine, heads: readonly string[]): { instruction: string; notes: Told[] } {
  const [instruction = '', ...others] = cellsOf(wordsOfLine(line));
  const names = heads.length === others.length + 2 ? heads.slice(2) : [];
  const notes = others.map((cell, at) => ({ text: [names[at], cell].filter(Boolean).join(': '), from: [] }));
  return { instruction, notes };
}

/** Only at a document's `beginning` stand its title and what it says about the whole. */
export function outlineOf(all: readonly SourceLine[], { beginning = true } = {}): Outline {
  const titleLine = beginning ? titleLineOf(all) : undefined;
  const sections = sectionsOf(all.filter((line) => line !== titleLine));
  const firstNamed = sections.find((section) => section.heading && !isSectionName(withoutNumber(nameOf(section))));
  const file = all.map(({ text }) => fileNamedIn(text)).find(Boolean);
  const firstName = firstNamed && withoutNumber(nameOf(firstNamed));
  const title = titleLine?.text.replace(/:$/, '') ?? (firstName || file?.replace(/\.\w+$/, '')) ?? '';
  const outline: Outline = { title, beside: [], steps: [], warnings: [], history: [], elsewhere: [], earlier: [] };
  if (titleLine) outline.elsewhere.push(...numbersOf(titleLine));
  /** What stands before the first step of a section. */
  const waiting: Told[] = [];
  const firstSection = beginning ? firstSectionIn(sections, title) : 0;
  const singleSteps = singleStepsIn(sections.slice(firstSection));
  /** What has a picture is one step. */
  const pictured = new Set(all.filter((_, at) => all[at + 1]?.kind === 'picture'));
  /** Beside numbered steps, all other lines explain. */
  const areNumbered = sections.some((section) => hasNumberedLines(section) && !singleSteps.includes(section));

  function addNotes(step: OutlineStep, notes: readonly Told[]): void {
    for (const { text, from } of notes) {
      if (text) step.notes.push(text);
      step.from.push(...from);
    }
  }

  function addStep({ text, from }: Told): OutlineStep {
    const step: OutlineStep = { instruction: text, notes: [], from };
    addNotes(step, waiting.splice(0));
    outline.steps.push(step);
    return step;
  }

  function addHistory(line: SourceLine): void {
    outline.history.push(line.text);
    outline.earlier.push(...numbersOf(line));
  }

  function addWarning(line: SourceLine, step: OutlineStep | undefined): void {
    outline.warnings.push(wordsOfLine(line));
    outline.elsewhere.push(...numbersOf(line));
    // It speaks about the step before it, if there is one.
    if (step) addNotes(step, [told(line)]);
    else waiting.push(told(line));
  }

  /** Answers what is no step. Its pictures need one. */
  function addBeside({ heading, lines }: Section): string[] {
    let step: OutlineStep | undefined;
    const texts: string[] = [];
    for (const line of lines) {
      if (BELONGS_TO_STEP.includes(line.kind)) step = addLine(line, step);
      else if (line.kind === 'history') addHistory(line);
      else if (line.kind === 'warning' && outline.steps.length === 0) addWarning(line, undefined);
      else {
        const isMarked = ['fact', 'remark', 'warning'].includes(line.kind);
        texts.push(...(isMarked ? wordsOfLine(line).split('\n') : [line.text]));
        outline.elsewhere.push(...numbersOf(line));
      }
    }
    const others = texts.filter((text) => withoutNumber(text) !== title);
    // Where nothing else is told, the heading stands over the next steps.
    if (heading && (others.length > 0 || withoutNumber(wordsOfLine(heading)) === title))
      outline.elsewhere.push(heading.first);
    return others;
  }

  function addOverview(section: Section): void {
    const name = withoutNumber(nameOf(section)).replace(/:$/, '');
    const texts = addBeside(section);
    const [first = ''] = texts;
    const hasName = name !== '' && name !== title && texts.length > 0;
    const isShort = hasName && texts.length === 1 && !FORM_LINE.test(first);
    if (hasName && !isShort) outline.beside.push(`${name}:`);
    for (const text of texts) outline.beside.push(isShort ? `${name}: ${text}` : text);
  }

  function addLine(line: SourceLine, before?: OutlineStep, heads: readonly string[] = []): OutlineStep {
    const { kind, text } = line;
    const from = numbersOf(line);
    if (BELONGS_TO_STEP.includes(kind)) {
      const ofStep = kind === 'picture' && before?.notes.some(isMarkerLine) ? undefined : before;
      if (!ofStep && kind === 'code') return addStep({ text, from });
      const step = ofStep ?? addStep({ text: PICTURE_ALONE, from: [] });
      addNotes(step, [told(line)]);
      return step;
    }
    if (kind === 'step') {
      const { instruction, notes } = toldInCells(line, heads);
      const step = addStep({ text: instruction, from });
      addNotes(step, notes);
      return step;
    }
    const [first, ...others] = kind === 'text' ? numberedSentencesOf(line) : [{ text: wordsOfLine(line), from }];
    const step = addStep(first ?? told(line));
    if (!areNumbered && !pictured.has(line)) return others.reduce((_, sentence) => addStep(sentence), step);
    addNotes(step, others);
    return step;
  }

  function addSteps(section: Section): void {
    const { lines, heading } = section;
    const isWhole = singleSteps.includes(section);
    const name = withoutNumber(nameOf(section));
    /** What stands over the first numbered line belongs to it. */
    const introduces = (heading || (beginning && section === sections[0])) && hasNumberedLines(section);
    let step = isWhole && heading && name !== '' ? addStep({ ...told(heading), text: name }) : undefined;
    if (heading && !isWhole && name === title) outline.elsewhere.push(heading.first);
    /** Whether the line above is a numbered step, or says more about one. */
    let follows = false;
    let heads: string[] = [];
    const before = waiting.length;
    for (const [at, line] of lines.entries()) {
      const { kind, text } = line;
      const isRow = kind === 'text' && FORM_LINE.test(text);
      const isHead = isRow && lines[at + 1]?.kind === 'step' && cellsOf(lines[at + 1]?.text ?? '').length > 1;
      const isInner = kind === 'text' || kind === 'item';
      if (kind === 'history') addHistory(line);
      else if (kind === 'warning') addWarning(line, step);
      else if (kind === 'fact' || kind === 'remark') addOverview({ lines: [line] });
      else if (isHead) {
        heads = cellsOf(text);
        waiting.push({ text: '', from: numbersOf(line) });
      } else if (step && (isWhole || (isInner && (follows || isRow)))) addNotes(step, [told(line)]);
      else if (introduces && !step && kind === 'text') waiting.push(told(line));
      else if (isWhole && kind === 'text') step = addStep(told(line));
      else step = addLine(line, step, heads);
      follows ||= kind === 'step';
    }
    // Under a heading of their own, warnings tell what is to be done there.
    const alone = heading && !step && lines.length > 0 && name !== title ? waiting.splice(before, 1)[0] : undefined;
    if (alone) addStep(alone);
  }

  for (const [at, section] of sections.entries()) {
    const isNoStep = (name: SectionName) => isAbout(section, name) && !hasNumberedLines(section);
    if (isNoStep('warnings')) for (const text of addBeside(section)) outline.warnings.push(text);
    else if (isNoStep('changes') || isHistory(section))
      for (const text of addBeside(section)) outline.history.push(text);
    else if (at < firstSection || isNoStep('about')) addOverview(section);
    else addSteps(section);
  }
  const last = outline.steps.at(-1);
  if (last) addNotes(last, waiting);
  return outline;
}
