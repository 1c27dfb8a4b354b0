// The film is a pure function of its time. These are the curves that it is made of, and the group that wears them.

import type { ReactNode } from 'react';
import { clamp } from '../../../../shared/numbers.ts';

/** Where a thing's middle stands, how large it is, and how it is turned. */
export interface Pose {
  x: number;
  y: number;
  scale?: number;
  turn?: number;
}

const clamped = (value: number) => clamp(value, 0, 1);

/** From 0 to 1 between two moments, evenly. */
export const progress = (t: number, from: number, to: number): number => clamped((t - from) / (to - from));

/** The same with a soft start and end. */
export function fade(t: number, from: number, to: number): number {
  const x = progress(t, from, to);
  return x * x * (3 - 2 * x);
}

export const inOut = (t: number, enters: readonly [number, number], leaves: readonly [number, number]): number =>
  fade(t, ...enters) * (1 - fade(t, ...leaves));

/** 1 at the moment itself, and 0 from `reach` before and after it. */
export const pulse = (t: number, moment: number, reach: number): number => clamped(1 - Math.abs(t - moment) / reach);

export const mix = (from: number, to: number, share: number): number => from + (to - from) * share;

/** Passes through each pose by the share beside it. */
export function travel(start: Pose, ...legs: [to: Pose, share: number][]): Required<Pose> {
  return legs.reduce<Required<Pose>>(
    (from, [{ x, y, scale = 1, turn = 0 }, share]) => ({
      x: mix(from.x, x, share),
      y: mix(from.y, y, share),
      scale: mix(from.scale, scale, share),
      turn: mix(from.turn, turn, share),
    }),
    { scale: 1, turn: 0, ...start },
  );
}

/** What cannot be seen is not drawn. */
export function Part(props: Partial<Pose> & { opacity?: number; children: ReactNode }) {
  const { x = 0, y = 0, scale = 1, turn = 0, opacity = 1, children } = props;
  if (opacity <= 0) return null;
  const transform = `translate(${x.toFixed(2)} ${y.toFixed(2)}) rotate(${turn.toFixed(2)}) scale(${scale.toFixed(4)})`;
  return (
    <g transform={transform} opacity={opacity.toFixed(3)}>
      {children}
    </g>
  );
}
