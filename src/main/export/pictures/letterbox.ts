// Where a picture lies on the 16:9 canvas of its crop. As in the reader, the crop's corner is the canvas's corner and
// its width the canvas's width; the height follows, and what the picture does not reach stays clear.

import { framingOf, wholeFraming } from '../../../shared/framing.ts';
import { clamp } from '../../../shared/numbers.ts';

export interface Size {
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

/** Along one axis: the stretch of the picture that shows, and where on the canvas. */
function overlap(start: number, pictureLength: number, canvasLength: number, scale: number) {
  const from = Math.max(0, start);
  const fromEnd = Math.min(pictureLength, Math.round(start + canvasLength / scale));
  const to = clamp(Math.round((from - start) * scale), 0, canvasLength);
  const toEnd = clamp(Math.round((fromEnd - start) * scale), 0, canvasLength);
  return fromEnd > from && toEnd > to ? { from, fromLength: fromEnd - from, to, toLength: toEnd - to } : null;
}

export function letterboxOf(picture: Size, cropHint: unknown): Letterbox {
  const crop = framingOf(cropHint) ?? wholeFraming(picture.width, picture.height);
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
