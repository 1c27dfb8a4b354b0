// Around the detection model: what it is given, and how its map of probabilities becomes the boxes of lines.

import type { Rect, Size } from '../../../shared/rects.ts';
import { planesOf, type RgbPicture } from '../rgb.ts';

const DET_UPSCALE = 1.5;
const DET_MIN_SIDE = 64;
const DET_MAX_SIDE = 4000;
const SIZE_STEP = 32;
const DET_MEAN = [0.485, 0.456, 0.406];
const DET_STD = [0.229, 0.224, 0.225];
const DET_THRESH = 0.3;
const DET_BOX_THRESH = 0.6;
const DET_UNCLIP = 1.5;
const MIN_COMPONENT_SIDE = 3;
const MIN_GROWN_SIDE = 5;
const ROW_TOLERANCE = 10;

export interface ProbabilityMap extends Size {
  values: Float32Array;
}

export function detInputSize({ w, h }: Size): Size {
  const scale = Math.min(Math.max(DET_UPSCALE, DET_MIN_SIDE / Math.min(w, h)), DET_MAX_SIDE / Math.max(w, h));
  const side = (length: number) => Math.max(1, Math.round((length * scale) / SIZE_STEP)) * SIZE_STEP;
  return { w: side(w), h: side(h) };
}

/** `into` is filled whole. */
export const detInput = (picture: RgbPicture, into: Float32Array<ArrayBuffer>): Float32Array =>
  planesOf(picture, picture.w, (byte, plane) => (byte / 255 - (DET_MEAN[plane] ?? 0)) / (DET_STD[plane] ?? 1), into);

/** The rectangle around all text pixels that touch the one at `start`, and how sure the model is of them. */
function fillFrom(start: number, { values, w, h }: ProbabilityMap, seen: Uint8Array): { box: Rect; mean: number } {
  let [left, top, right, bottom] = [w, h, 0, 0];
  let [total, count] = [0, 0];
  const stack = [start];
  seen[start] = 1;
  for (let at = stack.pop(); at !== undefined; at = stack.pop()) {
    const x = at % w;
    const y = (at - x) / w;
    total += values[at] ?? 0;
    count++;
    left = Math.min(left, x);
    right = Math.max(right, x);
    top = Math.min(top, y);
    bottom = Math.max(bottom, y);
    for (let row = Math.max(0, y - 1); row <= y + 1 && row < h; row++) {
      for (let column = Math.max(0, x - 1); column <= x + 1 && column < w; column++) {
        const next = row * w + column;
        if (seen[next] || (values[next] ?? 0) <= DET_THRESH) continue;
        seen[next] = 1;
        stack.push(next);
      }
    }
  }
  return { box: [left, top, right - left + 1, bottom - top + 1], mean: total / count };
}

/** A line that is slanted by a pixel or two leaves much of its rectangle empty, so only its own pixels are asked. */
function components(map: ProbabilityMap): Rect[] {
  const { values } = map;
  const seen = new Uint8Array(values.length);
  const found: Rect[] = [];
  for (let at = 0; at < values.length; at++) {
    if ((values[at] ?? 0) <= DET_THRESH || seen[at]) continue;
    const { box, mean } = fillFrom(at, map, seen);
    if (mean >= DET_BOX_THRESH) found.push(box);
  }
  return found;
}

/** In pixels of the picture, and in reading order. */
export function boxesFromMap(map: ProbabilityMap, picture: Size): Rect[] {
  const [sx, sy] = [picture.w / map.w, picture.h / map.h];
  const boxes = components(map).flatMap(([x, y, w, h]): Rect[] => {
    if (Math.min(w, h) < MIN_COMPONENT_SIDE) return [];
    const grown = (w * h * DET_UNCLIP) / (2 * (w + h));
    if (Math.min(w, h) + 2 * grown < MIN_GROWN_SIDE) return [];
    const [left, top] = [Math.max(0, (x - grown) * sx), Math.max(0, (y - grown) * sy)];
    const [right, bottom] = [Math.min(picture.w, (x + w + grown) * sx), Math.min(picture.h, (y + h + grown) * sy)];
    return [[left, top, right - left, bottom - top]];
  });
  return boxes.sort(([ax, ay], [bx, by]) => (Math.abs(ay - by) < ROW_TOLERANCE ? ax - bx : ay - by));
}
