// Parts of the picture that hardly ever stand still: the faces of a meeting, a film, a spinner. What goes on there must
// not hide what is done on the rest of the screen.

import type { Grey, Size } from './measures.ts';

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

export function createRestlessParts({ width, height, pixelDelta }: Size & { pixelDelta: number }) {
  const columns = Math.ceil(width / SIDE);
  /** A bit for each of the last eight steps. */
  const moves = new Uint8Array(columns * Math.ceil(height / SIDE));
  const isRestless = new Uint8Array(moves.length);

  /** The ends of the part's rows, as positions in a picture. */
  function* rowsOf(part: number) {
    const [left, top] = [(part % columns) * SIDE, Math.floor(part / columns) * SIDE];
    const right = Math.min(width, left + SIDE);
    for (let y = top; y < Math.min(height, top + SIDE); y++) yield [y * width + left, y * width + right] as const;
  }

  function countChanged(now: Grey, before: Grey, part: number): number {
    let count = 0;
    for (const [start, end] of rowsOf(part)) {
      for (let at = start; at < end; at++) if (Math.abs((now[at] ?? 0) - (before[at] ?? 0)) > pixelDelta) count++;
    }
    return count;
  }

  /** Takes the step from one sample to the next. Counts the pixels that it changed outside the restless parts. */
  function follow(now: Grey, before: Grey): number {
    let total = 0;
    for (let part = 0; part < moves.length; part++) {
      const changed = now === before ? 0 : countChanged(now, before, part);
      const latest = (((moves[part] ?? 0) << 1) & 0xff) | (changed > 0 ? 1 : 0);
      moves[part] = latest;
      const restless = isRestless[part] ? (latest & LATEST_STEPS) > 0 : bitsIn(latest) >= MANY_MOVES;
      isRestless[part] = restless ? 1 : 0;
      if (!restless) total += changed;
    }
    return total;
  }

  /** The picture with its restless parts as they were in another. */
  function calmed(grey: Grey, other: Grey): Grey {
    if (!isRestless.includes(1)) return grey;
    const calm = grey.slice();
    for (const [part, restless] of isRestless.entries()) {
      if (restless) for (const [start, end] of rowsOf(part)) calm.set(other.subarray(start, end), start);
    }
    return calm;
  }

  return { follow, calmed };
}
