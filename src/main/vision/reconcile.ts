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

/**
 * The steps by their screenshots, null for one without, where the model's own numbers name the screenshots: a step is
 * missing in the middle, or they came in another order. Null when the numbers only count what there is.
 */
export function stepsByNumber<S extends { number: number | null }>(
  steps: readonly S[],
  { first, count }: { first: number; count: number },
): (S | null)[] | null {
  const places = steps.map(({ number }) => (number ?? 0) - first);
  const areApart = new Set(places).size === steps.length && places.every((place) => place >= 0 && place < count);
  const haveGaps = steps.length === count || Math.max(...places) >= steps.length;
  if (!areApart || !haveGaps) return null;
  return Array.from({ length: count }, (_, place) => steps[places.indexOf(place)] ?? null);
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
