// An SOP from a text, by rule: whole, or a portion at a time with the details last.

import { readNumbered } from '../../../shared/numbered-source.ts';
import { numbersOf, type SourceLine, wordsOfLine } from '../../../shared/source-lines.ts';
import { type Outline, outlineOf } from '../../../shared/source-outline.ts';
import { HEADINGS_BETWEEN, SOURCE_MARKS } from '../../../shared/source-text.ts';
import { withStepMarks } from '../../../shared/step-marks.ts';
import { asJson, firstWords, lineAfter, type Rule, wholeSop } from '../prompt.ts';

const AUTHOR = /^(?:author|owner|written by|prepared by): ([^,;(]+)/i;
const DEPARTMENT = /^department: (.+)/i;

/** The line of the prompt that begins with the mark, and what follows it. */
function partAt(mark: string, prompt: string) {
  const lines = prompt.split('\n');
  const at = lines.findIndex((line) => line.startsWith(mark));
  return { line: lines[at] ?? '', body: lines.slice(at + 1).join('\n') };
}

/** What stands in for the steps of a text that has only headings or warnings. */
function asOneStep(lines: readonly SourceLine[]) {
  const told = lines.filter(({ kind }) => kind !== 'file');
  const instruction = told.map((line) => (line.kind === 'heading' ? wordsOfLine(line) : line.text)).join('\n');
  return { instruction, notes: [], from: told.flatMap(numbersOf) };
}

const stepsIn = (lines: readonly SourceLine[], { steps }: Pick<Outline, 'steps'>) =>
  (steps.length > 0 ? steps : [asOneStep(lines)]).map(({ instruction, notes, from }, at) => ({
    step_number: at + 1,
    instruction,
    notes: notes.join('\n'),
    from,
  }));

function detailsIn({ title, beside, steps, warnings, elsewhere, earlier }: Outline) {
  const factIn = (form: RegExp) => beside.flatMap((line) => form.exec(line)?.[1]?.trim() ?? [])[0];
  return {
    title: title || firstWords(steps[0]?.instruction),
    overview: beside.join('\n'),
    author: factIn(AUTHOR),
    department: factIn(DEPARTMENT),
    warnings,
    elsewhere,
    history: earlier,
  };
}

export const document: Rule = ({ text }) => {
  const { body } = partAt(SOURCE_MARKS.input, text);
  const lines = withStepMarks(readNumbered(body.slice(0, body.lastIndexOf(SOURCE_MARKS.closing)), { beginning: true }));
  const outline = outlineOf(lines);
  // One step that stands in for all of them tells the rest, too.
  const told = outline.steps.length > 0 ? {} : { overview: '' };
  return asJson(wholeSop({ ...detailsIn(outline), ...told, steps: stepsIn(lines, outline) }));
};

export const portion: Rule = ({ text }) => {
  const { line, body } = partAt(SOURCE_MARKS.portion, text);
  const beginning = line.startsWith(`${SOURCE_MARKS.portion}1/`);
  // What goes on under a numbered heading belongs to its step, and the program joins the two.
  const heading = lineAfter(SOURCE_MARKS.under, text).split(HEADINGS_BETWEEN).at(-1) ?? '';
  const lines = readNumbered(`${heading}\n${body}`, { beginning });
  const outline = outlineOf(lines, { beginning });
  return asJson({ steps: stepsIn(lines, outline), elsewhere: outline.elsewhere, history: outline.earlier });
};

export const details: Rule = ({ text }) => {
  const { body } = partAt(SOURCE_MARKS.beginning, text);
  return asJson(wholeSop({ ...detailsIn(outlineOf(readNumbered(body, { beginning: true }))), steps: [] }));
};

/** The steps written by rule have their numbers. */
export const pieces: Rule = () => ({ refused: 'The numbers of a text’s pieces need an AI key.' });

/** Placeholders would overwrite good text. */
export const reprocess: Rule = () => ({ refused: 'Reprocessing needs an AI key.' });

/** Untranslated text would pass as translated. */
export const translation: Rule = () => ({ refused: 'Translating needs an AI key.' });
