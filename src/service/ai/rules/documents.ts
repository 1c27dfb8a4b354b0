// An SOP from a text, by rule: whole, or a portion at a time with the details last.

import { fileNamedIn, SOURCE_MARKS } from '../../../shared/source-text.ts';
import { asJson, type Rule, wholeSop } from '../prompt.ts';
import { outlineOf } from './text-outline.ts';

const TITLE_WORDS = 8;

/** The prompt before the first line that begins with the mark, that line, and what follows it. */
function partAt(mark: string, prompt: string) {
  const lines = prompt.split('\n');
  const at = lines.findIndex((line) => line.startsWith(mark));
  return { head: lines.slice(0, at).join('\n'), line: lines[at] ?? '', body: lines.slice(at + 1).join('\n') };
}

/** What stands in for the steps of a text that has only headings or warnings. */
function asOneStep(text: string): string {
  const lines = text.split('\n').filter((line) => fileNamedIn(line) === undefined);
  return lines
    .map((line) => line.replace(/^#+\s+/, ''))
    .join('\n')
    .trim();
}

const firstWords = (text = '') =>
  text
    .split(/\s+/, TITLE_WORDS)
    .join(' ')
    .slice(0, 80)
    .replace(/[.,:;]$/, '');

export const document: Rule = ({ text }) => {
  const { head, body } = partAt(SOURCE_MARKS.input, text);
  const input = body.slice(0, body.lastIndexOf(SOURCE_MARKS.closing));
  const { title, steps, warnings } = outlineOf(input);
  const written = steps.map(({ instruction, marker }, at) => ({ step_number: at + 1, instruction, notes: marker }));
  if (written.length === 0) written.push({ step_number: 1, instruction: asOneStep(input), notes: '' });
  return asJson(wholeSop(head, { title: title || firstWords(written[0]?.instruction), steps: written, warnings }));
};

/** A portion's answer has no place for warnings, so each stays in the notes of its step. */
export const portion: Rule = ({ text }) => {
  const { line, body } = partAt(SOURCE_MARKS.portion, text);
  // The first pass wrote every line. A second would only write some of them twice.
  if (line.includes(SOURCE_MARKS.missed)) return asJson([]);
  const steps = outlineOf(body).steps.map(({ instruction, marker, warnings }, at) => ({
    step_number: at + 1,
    instruction,
    notes: [...warnings, marker].join(' ').trim(),
  }));
  return asJson(steps.length > 0 ? steps : [{ step_number: 1, instruction: asOneStep(body), notes: '' }]);
};

export const details: Rule = ({ text }) => {
  const { head } = partAt(SOURCE_MARKS.writtenSteps, text);
  const { body } = partAt(SOURCE_MARKS.beginning, text);
  const { title, steps } = outlineOf(body);
  // The last line may have been cut in the middle.
  const { warnings } = outlineOf(body.slice(0, body.lastIndexOf('\n') + 1));
  return asJson(wholeSop(head, { title: title || firstWords(steps[0]?.instruction), steps: [], warnings }));
};

/** Placeholders would overwrite good text. */
export const reprocess: Rule = () => ({ refused: 'Reprocessing needs an AI key.' });

/** Untranslated text would pass as translated. */
export const translation: Rule = () => ({ refused: 'Translating needs an AI key.' });
