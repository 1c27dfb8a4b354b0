// A box over something without text follows it to the pictures on which the same place looks the same.

import { errorMessage } from '../../shared/errors.ts';
import { type Rect, type Size, scaleBox } from '../../shared/rects.ts';
import type { LogLine } from '../kit/log-file.ts';
import { loadSharp } from '../pictures/load-sharp.ts';

const CARRY_EDGE = 640;
const PATCH_W = 48;
const PATCH_H = 16;
const SAME_MEAN_DIFF = 6;

/** `w` and `h` are the picture's; `cw` and `ch` the copy's. */
export interface GreyCopy extends Size {
  cw: number;
  ch: number;
  px: Uint8Array;
}

export interface GreyPatch extends Size {
  px: Float32Array;
}

export async function greyCopy(png: Uint8Array, edge = CARRY_EDGE): Promise<GreyCopy> {
  const picture = (await loadSharp())(png);
  const { width: w, height: h } = await picture.metadata();
  const side = (length: number) => Math.max(1, Math.round(length * Math.min(1, edge / Math.max(w, h))));
  const [cw, ch] = [side(w), side(h)];
  const px = await picture.removeAlpha().greyscale().resize(cw, ch, { fit: 'fill', kernel: 'linear' }).raw().toBuffer();
  return { w, h, cw, ch, px };
}

/** Each pixel counts by how much of it lies in the cell. */
function cellMean({ px, cw, ch }: GreyCopy, left: number, top: number, right: number, bottom: number): number {
  let total = 0;
  let weights = 0;
  for (let y = Math.floor(top); y < bottom && y < ch; y++) {
    const height = Math.min(bottom, y + 1) - Math.max(top, y);
    for (let x = Math.floor(left); x < right && x < cw; x++) {
      const weight = height * (Math.min(right, x + 1) - Math.max(left, x));
      total += weight * (px[y * cw + x] ?? 0);
      weights += weight;
    }
  }
  return weights > 0 ? total / weights : 0;
}

/** Boxes of any size come down to one grid. Null for a box of less than a pixel of the copy. */
export function patchOf(copy: GreyCopy | null | undefined, box: Rect): GreyPatch | null {
  if (!copy) return null;
  const [x, y, w, h] = scaleBox(box, copy.cw / copy.w, copy.ch / copy.h);
  const [left, top] = [Math.max(0, x), Math.max(0, y)];
  const [width, height] = [Math.min(copy.cw, x + w) - left, Math.min(copy.ch, y + h) - top];
  if (width < 1 || height < 1) return null;
  const [across, down] = [width / PATCH_W, height / PATCH_H];
  const px = new Float32Array(PATCH_W * PATCH_H).map((_, at) => {
    const cellLeft = left + (at % PATCH_W) * across;
    const cellTop = top + Math.floor(at / PATCH_W) * down;
    return cellMean(copy, cellLeft, cellTop, cellLeft + across, cellTop + down);
  });
  return { w: copy.w, h: copy.h, px };
}

export function samePatch(a: GreyPatch | null, b: GreyPatch | null, limit = SAME_MEAN_DIFF): boolean {
  if (!a || !b || a.w !== b.w || a.h !== b.h) return false;
  return a.px.reduce((total, value, at) => total + Math.abs(value - (b.px[at] ?? 0)), 0) / a.px.length <= limit;
}

export type Carry = ReturnType<typeof createCarry>;

/** The grey copies of a recording's frames, by their times. Each is made once; one that fails matches nothing. */
export function createCarry({
  load,
  edge,
  log,
}: {
  load(t: number): Promise<Uint8Array>;
  edge?: number;
  log: LogLine;
}) {
  const copies = new Map<number, GreyCopy | null>();
  const underWay = new Map<number, Promise<GreyCopy | null>>();

  async function make(t: number, png?: Uint8Array): Promise<GreyCopy | null> {
    try {
      return await greyCopy(png ?? (await load(t)), edge);
    } catch (error) {
      log(`[video] screen at ${t}s could not be copied for matching: ${errorMessage(error).slice(0, 120)}`);
      return null;
    }
  }

  async function add(t: number, png?: Uint8Array): Promise<GreyCopy | null> {
    if (copies.has(t)) return copies.get(t) ?? null;
    const making = underWay.get(t) ?? make(t, png);
    underWay.set(t, making);
    const copy = await making;
    copies.set(t, copy);
    underWay.delete(t);
    return copy;
  }

  return {
    add,
    has: (t: number) => copies.has(t),
    copy: (t: number) => copies.get(t) ?? null,
    times: () => [...copies.keys()].sort((a, b) => a - b),
    clear: () => copies.clear(),
  };
}
