// The words by which two titles or two steps are compared.

/** Letters of other scripts than the Latin, with their marks. */
const OTHER_SCRIPT = /((?:(?!\p{Script=Latin})\p{L}\p{M}*)+)/u;

let segmenter: Intl.Segmenter | undefined;

/** Some scripts set no spaces between their words. */
function segmented(text: string): string[] {
  segmenter ??= new Intl.Segmenter('en', { granularity: 'word' });
  return Array.from(segmenter.segment(text), ({ segment }) => segment);
}

/** In lower case and in order. In Latin text only a to z and the digits make words. */
export function plainWords(text: string): string[] {
  // The pattern captures, so its matches are the odd pieces.
  const pieces = text.toLowerCase().split(OTHER_SCRIPT);
  return pieces.flatMap((piece, at) => (at % 2 === 1 ? segmented(piece) : (piece.match(/[a-z0-9]+/g) ?? [])));
}
