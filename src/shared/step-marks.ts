// Where a text means another step by its number, whoever writes the SOP names the piece in which that step begins:
// "Repeat [STEP 2 {14}]". The SOP quotes the step there, for its number changes with whatever is put before it.

const MARK = /\[STEP\s+([^\s{}\]]+)\s*\{(\d+)\}\s*\]/gi;

export const stepMark = (number: string, piece: number): string => `[STEP ${number} {${piece}}]`;

/** Where there is no `quote`, the number comes back. */
export const withoutStepMarks = (text: string, quote: (piece: number) => string | undefined = () => undefined) =>
  text.replace(MARK, (_, number: string, piece: string) => quote(Number(piece)) ?? number);
