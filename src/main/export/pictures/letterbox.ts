// Where a picture lies on the 16:9 canvas of its crop. As in the reader, the crop's corner is the canvas's corner and
// its width the canvas's width; the height follows, and what the picture does not reach stays clear. A picture that
// nobody has framed is there as a whole: in the reader a click shows what the frame leaves out, on paper nothing does.

import { clamp } from '../../../shared/numbers.ts';
import { cropOf, isFramed } from '../../../shared/whole-framing.ts';

interface Size {
  width: number;
  height: number;
}
type Region = Size & { left: number; top: number };

export interface Letterbox {
  canvas: Size;
  /** The whole picture, in pixels of the canvas; most of it may lie outside. */
  plane: Region;
  /** The part that shows: in pixels of the picture, and of the canvas. Null when the crop misses the picture. */
  shown: { from: Region; to: Region } | null;
}

const VIEWPORT_RATIO = 9 / 16;
/** A phone's photo would otherwise take 8 MB, and a screenshot that is zoomed far out more pixels than can be held. */
export const MAX_CANVAS_WIDTH = 2560;

/** The crop that holds an upright or nearly square picture from its top to its bottom, in the middle. */
function wholeOf({ width, height }: Size) {
  const share = Math.max(1, height / VIEWPORT_RATIO / width);
  return { x: (1 - share) / 2, y: 0, width: share };
}

/** Along one axis: the stretch of the picture that shows, and where on the canvas. */
function overlap(start: number, pictureLength: number, canvasLength: number, scale: number) {
  const from = Math.max(0, start);
  const fromEnd = Math.min(pictureLength, Math.round(start + canvasLength / scale));
  const to = clamp(Math.round((from - start) * scale), 0, canvasLength);
  const toEnd = clamp(Math.round((fromEnd - start) * scale), 0, canvasLength);
  return fromEnd > from && toEnd > to ? { from, fromLength: fromEnd - from, to, toLength: toEnd - to } : null;
}

export function letterboxOf(picture: Size, cropHint: unknown): Letterbox {
  const crop = isFramed(cropHint) ? cropOf(cropHint) : wholeOf(picture);
  const fullWidth = Math.max(1, Math.round(crop.width * picture.width));
  const width = Math.min(fullWidth, MAX_CANVAS_WIDTH);
  const canvas = { width, height: Math.max(1, Math.round(width * VIEWPORT_RATIO)) };
  const scale = width / fullWidth;
  const [left, top] = [Math.round(crop.x * picture.width), Math.round(crop.y * picture.height)];
  const across = overlap(left, picture.width, canvas.width, scale);
  const down = overlap(top, picture.height, canvas.height, scale);
  return {
    canvas,
    plane: { left: -left * scale, top: -top * scale, width: picture.width * scale, height: picture.height * scale },
    shown: across &&
      down && {
        from: { left: across.from, top: down.from, width: across.fromLength, height: down.fromLength },
        to: { left: across.to, top: down.to, width: across.toLength, height: down.toLength },
      },
  };
}
