// A meeting shows the shared screen and the cameras on one even ground, with a gutter of that ground between them.

import { areaOf, type Crop, fractionsOf, heightOf, keepsEnough, largest, type Side, WHOLE, widthOf } from './crop.ts';

export const SW = 320;
export const SH = 180;
const BORDER_BG = 0.8;
const BG_TOL = 16;
const GUTTER_BG = 0.9;
const GUTTER_MIN = 2;
const STRIP_MAX = 0.4;
/**
 * Limits on how much of a strip may differ from the ground. Below 4% the band is taken as bare,
 * above 85% as one solid area instead of tiles with ground around them.
 */
const STRIP_FILL = { least: 0.04, most: 0.85 };
const EDGE_LINE = 0.15;
const SOLID_RECT = 0.7;

export interface StripFinding {
  content: Crop;
  /** Where the cameras are. */
  edge: Side;
}

/** The share of an area, given in pixels, that is not ground. */
type Filled = (area: Crop) => number;

const PICTURE: Crop = { x0: 0, y0: 0, x1: SW, y1: SH };
const AXES = [
  { from: 'x0', to: 'x1', near: 'left', far: 'right' },
  { from: 'y0', to: 'y1', near: 'top', far: 'bottom' },
] as const;

/**
 * Takes the commonest grey value on the picture's outer lines as the ground. These lines give
 * 1,000 values, since the corners count twice, and at least 800 must lie within 16 of that value;
 * otherwise the answer is null.
 */
function groundOf(grey: Uint8Array): number | null {
  const rows = [...grey.subarray(0, SW), ...grey.subarray(-SW)];
  const columns = Array.from({ length: SH }, (_, y) => [grey[y * SW] ?? 0, grey[y * SW + SW - 1] ?? 0]).flat();
  const border = [...rows, ...columns].sort((a, b) => a - b);
  const [ground = 0] = largest([...Map.groupBy(border, (value) => value).values()], ({ length }) => length) ?? [];
  const even = border.filter((value) => Math.abs(value - ground) <= BG_TOL);
  return even.length >= BORDER_BG * border.length ? ground : null;
}

/** Keeps running totals, so that any area is measured with four look-ups. */
function measureOver(grey: Uint8Array, ground: number): Filled {
  const totals = new Uint32Array((SW + 1) * (SH + 1));
  const upTo = (x: number, y: number) => totals[y * (SW + 1) + x] ?? 0;
  for (let y = 0; y < SH; y++) {
    for (let x = 0, inRow = 0; x < SW; x++) {
      if (Math.abs((grey[y * SW + x] ?? 0) - ground) > BG_TOL) inRow++;
      // The table is one wider and higher than the picture, so row 0 and column 0 stay zero and
      // areas that begin at the edge need no special case. Each entry counts the pixels above and
      // to the left that aren't ground.
      totals[(y + 1) * (SW + 1) + x + 1] = upTo(x + 1, y) + inRow;
    }
  }
  return (area) =>
    (upTo(area.x1, area.y1) - upTo(area.x0, area.y1) - upTo(area.x1, area.y0) + upTo(area.x0, area.y0)) / areaOf(area);
}

/** The runs of columns or rows of ground that don't touch the picture's edge. */
function guttersOf(length: number, isGround: (line: number) => boolean): [number, number][] {
  // One letter for each line makes a match's index the line number: "--ggg-" gives the run from 2
  // to 5, with the end exclusive.
  const lines = Array.from({ length }, (_, line) => (isGround(line) ? 'g' : '-')).join('');
  return [...lines.matchAll(/g+/g)]
    .map(({ index, 0: run }): [number, number] => [index, index + run.length])
    .filter(([start, end]) => end - start >= GUTTER_MIN && start > 0 && end < length);
}

function candidatesOf(filled: Filled): StripFinding[] {
  return AXES.flatMap(({ from, to, near, far }) => {
    const length = PICTURE[to];
    const band = (start: number, end: number): Crop => ({ ...PICTURE, [from]: start, [to]: end });
    const holdsTiles = (area: Crop) => filled(area) >= STRIP_FILL.least && filled(area) <= STRIP_FILL.most;
    return guttersOf(length, (line) => 1 - filled(band(line, line + 1)) >= GUTTER_BG).flatMap(([start, end]) => {
      const [before, after] = [band(0, start), band(end, length)];
      // At 320 wide, a gutter from 240 to 244 gives 240 / 320 = 0.75, at least 0.6, so the strip
      // is 244 to 320 on the right and the content 0 to 240.
      if (start / length >= 1 - STRIP_MAX && holdsTiles(after)) return { content: before, edge: far };
      return end / length <= STRIP_MAX && holdsTiles(before) ? { content: after, edge: near } : [];
    });
  });
}

function trimmed(content: Crop, filled: Filled): Crop {
  const area = { ...content };
  const isEmpty = (line: Partial<Crop>) => filled({ ...area, ...line }) < EDGE_LINE;
  // Each round takes at most one line off each side, until a round changes nothing. A side longer
  // than 4 loses at most 2, so the area can't become empty and `filled` never divides by zero.
  for (let before = 0; before !== areaOf(area) && widthOf(area) > 4 && heightOf(area) > 4; ) {
    before = areaOf(area);
    if (isEmpty({ x1: area.x0 + 1 })) area.x0++;
    if (isEmpty({ x0: area.x1 - 1 })) area.x1--;
    if (isEmpty({ y1: area.y0 + 1 })) area.y0++;
    if (isEmpty({ y0: area.y1 - 1 })) area.y1--;
  }
  return area;
}

/** `grey` is `SW` × `SH`. */
export function stripOn(grey: Uint8Array): StripFinding | null {
  const ground = groundOf(grey);
  if (ground === null) return null;
  const filled = measureOver(grey, ground);
  const findings = candidatesOf(filled).flatMap(({ content, edge }) => {
    const area = trimmed(content, filled);
    const crop = fractionsOf(area, SW, SH);
    // Content that is still over 30% ground after trimming is refused.
    return filled(area) >= SOLID_RECT && keepsEnough(crop, WHOLE) ? [{ content: crop, edge }] : [];
  });
  return largest(findings, ({ content }) => areaOf(content)) ?? null;
}
