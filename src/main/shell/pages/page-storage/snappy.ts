// Decodes one block of the Snappy format, with which LevelDB compresses its tables.

import { type Budget, type Cursor, cursorOver, spend } from './byte-cursor.ts';

const MAX_OUTPUT = 8 * 2 ** 20;
const LITERAL = 0;

function copyOf(tag: number, input: Cursor): { length: number; back: number } {
  if ((tag & 3) === 1) return { length: 4 + ((tag >> 2) & 7), back: (tag >> 5) * 256 + input.number(1) };
  return { length: 1 + (tag >> 2), back: input.number((tag & 3) === 2 ? 2 : 4) };
}

/** Throws on anything damaged. */
export function unsnappy(block: Buffer, budget: Budget): Buffer {
  const input = cursorOver(block);
  const size = input.varint();
  if (size > MAX_OUTPUT) throw new Error('a block is too large');
  spend(budget, 'bytes', size);
  const output = Buffer.alloc(size);
  let made = 0;

  while (input.left() > 0) {
    const tag = input.number(1);
    if ((tag & 3) === LITERAL) {
      const short = tag >> 2;
      const literal = input.take(1 + (short < 60 ? short : input.number(short - 59)));
      output.set(literal, made);
      made += literal.length;
      continue;
    }
    const { length, back } = copyOf(tag, input);
    if (back === 0 || back > made || length > size - made) throw new Error('a copy reaches outside its block');
    // Byte by byte: a copy may repeat what it has just produced.
    for (const end = made + length; made < end; made++) output[made] = output[made - back] ?? 0;
  }
  if (made !== size) throw new Error('a block is shorter than it says');
  return output;
}
