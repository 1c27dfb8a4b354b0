// Whether a picture was crisp enough for its reading to be trusted. Runs in the reader's own process.

import { sum } from '../../shared/numbers.ts';
import type { ScreenClarity, TextLine } from '../../shared/reading.ts';
import { pixelRect, type Rect, shareInside } from '../../shared/rects.ts';
import type { RgbPicture } from './rgb.ts';

/**
 * Taller lines are shrunk by a whole factor towards this height: 40 px gives a factor of 2 and 20
 * rows, while anything below 32 px stays as it is.
 */
const SHARP_TARGET_PX = 16;
export const SHARP_LINE_MIN = 0.47;
export const READ_CONF_MIN = 0.9;
export const FOGGY_SHARE_MAX = 0.1;
const TEXT_MIN_CHARS = 4;
const READ_MIN_CHARS = 3;
const READ_COVER = 0.5;
const UNREAD_PAD = 3;
const MIN_CELLS = 5;
const MIN_CONTRAST = 40;

export const UNREADABLE: ScreenClarity = { clear: false, by: 'unreadable', error: 'the screen could not be decoded' };

/** The weights of red, green and blue, in 256ths: the luma, then each colour by itself. */
type Plane = readonly [number, number, number];
/**
 * Each row of weights adds up to 256, so a weighted value shifted by 8 bits stays within 0 to 255,
 * as the histograms need. The single colours catch text that hardly differs from its background in
 * luma.
 */
const PLANES: Plane[] = [
  [77, 150, 29],
  [256, 0, 0],
  [0, 256, 0],
  [0, 0, 256],
];

/**
 * Only unaccented Latin letters and digits count; a line in another script counts as empty.
 */
const charactersOf = ({ text }: TextLine) => text.match(/[A-Za-z0-9]/g)?.length ?? 0;

/**
 * The lowest value at which at least `entries` samples are seen, counting from 0; `entries` may be
 * a fraction.
 */
function percentile(histogram: Uint32Array, entries: number): number {
  let seen = 0;
  const value = histogram.findIndex((count) => {
    seen += count;
    return seen >= entries;
  });
  return value === -1 ? 255 : value;
}

/** The means of squares of `factor` pixels, so that large text costs no more than small. */
function cellsOf({ data, w }: RgbPicture, [red, green, blue]: Plane, [left, top, columns, rows]: Rect, factor: number) {
  const cells = new Uint32Array(columns * rows);
  for (let y = 0; y < rows * factor; y++) {
    let at = ((top + y) * w + left) * 3;
    for (let column = 0, cell = Math.floor(y / factor) * columns; column < columns; column++, cell++) {
      let total = cells[cell] ?? 0;
      for (let x = 0; x < factor; x++, at += 3) {
        total += (red * (data[at] ?? 0) + green * (data[at + 1] ?? 0) + blue * (data[at + 2] ?? 0) + 128) >> 8;
      }
      cells[cell] = total;
    }
  }
  const area = factor * factor;
  // Storing into the typed array cuts off the fraction, so half the area is added first to round:
  // a total of 402 over 4 pixels gives 101.
  return factor === 1 ? cells : cells.map((total) => (total + (area >> 1)) / area);
}

/** How steep the edges in the box are, against its contrast. Null where that can't be measured. */
export function lineSharpness(picture: RgbPicture, plane: Plane, box: Rect): number | null {
  // A box that `pixelRect` gives nothing for becomes an empty one, which the check on cells below
  // turns into null.
  const [left, top, width, height] = pixelRect(box, picture) ?? [0, 0, 0, 0];
  const factor = Math.max(1, Math.floor(height / SHARP_TARGET_PX));
  const [columns, rows] = [Math.floor(width / factor), Math.floor(height / factor)];
  if (columns < MIN_CELLS || rows < MIN_CELLS) return null;
  const cells = cellsOf(picture, plane, [left, top, columns, rows], factor);
  const values = new Uint32Array(256);
  const steps = new Uint32Array(256);
  for (let y = 0; y < rows - 1; y++) {
    for (let at = y * columns, end = at + columns - 1; at < end; at++) {
      const value = cells[at] ?? 0;
      // The larger step to the right or lower neighbour. The loops leave out the last row and
      // column, so both neighbours exist.
      const step = Math.max(Math.abs(value - (cells[at + 1] ?? 0)), Math.abs(value - (cells[at + columns] ?? 0)));
      values[value] = (values[value] ?? 0) + 1;
      steps[step] = (steps[step] ?? 0) + 1;
    }
  }
  const count = (rows - 1) * (columns - 1);
  const contrast = percentile(values, 0.95 * count) - percentile(values, 0.05 * count);
  // The 90th percentile of the steps against the spread between the 5th and 95th of the values:
  // steps of 60 over a contrast of 120 give 0.5, just above `SHARP_LINE_MIN`.
  return contrast < MIN_CONTRAST ? null : Math.round((1000 * percentile(steps, 0.9 * count)) / contrast) / 1000;
}

