// Long computing on the main thread, a few milliseconds at a time, so that a click meanwhile is answered at once.

import { setImmediate as nextTurn } from 'node:timers/promises';

const LONGEST_MS = 5;

/** The generator yields wherever it may be held up. */
export async function inTurns<Result>(work: Generator<void, Result>): Promise<Result> {
  let since = performance.now();
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
    if (performance.now() - since < LONGEST_MS) continue;
    await nextTurn();
    since = performance.now();
  }
}

/** For whoever cannot wait. */
export function atOnce<Result>(work: Generator<void, Result>): Result {
  for (;;) {
    const step = work.next();
    if (step.done) return step.value;
  }
}
