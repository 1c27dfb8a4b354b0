// Puts back what nobody wrote into an SOP: each piece of its text that no step names goes to its place as the user wrote
// it, and so do the headings. The numbers around it tell where that is.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { markersIn } from '../../../shared/picture-markers.ts';
import { isNamed, isSectionName } from '../../../shared/section-names.ts';
import { isSameText, numbersOf, type SourceLine, wordsOfLine } from '../../../shared/source-lines.ts';
import { isHistory, outlineOf, type Section, sectionsOf, withoutNumber } from '../../../shared/source-outline.ts';
import type { ModelStep, ReadStep } from '../../shell/ai/model-sop.ts';
import { type LeftOut, leftOut, pieceAt, textOf } from '../../shell/ai/named-pieces.ts';

/** One that was put back names no pieces. */
export type KeptStep = ModelStep & { is_section_header?: true; from?: readonly number[] };
export type NumberedStep = ModelStep & Pick<ReadStep, 'from'>;

/** What the SOP says beside its steps. */
export interface Beside {
  title: string;
  text: string;
  /** The pieces that are told there. */
  pieces: readonly number[];
  /** The pieces that tell nobody what to do, and so are no steps. */
  explains: readonly number[];
  /** The pieces that tell the source's own earlier versions. */
  history: readonly number[];
}

export interface KeptSource {
  steps: KeptStep[];
  /** What the source says about the whole, and nobody wrote into the SOP. */
  beside: string[];
  warnings: string[];
  history: string[];
}

/** What is left out of a line. */
interface Lost {
  line: SourceLine;
  text: string;
  /** Nobody names any of it. */
  isWhole: boolean;
  /** The step to which it belongs, which tells the rest of its line if any does; undefined before all. */
  step?: NumberedStep;
}

export const joined = (...texts: (string | readonly string[])[]) =>
  texts
    .flat()
    .filter((text) => text.trim() !== '')
    .join('\n');

const addNote = (step: ModelStep, text: string) => {
  step.notes = joined(step.notes, text);
};

/** What must stand in the SOP of each piece; a line's own number or mark need not. */
function pieceTextsOf(line: SourceLine): string[] {
  if (['heading', 'file', 'history', 'remark'].includes(line.kind)) return line.pieces.map(() => '');
  const [first = '', ...others] = line.pieces;
  const mark = line.kind === 'fact' ? 0 : line.text.length - wordsOfLine(line).length;
  return [first.slice(mark), ...others];
}

/** For each line what is left out of it. */
function lostIn(lines: readonly SourceLine[], steps: readonly NumberedStep[], { text, pieces, history }: Beside) {
  const found = leftOut(lines.flatMap(pieceTextsOf), steps, { text, pieces: [...pieces, ...history] });
  const lost = new Map<number, LeftOut>(found.map((one) => [one.piece, one]));
  const tellerOf = new Map(steps.toReversed().flatMap((step) => step.from.map((piece) => [piece, step])));
  return function lostOf(line: SourceLine): Lost[] {
    const left = numbersOf(line).flatMap((number) => lost.get(number) ?? []);
    if (left.length === 0) return [];
    const isWhole = left.length === line.pieces.length && !left.some(({ isNamed }) => isNamed);
    const words = line.kind === 'fact' ? [wordsOfLine(line)] : pieceTextsOf(line);
    const part = left.map(({ piece }) => words[piece - line.first]).join('');
    const told = numbersOf(line).filter((number) => tellerOf.has(number));
    const nearest = told.findLast((number) => number <= (left[0]?.piece ?? 0)) ?? told[0];
    const step = tellerOf.get(nearest ?? 0) ?? steps[left[0]?.step ?? -1];
    return [{ line, text: isWhole ? line.text : part.trim(), isWhole, step }];
  };
}

/** A section of the source with the steps that stand in it. */
interface Written extends Section {
  steps: KeptStep[];
  /** The first step that came from it: over that one stands its heading. */
  first?: KeptStep;
}

