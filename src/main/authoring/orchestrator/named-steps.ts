// The words by which a text names other steps: those of the SOP, or of the source where no step tells them.

import { numbersOf, type SourceLine, wordsOfLine } from '../../../shared/source-lines.ts';
import { withoutStepMarks } from '../../../shared/step-marks.ts';
import type { KeptStep } from './keep-source.ts';

const LONGEST_QUOTE = 60;

function quoted(text: string): string {
  const [line = ''] = withoutStepMarks(text).split('\n');
  const isLong = line.length > LONGEST_QUOTE;
  return `“${isLong ? `${line.slice(0, LONGEST_QUOTE).replace(/\s*\S*$/, '')}…` : line.replace(/[.。]$/, '')}”`;
}

export function quotingSteps(steps: readonly KeptStep[], lines: readonly SourceLine[]): (text: string) => string {
  function quote(piece: number): string | undefined {
    const step = steps.find(({ from }) => from?.[0] === piece) ?? steps.find(({ from }) => from?.includes(piece));
    const line = lines.find((one) => numbersOf(one).includes(piece));
    return step || line ? quoted(step?.instruction ?? (line ? wordsOfLine(line) : '')) : undefined;
  }
  return (text) => withoutStepMarks(text, quote);
}
