// In stored text a hidden word is a run of full blocks, or "[redacted]".

const BLURRED_RUN_PATTERN = /(█+|\[redacted\])/iu;

export interface TextRun {
  text: string;
  blurred: boolean;
}

export function splitBlurredText(text: string): TextRun[] {
  // The pattern captures, so its matches are the odd pieces.
  return text
    .split(BLURRED_RUN_PATTERN)
    .map((piece, index) => ({ text: piece, blurred: index % 2 === 1 }))
    .filter((run) => run.text !== '');
}

export function hasBlurredText(text: string): boolean {
  return BLURRED_RUN_PATTERN.test(text);
}
