import type { Clock } from '../../src/shared/clock.ts';

const START = Date.UTC(2026, 2, 5, 12);

export interface FakeClock extends Clock {
  /** Moves time on, running what falls due and letting promises settle after each timer. */
  advance(ms: number): Promise<void>;
  /** How many timers and sleeps are waiting. */
  pending(): number;
}

const settle = () => new Promise((resolve) => setImmediate(resolve));

/** A clock that stands still until the test moves it. */
export function fakeClock(start = START): FakeClock {
  let elapsed = 0;
  const timers = new Set<{ due: number; run: () => void }>();

  function after(ms: number, run: () => void) {
    const timer = { due: elapsed + ms, run };
    timers.add(timer);
    return () => void timers.delete(timer);
  }

  return {
    now: () => start + elapsed,
    elapsed: () => elapsed,
    after,
    sleep: (ms) => new Promise((resolve) => after(ms, resolve)),
    pending: () => timers.size,
    async advance(ms) {
      const end = elapsed + ms;
      for (;;) {
        await settle();
        const [next] = [...timers].sort((a, b) => a.due - b.due);
        if (!next || next.due > end) break;
        timers.delete(next);
        elapsed = next.due;
        next.run();
      }
      elapsed = end;
    },
  };
}

/** A clock on which every sleep is over at once, for retries around real file work. */
export function hastyClock(start = START): FakeClock & { pauses: number[] } {
  const clock = fakeClock(start);
  const pauses: number[] = [];
  return {
    ...clock,
    pauses,
    sleep(ms) {
      pauses.push(ms);
      return clock.advance(ms);
    },
  };
}
