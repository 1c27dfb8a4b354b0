// Parts of the picture that hardly ever stand still: the faces of a meeting, a film, a spinner. What goes on there must
// not hide what is done on the rest of the screen.

import type { Grey, SampleSize } from './measures.ts';

/** The side of a part, in pixels. */
const SIDE = 10;
/** So many of the last eight steps from sample to sample must have moved a part to make it restless. */
const MANY_MOVES = 6;
/** It is so until these latest steps have all left it alone: what somebody has worked on is soon seen again. */
const LATEST_STEPS = 0b111;

function bitsIn(byte: number): number {
  let count = 0;
  for (let rest = byte; rest > 0; rest &= rest - 1) count++;
  return count;
}

export function createRestlessParts({ width, height, pixelDelta }: SampleSize & { pixelDelta: number }) {
  const columns = Math.ceil(width / SIDE);
  /** A bit for each of the last eight steps. */
  const moves = new Uint8Array(columns * Math.ceil(height / SIDE));
  const isRestless = new Uint8Array(moves.length);
  /** Of each part, in the latest step. */
  const changed = new Uint8Array(moves.length);

  function countChanges(now: Grey, before: Grey): void {
    changed.fill(0);
    if (now === before) return;
    for (let y = 0, at = 0; y < height; y++) {
      const row = Math.floor(y / SIDE) * columns;
      for (let x = 0; x < width; x++, at++) {
        if (Math.abs((now[at] ?? 0) - (before[at] ?? 0)) <= pixelDelta) continue;
        const part = row + Math.floor(x / SIDE);
        changed[part] = (changed[part] ?? 0) + 1;
      }
    }
  }

  /** Takes the step from one sample to the next. Counts the pixels that it changed outside the restless parts. */
  function follow(now: Grey, before: Grey): number {
    countChanges(now, before);
    let total = 0;
    for (let part = 0; part < moves.length; part++) {
      const count = changed[part] ?? 0;
      const latest = (((moves[part] ?? 0) << 1) & 0xff) | (count > 0 ? 1 : 0);
      moves[part] = latest;
      const restless = isRestless[part] ? (latest & LATEST_STEPS) > 0 : bitsIn(latest) >= MANY_MOVES;
      isRestless[part] = restless ? 1 : 0;
      if (!restless) total += count;
    }
    return total;
  }

  /** The picture with its restless parts as they were in another. */
  function calmed(grey: Grey, other: Grey): Grey {
    if (!isRestless.includes(1)) return grey;
    const calm = grey.slice();
    for (let y = 0; y < height; y++) {
      for (let column = 0; column < columns; column++) {
        if (!isRestless[Math.floor(y / SIDE) * columns + column]) continue;
        const [start, end] = [y * width + column * SIDE, y * width + Math.min(width, (column + 1) * SIDE)];
        calm.set(other.subarray(start, end), start);
      }
    }
    return calm;
  }

  return { follow, calmed };
}