/** Which of the steps follow the order of their sections: the most that can. The model moved the others on purpose. */
function stepsInOrder(sections: readonly number[]): Set<number> {
  /** For each length the last step of such a row, the one that ends in the earliest section. */
  const ends: number[] = [];
  const before: (number | undefined)[] = [];
  for (const [step, section] of sections.entries()) {
    const length = ends.findLastIndex((end) => (sections[end] ?? 0) <= section) + 1;
    before[step] = ends[length - 1];
    ends[length] = step;
  }
  const row = new Set<number>();
  for (let step = ends.at(-1); step !== undefined; step = before[step]) row.add(step);
  return row;
}

function sectionsWith(steps: readonly NumberedStep[], lines: readonly SourceLine[]) {
  const sections = sectionsOf(lines).map((section): Written => ({ ...section, steps: [] }));
  const sectionAt = new Map<number, number>();
  for (const [at, section] of sections.entries()) {
    const own = section.heading ? [section.heading, ...section.lines] : section.lines;
    for (const piece of own.flatMap(numbersOf)) sectionAt.set(piece, at);
  }
  const origins = steps.map((step) => sectionAt.get(pieceAt(step)) ?? 0);
  const inOrder = stepsInOrder(origins);
  let here = 0;
  for (const [at, step] of steps.entries()) {
    if (inOrder.has(at)) here = origins[at] ?? here;
    sections[here]?.steps.push(step);
    const origin = sections[origins[at] ?? 0];
    const isFirst = !origin?.first || (inOrder.has(at) && !origin.steps.includes(origin.first));
    if (origin && isFirst) origin.first = step;
  }
  return { sections, originOf: new Map(steps.map((step, at) => [step, sections[origins[at] ?? 0]])) };
}

/** Steps by the form of the lines, for those of which a model made none. */
export const stepsByRule = (lines: readonly SourceLine[]): NumberedStep[] =>
  outlineOf(lines, { beginning: false }).steps.map(({ instruction, notes, from }) => ({
    instruction,
    notes: notes.join('\n'),
    image_caption: '',
    from,
  }));

const headerFor = (heading: SourceLine): KeptStep => ({
  instruction: wordsOfLine(heading),
  notes: '',
  image_caption: '',
  is_section_header: true,
});

export const nameOf = (heading: SourceLine): string => withoutNumber(wordsOfLine(heading));

/** Only the number of a step, or that of what stands in the SOP's own sections beside the steps. */
const saysNothing = (heading: SourceLine, step: KeptStep | undefined) => {
  const name = nameOf(heading);
  return name === '' || (!step && isSectionName(name));
};

/**
 * A heading stands over the steps of its section, unless the SOP's title or a step was written from it. After the first
 * that stands all others follow, or their steps would seem to be under it.
 */
function withHeadings(sections: readonly Written[], steps: readonly NumberedStep[], beside: Beside): KeptStep[] {
  const named = new Set(steps.flatMap(({ from }) => from));
  const first = sections.find(({ heading }) => heading)?.heading;
  const isTitle =
    first && beside.title !== '' && (beside.pieces.includes(first.first) || nameOf(first) === beside.title);
  const toldBeside = new Set([...beside.pieces, ...beside.history]);
  const waiting: SourceLine[] = [];
  let hasHeadings = false;
  const over = new Map<KeptStep, SourceLine[]>();
  for (const section of sections) {
    const { heading, first: step } = section;
    const isFirst = !hasHeadings && waiting.length === 0;
    const isSaid =
      !heading ||
      isHistory(section) ||
      saysNothing(heading, step) ||
      (section.steps.length === 1 && step && isSameText(step.instruction, nameOf(heading))) ||
      (isFirst && isNamed(nameOf(heading), 'procedure')) ||
      (isTitle && isSameText(heading.text, first.text)) ||
      (named.has(heading.first) && !(step && hasHeadings)) ||
      (toldBeside.has(heading.first) && !step);
    const last = waiting.at(-1);
    const isAgain = heading && last && isSameText(wordsOfLine(last), wordsOfLine(heading));
    if (!isSaid && !isAgain) waiting.push(heading);
    if (!step) continue;
    hasHeadings ||= waiting.length > 0;
    over.set(step, waiting.splice(0));
  }
  const all = sections.flatMap(({ steps: own }) => own);
  return [...all.flatMap((step) => [...(over.get(step) ?? []).map(headerFor), step]), ...waiting.map(headerFor)];
}