function planeSharpness(picture: RgbPicture, box: Rect): number | undefined {
  // Planes without enough contrast drop out, and the sharpest of the rest decides, so text need be
  // crisp in one plane only.
  const measures = PLANES.flatMap((plane) => lineSharpness(picture, plane, box) ?? []);
  return measures.length > 0 ? Math.max(...measures) : undefined;
}

/** Soft shapes of a line of text, of which nothing was read. */
function unreadBoxes(picture: RgbPicture, lines: TextLine[], boxes: Rect[]): Rect[] {
  const read = lines.filter((line) => charactersOf(line) >= READ_MIN_CHARS);
  // Only boxes at least twice as wide as high can be a line. One whose sharpness can't be measured
  // counts as 1 and drops out, so flat areas are not taken for missed text.
  return boxes
    .filter((box) => box[2] >= 2 * box[3] && !read.some((line) => shareInside(box, line.box) >= READ_COVER))
    .filter((box) => (planeSharpness(picture, box) ?? 1) < SHARP_LINE_MIN)
    .map(([x, y, w, h]) => [
      Math.max(0, x - UNREAD_PAD),
      Math.max(0, y - UNREAD_PAD),
      w + 2 * UNREAD_PAD,
      h + 2 * UNREAD_PAD,
    ]);
}

/**
 * The share of characters that are doubtful. With 90 measured characters, 5 of them unsure, and an
 * unread box of 100 by 20 guessed at 8, it is 13 / 98, or 0.13, which is not clear.
 */
export function clarityOf(lines: TextLine[], unread: Rect[], detector = true): ScreenClarity {
  const measured = lines.filter(({ sharp }) => sharp !== undefined);
  // Without a detector nobody tells of missed text, so fewer than two measured lines give no
  // verdict. With one, a screen without any text has a share of 0 and is clear.
  if (!detector && measured.length < 2) {
    return { clear: false, by: 'no-detector', lines: measured.length, foggyShare: null };
  }
  // A soft line is forgiven if `ppocr` read it with high confidence; a missing confidence counts
  // as 0.
  const unsure = measured.filter(
    ({ sharp = 1, engine, conf = 0 }) => sharp < SHARP_LINE_MIN && !(engine === 'ppocr' && conf >= READ_CONF_MIN),
  );
  const missed = sum(unread.map(([, , w, h]) => Math.max(TEXT_MIN_CHARS, Math.round((w / Math.max(1, h)) * 1.6))));
  const share = (sum(unsure.map(charactersOf)) + missed) / (sum(measured.map(charactersOf)) + missed || 1);
  const foggyShare = Math.round(share * 100) / 100;
  // The unrounded share decides, so 0.098 is clear although it is shown as 0.1.
  return { clear: share < FOGGY_SHARE_MAX, by: 'sharpness', lines: measured.length, foggyShare };
}

/** `boxes` are the detector's, of an engine that has one. */
export function assessScreen(picture: RgbPicture, read: TextLine[], boxes?: Rect[]) {
  const lines = read.map((line) =>
    charactersOf(line) >= TEXT_MIN_CHARS ? { ...line, sharp: planeSharpness(picture, line.box) } : line,
  );
  // An empty list still means that a detector ran and found nothing; only `undefined` means there
  // was none.
  return { lines, clarity: clarityOf(lines, unreadBoxes(picture, lines, boxes ?? []), boxes !== undefined) };
}
