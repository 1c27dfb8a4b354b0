// Reads the bytes of a database that nobody vouches for: running past their end throws, and so does an overspent budget.

const MAX_VARINT_BYTES = 10;

/** What one whole read may still decode. */
export interface Budget {
  bytes: number;
  entries: number;
}

export const newBudget = (): Budget => ({ bytes: 32 * 2 ** 20, entries: 100_000 });

export function spend(budget: Budget, kind: keyof Budget, amount: number): void {
  if (amount > budget[kind]) throw new Error(`more ${kind} than the budget allows`);
  budget[kind] -= amount;
}

export type Cursor = ReturnType<typeof cursorOver>;

export function cursorOver(bytes: Buffer) {
  let at = 0;

  function skip(length: number): number {
    if (length > bytes.length - at) throw new Error('the data is cut off');
    at += length;
    return at - length;
  }

  /** An unsigned little-endian number of up to six bytes. */
  const number = (length: number): number => bytes.readUIntLE(skip(length), length);

  function varint(): number {
    let value = 0;
    for (let group = 0; group < MAX_VARINT_BYTES; group++) {
      const byte = number(1);
      value += (byte & 0x7f) * 128 ** group;
      if (byte < 0x80) return value;
    }
    throw new Error('a number does not end');
  }

  return {
    number,
    varint,
    take: (length: number): Buffer => bytes.subarray(skip(length), at),
    left: () => bytes.length - at,
  };
}
