// The lines of a text as a prompt shows them, each piece after its number, and back again for a service without a model.

import { numberPieces, readPieces } from './pieces.ts';
import { formLines, type SourceLine } from './source-lines.ts';

const FENCE = '```';

export function writeNumbered(lines: readonly SourceLine[]): string {
  let isCode = false;
  const written = lines.flatMap(({ kind, pieces, first }) => {
    const fence = isCode === (kind === 'code') ? [] : [FENCE];
    isCode = kind === 'code';
    return [...fence, numberPieces(pieces, first)];
  });
  return [...written, ...(isCode ? [FENCE] : [])].join('\n');
}

/** Only at a document's `beginning` do its facts stand. */
export function readNumbered(text: string, { beginning }: { beginning: boolean }): SourceLine[] {
  let isCode = false;
  const read = text.split('\n').flatMap((line) => {
    if (line === FENCE) isCode = !isCode;
    const found = readPieces(line);
    return found ? { ...found, raw: { text: found.pieces.join(''), isCode } } : [];
  });
  const formed = formLines(
    read.map(({ raw }) => raw),
    { beginning },
  );
  return read.flatMap(({ pieces, first }, at) => {
    const line = formed[at];
    return line ? { ...line, pieces, first } : [];
  });
}
