// An SOP from a text, by rule: whole, or a portion at a time with the details last.

import { readSourceLines, wordsOfLine } from '../../../shared/source-lines.ts';
import { type Outline, outlineOf } from '../../../shared/source-outline.ts';
import { HEADINGS_BETWEEN, SOURCE_MARKS } from '../../../shared/source-text.ts';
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
function asOneStep(text: string): string {
  const lines = readSourceLines(text).filter(({ kind }) => kind !== 'file');
  return lines.map((line) => (line.kind === 'heading' ? wordsOfLine(line) : line.text)).join('\n');
}

const stepsIn = (text: string, { steps }: Pick<Outline, 'steps'>) =>
  (steps.length > 0 ? steps : [{ instruction: asOneStep(text), notes: [] }]).map(({ instruction, notes }, at) => ({
    ...{ step_number: at + 1, instruction, notes: notes.join('\n') },
  }));

function detailsIn({ title, beside, steps, warnings, history }: Outline) {
  const factIn = (form: RegExp) => beside.flatMap((line) => form.exec(line)?.[1]?.trim() ?? [])[0];
  return {
    title: title || firstWords(steps[0]?.instruction),
    overview: beside.join('\n'),
    author: factIn(AUTHOR),
    department: factIn(DEPARTMENT),
    warnings,
    ...(history.length > 0 && { source_changelog_raw: history.join('\n') }),
  };
}

export const document: Rule = ({ text }) => {
  const { body } = partAt(SOURCE_MARKS.input, text);
  const input = body.slice(0, body.lastIndexOf(SOURCE_MARKS.closing));
  const outline = outlineOf(readSourceLines(input));
  return asJson(wholeSop({ ...detailsIn(outline), steps: stepsIn(input, outline) }));
};

export const portion: Rule = ({ text }) => {
  const { line, body } = partAt(SOURCE_MARKS.portion, text);
  // The first pass wrote every line. A second would only write some of them twice.
  if (line.includes(SOURCE_MARKS.missed)) return asJson([]);
  const beginning = line.startsWith(`${SOURCE_MARKS.portion}1/`);
  // What goes on under a numbered heading belongs to its step, and the program joins the two.
  const heading = lineAfter(SOURCE_MARKS.under, text).split(HEADINGS_BETWEEN).at(-1);
  const source = heading ? `## ${heading}\n${body}` : body;
  return asJson(stepsIn(source, outlineOf(readSourceLines(source, { beginning }), { beginning })));
};

export const details: Rule = ({ text }) => {
  const { body } = partAt(SOURCE_MARKS.beginning, text);
  // The last line may have been cut in the middle.
  const whole = body.slice(0, body.lastIndexOf('\n') + 1) || body;
  return asJson(wholeSop({ ...detailsIn(outlineOf(readSourceLines(whole))), steps: [] }));
};

/** Placeholders would overwrite good text. */
export const reprocess: Rule = () => ({ refused: 'Reprocessing needs an AI key.' });

/** Untranslated text would pass as translated. */
export const translation: Rule = () => ({ refused: 'Translating needs an AI key.' });
