// Where a text means another step by its number, whoever writes the SOP names the piece in which that step begins:
// "Repeat [STEP 2 {14}]". The SOP quotes the step there, for its number changes with whatever is put before it.

import { NAMED_STEPS } from './section-names.ts';
import type { SourceLine } from './source-lines.ts';

const MARK = /\[STEP\s+([^\s{}\]]+)\s*\{(\d+)\}\s*\]/gi;

/** "3.", "Step 3:" and "3 |", but not "3.1". */
const OWN_NUMBER = /^\D*(\d+)(?!\.?\d)/;

/** Where there is no `quote`, the number comes back. */
export const withoutStepMarks = (text: string, quote: (piece: number) => string | undefined = () => undefined) =>
  text.replace(MARK, (_, number: string, piece: string) => quote(Number(piece)) ?? number);

/**
 * By rule, the steps that a text names by numbers which only one line has. The numbers stay, for it may mean steps of
 * another; and "Step 3: Open it" names itself.
 */
export function withStepMarks(lines: readonly SourceLine[]): SourceLine[] {
  const numbered = Map.groupBy(
    lines.filter(({ kind }) => kind === 'step'),
    ({ text }) => OWN_NUMBER.exec(text)?.[1],
  );
  function marked(mention: string, ...[first = '', last = first, at]: [string?, string?, number?]): string {
    const marks = [...new Set([first, last])].map((number) => {
      const [line, other] = numbered.get(number) ?? [];
      return line && !other ? `[STEP ${number} {${line.first}}]` : '';
    });
    return at === 0 || marks.includes('') ? mention : `${mention} (${marks.join(' – ')})`;
  }
  return lines.map((line) => {
    const pieces = line.pieces.map((piece) => piece.replace(NAMED_STEPS, marked));
    const isSame = line.kind === 'heading' || pieces.join() === line.pieces.join();
    return isSame ? line : { ...line, pieces, text: pieces.join('').trim() };
  });
}
