// Imported text names each of its pictures by a marker, "[SCREENSHOT 3]". The model carries the markers into the
// steps that it writes, and so each picture finds its step.

/** As a model may write it back: in any case, with any blanks. */
const LOOSE_MARKER = /\[SCREENSHOT\s+(\d+)\]/gi;
/** As the readers write it. */
const MARKER = /\[SCREENSHOT \d+\]/g;

export const markerFor = (index: number): string => `[SCREENSHOT ${index}]`;

export const markersIn = (text: string): string[] => text.match(MARKER) ?? [];

export const isMarkerLine = (line: string): boolean => /^\[SCREENSHOT \d+\]$/.test(line.trim());

export const markerNumbersIn = (text: string): number[] =>
  Array.from(text.matchAll(LOOSE_MARKER), ([, digits]) => Number(digits));

export const shiftMarkers = (text: string, offset: number): string =>
  text.replace(LOOSE_MARKER, (_, digits: string) => markerFor(Number(digits) + offset));

/** What stands before the first marker, between each two, and after the last. */
export const piecesAroundMarkers = (text: string): string[] =>
  text.split(LOOSE_MARKER).flatMap((piece, at) => (at % 2 === 0 ? piece.trim() : []));

/** Each marker gives way, with the white space around it, to one blank, or to a line break where it had its own line. */
export function withoutMarkers(text: string): string {
  const between = text.split('\n').some(isMarkerLine) ? '\n' : ' ';
  return piecesAroundMarkers(text).filter(Boolean).join(between);
}
