// The copy of a screenshot that the model sees: cut to the active window, trimmed beside a panel with a dark blue
// bar, and shrunk. The SOP keeps the whole picture.

import type { Size } from '../../desktop/desktop.ts';
import type { Box } from '../../shared/capture.ts';
import { loadSharp } from '../pictures/load-sharp.ts';
import { intersection } from './crop-geometry.ts';
import type { SubmitFrame } from './submit-frames.ts';

const COPY = Object.freeze({ longestSide: 1568, quality: 85, smallestCut: 100 });
const BAR = Object.freeze({ red: 30, green: 58, blue: 95, tolerance: 20, band: 0.15, least: 0.3, widest: 0.8 });

function windowCut({ app_bounds: app, monitor }: SubmitFrame, { width, height }: Size): Box {
  const whole = { x: 0, y: 0, width, height };
  if (!app || !monitor) return whole;
  const across = (x: number) => Math.floor((x - monitor.x) * (monitor.width ? width / monitor.width : 1));
  const down = (y: number) => Math.floor((y - monitor.y) * (monitor.height ? height / monitor.height : 1));
  const [x, y] = [across(app.x), down(app.y)];
  const cut = intersection({ x, y, width: across(app.x + app.width) - x, height: down(app.y + app.height) - y }, whole);
  return cut && Math.min(cut.width, cut.height) >= COPY.smallestCut ? cut : whole;
}

/** The columns with the bar's colour in one row of `rows`, which has three bytes a pixel. */
function barIn(rows: Uint8Array, width: number, row: number) {
  const near = (at: number, wanted: number) => Math.abs((rows[at] ?? 0) - wanted) <= BAR.tolerance;
  const found = { count: 0, first: 0, last: 0 };
  for (let column = 0, at = row * width * 3; column < width; column++, at += 3) {
    if (!near(at, BAR.red) || !near(at + 1, BAR.green) || !near(at + 2, BAR.blue)) continue;
    if (found.count++ === 0) found.first = column;
    found.last = column;
  }
  return found;
}

/** `rows` are the uppermost of the area. */
function besideBar(rows: Uint8Array, area: Box): Box {
  const bars = Array.from({ length: rows.length / (area.width * 3) }, (_, row) => barIn(rows, area.width, row));
  const { count, first, last } = bars.reduce((best, row) => (row.count > best.count ? row : best));
  if (count < BAR.least * area.width || (last - first) / area.width >= BAR.widest) return area;
  const right = area.width - last - 1;
  if (first + right === 0) return area;
  return first >= right ? { ...area, width: first } : { ...area, x: area.x + last + 1, width: right };
}

/** A JPEG. `bytes` are our own screenshot or have been cleaned. */
export async function modelCopyOf(bytes: Uint8Array, frame: SubmitFrame): Promise<Buffer> {
  const sharp = await loadSharp();
  const partOf = ({ x: left, y: top, width, height }: Box) =>
    sharp(bytes).extract({ left, top, width, height }).flatten({ background: 'white' }).toColourspace('srgb');

  const cut = windowCut(frame, await sharp(bytes).metadata());
  // Only these rows are unpacked twice.
  const top = { ...cut, height: Math.max(1, Math.floor(cut.height * BAR.band)) };
  return partOf(besideBar(await partOf(top).raw().toBuffer(), cut))
    .resize(COPY.longestSide, COPY.longestSide, { fit: 'inside', withoutEnlargement: true })
    .jpeg({ quality: COPY.quality })
    .toBuffer();
}
