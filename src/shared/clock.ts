// Time as a collaborator, so that tests turn it by hand (see test/support/fake-clock.ts).

export type Cancel = () => void;

export interface Clock {
  /** Milliseconds since 1970. It can be set back: use it for dates, never for durations. */
  now(): number;
  /** Milliseconds from some fixed moment; only ever grows. */
  elapsed(): number;
  /** A pause inside work that somebody waits for. */
  sleep(ms: number): Promise<void>;
  /** Background work for later. It does not keep a process alive. */
  after(ms: number, run: () => void): Cancel;
}

export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  sleep: (ms) => new Promise((resolve) => setTimeout(resolve, ms)),
  after(ms, run) {
    const timer = setTimeout(run, ms);
    if (typeof timer === 'object') timer.unref();
    return () => clearTimeout(timer);
  },
};
