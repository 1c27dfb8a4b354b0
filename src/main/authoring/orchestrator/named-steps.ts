// "Repeat steps 1 to 4" means those of the source. Where the SOP counts otherwise, the step quotes which they are: that
// stays true whatever is put before them later.

import { markersIn } from '../../../shared/picture-markers.ts';
import { NAMED_STEPS } from '../../../shared/section-names.ts';
import { numbersOf, type SourceLine } from '../../../shared/source-lines.ts';
import { textOf } from '../../shell/ai/named-pieces.ts';
import { joined, type KeptStep } from './keep-source.ts';

/** A line that the source has numbered. */
interface Numbered {
  number: number;
  piece: number;
  /** Each list counts from 1. */
  list: number;
}

const LONGEST_QUOTE = 60;

function numberedIn(lines: readonly SourceLine[]): Numbered[] {
  const found: Numbered[] = [];
  let list = 0;
  for (const { kind, text, first } of lines) {
    if (kind === 'heading' || kind === 'file') list++;
    if (kind !== 'step') continue;
    const number = Number.parseInt(text, 10);
    const before = found.at(-1);
    if (before?.list === list && number <= before.number) list++;
    found.push({ number, piece: first, list });
  }
  return found;
}

/** The number that each step will have: each further picture takes one of its own. */
function numbersInSop(steps: readonly KeptStep[]): Map<KeptStep, number> {
  let next = 1;
  return new Map(
    steps.map((step) => {
      const number = next;
      next += step.is_section_header ? 0 : Math.max(1, markersIn(textOf(step)).length);
      return [step, number];
    }),
  );
}

function quoted({ instruction }: KeptStep): string {
  const [line = ''] = instruction.split('\n');
  return line.length <= LONGEST_QUOTE ? `“${line}”` : `“${line.slice(0, LONGEST_QUOTE).replace(/\s*\S*$/, '')}…”`;
}

export function withNamedSteps(
  steps: readonly KeptStep[],
  lines: readonly SourceLine[],
  { isAddition = false }: { isAddition?: boolean },
): KeptStep[] {
  const numbered = numberedIn(lines);
  const numberOf = numbersInSop(steps);
  const digitsIn = ([, ...digits]: RegExpMatchArray) => digits.filter(Boolean).map(Number);

  /** The steps that a line of the source means by their numbers. */
  function meantBy(line: SourceLine, numbers: readonly number[]): (KeptStep | undefined)[] {
    const list = numbered.findLast(({ piece }) => piece <= line.first)?.list;
    const pieces = numbers.map((number) => numbered.find((one) => one.list === list && one.number === number)?.piece);
    return pieces.map((piece) => steps.find(({ from }) => piece !== undefined && from?.includes(piece)));
  }

  function notesFor(step: KeptStep): string[] {
    const own = lines.filter((line) => numbersOf(line).some((number) => step.from?.includes(number)));
    return [...textOf(step).matchAll(NAMED_STEPS)].flatMap((mention) => {
      const numbers = digitsIn(mention);
      const isOfSource = ({ text }: SourceLine) =>
        [...text.matchAll(NAMED_STEPS)].some((one) => digitsIn(one).join() === numbers.join());
      const line = own.find(isOfSource);
      const meant = line ? meantBy(line, numbers) : [];
      const isTrue = !isAddition && meant.every((one, at) => one && numberOf.get(one) === numbers[at]);
      const quotes = meant.flatMap((one) => (one ? quoted(one) : []));
      const name = mention[0].charAt(0).toUpperCase() + mention[0].slice(1);
      return isTrue || quotes.length < numbers.length ? [] : `${name}: ${quotes.join(' – ')}`;
    });
  }

  return steps.map((step) => ({ ...step, notes: joined(step.notes, ...new Set(notesFor(step))) }));
}
