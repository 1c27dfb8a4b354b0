// One line of the bench: our work beside its limit, both measured in the same run.

import { monitorEventLoopDelay } from 'node:perf_hooks';

export interface Line {
  name: string;
  ours: number;
  limit: number;
  /** What the limit is, such as "a bare browser window". */
  against: string;
  /** Milliseconds when missing. */
  unit?: 'ms' | 'MB';
  /** The highest ratio we accept. */
  aim?: number;
}

export function percentile(values: number[], share: number): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length * share)] ?? Number.NaN;
}

export const median = (values: number[]): number => percentile(values, 0.5);

/** The median time of `work`, after one run that warms it up. */
export async function medianMs(runs: number, work: () => unknown): Promise<number> {
  await work();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const start = performance.now();
    await work();
    times.push(performance.now() - start);
  }
  return median(times);
}

/** How long `work` took, and the longest that it kept this thread from anything else. */
export async function timed(work: () => Promise<unknown>): Promise<{ ms: number; blockMs: number }> {
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const start = performance.now();
  await work();
  const ms = performance.now() - start;
  delay.disable();
  return { ms, blockMs: delay.max / 1e6 };
}
