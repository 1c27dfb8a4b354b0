// Lays the steps that a model wrote over the screenshots, so that each screenshot is in exactly one step however
// many steps there are.

/** One step to be: the written step, its screenshot, or both, each by its place from 0. */
export interface Pairing {
  step: number | null;
  frame: number | null;
}

/** The written steps are spread evenly; a single one describes the end. */
function frameNamedBy(step: number, steps: number, frames: number): number {
  return steps === 1 ? frames - 1 : Math.round((step * (frames - 1)) / (steps - 1));
}

/** Screenshots of a session, by the number of the first and their count. */
export interface FrameSpan {
  first: number;
  count: number;
}

/**
 * By the numbers that the model gave its steps, for each is to bear that of its screenshot: one may be missing in the
 * middle, one may come after the last, or they may be in another order. Null when the numbers only count what there is.
 */
function pairByNumber(numbers: readonly (number | null)[], { first, count }: FrameSpan): Pairing[] | null {
  const frames = numbers.map((number) => (number ?? 0) - first);
  const areApart = new Set(frames).size === frames.length && Math.min(...frames) >= 0;
  const nameFrames = frames.length >= count || Math.max(...frames) >= frames.length;
  const isBeyond = frames.some((frame) => frame >= Math.max(count, frames.length));
  if (!areApart || !nameFrames || isBeyond) return null;
  const shown = Array.from({ length: count }, (_, frame) => ({ step: frames.indexOf(frame), frame }));
  const others = frames.flatMap((frame, step) => (frame >= count ? { step, frame: null } : []));
  return [...shown.map(({ step, frame }) => ({ step: step === -1 ? null : step, frame })), ...others];
}

export function reconcileFramesToSteps(steps: number, frames: number): Pairing[] {
  const pairings: Pairing[] = [];
  let nextFrame = 0;
  function picturesAloneUpTo(end: number): void {
    while (nextFrame < end) pairings.push({ step: null, frame: nextFrame++ });
  }

  for (let step = 0; step < steps; step++) {
    const frame = frames > 0 ? frameNamedBy(step, steps, frames) : -1;
    picturesAloneUpTo(frame);
    pairings.push({ step, frame: frame === nextFrame ? nextFrame++ : null });
  }
  picturesAloneUpTo(frames);
  return pairings;
}

const inOrder = (steps: number, frames: number): Pairing[] =>
  Array.from({ length: steps }, (_, step) => ({ step, frame: step < frames ? step : null }));

/** Of a part of the session the first steps count, for the next part goes on after them. */
export function pairSteps(steps: readonly { number: number | null }[], span: FrameSpan, isPart: boolean): Pairing[] {
  const numbers = steps.map(({ number }) => number);
  const otherwise = isPart ? inOrder : reconcileFramesToSteps;
  return pairByNumber(numbers, span) ?? otherwise(steps.length, span.count);
}