/** With pauses: each part takes a tenth of a second for a text of a million characters. */
export async function keepSource(
  lines: readonly SourceLine[],
  written: readonly NumberedStep[],
  beside: Beside,
): Promise<KeptSource> {
  const steps = written.map((step) => ({ ...step }));
  const lostOf = lostIn(lines, steps, beside);
  await nextTurn();
  const { sections, originOf } = sectionsWith(steps, lines);
  const markers = new Set(steps.flatMap((step) => markersIn(textOf(step))));
  await nextTurn();
  const kept: KeptSource = { steps: [], beside: [], warnings: [], history: [] };
  /** The last that was put in after a step, or at the beginning of a section. */
  const after = new Map<object, KeptStep>();
  const title = sections.find(({ heading }) => heading)?.heading;
  const explains = new Set(beside.explains);

  /** Answers whether the line has its own place in an SOP, apart from the steps. A warning has both. */
  function setAside(line: SourceLine): boolean {
    const words = wordsOfLine(line);
    if (line.kind === 'warning') {
      kept.warnings.push(words);
      return false;
    }
    if (line.kind === 'history') kept.history.push(line.text);
    else if (line.kind === 'fact' || line.kind === 'remark') kept.beside.push(words);
    else return words === beside.title;
    return true;
  }

  /** Answers the lines that stand before the first step of the section. */
  function keepLines(section: Written): SourceLine[] {
    return section.lines.flatMap(lostOf).flatMap(({ line, text, isWhole, step }) => {
      if (markers.has(text) || (isWhole && setAside(line))) return [];
      if (!isWhole) {
        if (step) addNote(step, text);
        else kept.beside.push(text);
        return [];
      }
      const anchor = step && originOf.get(step) === section ? step : section;
      const here = after.get(anchor) ?? (anchor === section ? undefined : step);
      if (line.kind === 'step' && !explains.has(line.first)) {
        const added = { instruction: wordsOfLine(line), notes: '', image_caption: '' };
        const { steps: row } = sections.find((one) => here && one.steps.includes(here)) ?? section;
        row.splice(here ? row.indexOf(here) + 1 : 0, 0, added);
        after.set(anchor, added);
        if (!here) section.first = added;
      } else if (here) addNote(here, text);
      else return line;
      return [];
    });
  }

  /** `left` are the lines that stand before the first step of the section. */
  function keepBefore(section: Written, left: readonly SourceLine[], isIntroduction: boolean): void {
    const texts = left.map(({ text }) => text);
    const isProse = !left.some(({ kind }) => kind === 'picture');
    if (isIntroduction && isProse) for (const text of texts) kept.beside.push(text);
    else if (section.first) section.first.notes = joined(texts, section.first.notes);
    else {
      // What only explains is one step under its heading, not many.
      const [instruction = '', ...others] = texts;
      const inOne = section.heading && isProse && { instruction, notes: joined(others), image_caption: '' };
      const added = inOne ? [inOne] : stepsByRule(left);
      section.steps = [...section.steps, ...added];
      section.first = added[0];
    }
  }

  let hasBegun = steps.length === 0;
  for (const section of sections) {
    const { heading } = section;
    const isIntroduction = !hasBegun && (!heading || heading === title);
    const found = keepLines(section);
    const others = found.filter(({ kind }) => kind !== 'warning');
    // A warning stands among the warnings. Where a heading has nothing else to say, it is what is to be done there.
    const isAlone = heading && !section.first && !isIntroduction && !saysNothing(heading, undefined);
    const left = others.length === 0 && isAlone ? found : others;
    if (left.length > 0) keepBefore(section, left, isIntroduction);
    hasBegun ||= section.first !== undefined;
  }
  await nextTurn();
  return { ...kept, steps: withHeadings(sections, steps, beside) };
}
