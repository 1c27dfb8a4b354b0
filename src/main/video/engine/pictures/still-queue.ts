// The stills that somebody waits for. One is worked on at a time, the most urgent first; equal times share a request,
// and one that gets stuck is tried twice more.

import type { Cancel, Clock } from '../../../../shared/clock.ts';
import { median } from '../../../../shared/numbers.ts';
import type { StillOrder } from '../../../../shared/video-engine.ts';
import { STILL_PRI, type StillPriority } from '../door.ts';

const WORK_MS = 45_000;
const RETRIES = 2;

interface Wish<Still> {
  t: number;
  priority: number;
  tries: number;
  result: PromiseWithResolvers<Still>;
}

export interface StillQueueDeps {
  clock: Clock;
  /** There is a new `current()`. Its time runs from now, whether or not anybody is there to make it. */
  onWork(): void;
  onStuck(stuck: { t: number; retrying: boolean }): void;
}

export function createStillQueue<Still>({ clock, onWork, onStuck }: StillQueueDeps) {
  const waiting: Wish<Still>[] = [];
  const times: number[] = [];
  const counts = { retried: 0, gaveUp: 0 };
  let work: { id: number; wish: Wish<Still>; since: number; stopTimer: Cancel } | null = null;
  let lastId = 0;

  const wishFor = (t: number) => (work?.wish.t === t ? work.wish : waiting.find((wish) => wish.t === t));

  function takeNext(): void {
    if (work || waiting.length === 0) return;
    const wish = waiting.reduce((best, other) => (other.priority < best.priority ? other : best));
    waiting.splice(waiting.indexOf(wish), 1);
    work = { id: ++lastId, wish, since: clock.elapsed(), stopTimer: clock.after(WORK_MS, stuck) };
    onWork();
  }

  function endWork(): Wish<Still> | undefined {
    const ended = work;
    work = null;
    ended?.stopTimer();
    return ended?.wish;
  }

  /** The current still will not come. */
  function stuck(): void {
    const wish = endWork();
    if (!wish) return;
    const retrying = wish.tries++ < RETRIES;
    counts[retrying ? 'retried' : 'gaveUp']++;
    if (retrying) waiting.unshift(wish);
    else wish.result.reject(new Error('still timed out'));
    onStuck({ t: wish.t, retrying });
    takeNext();
  }

  function hurry(t: number, priority: StillPriority): void {
    const wish = wishFor(t);
    if (wish) wish.priority = Math.min(wish.priority, priority);
  }

  function ask(t: number, priority: StillPriority = STILL_PRI.later): Promise<Still> {
    const known = wishFor(t);
    const wish = known ?? { t, priority, tries: 0, result: Promise.withResolvers<Still>() };
    if (known) hurry(t, priority);
    else waiting.push(wish);
    takeNext();
    return wish.result.promise;
  }

  /** False, without a call of `make`, when `id` is not the current still. */
  function done(id: number, make: () => Promise<Still>): boolean {
    if (work?.id !== id) return false;
    times.push(Math.round(clock.elapsed() - work.since));
    endWork()?.result.resolve(make());
    takeNext();
    return true;
  }

  function failAll(error: Error): void {
    for (const wish of [endWork(), ...waiting.splice(0)]) wish?.result.reject(error);
  }

  return {
    ask,
    hurry,
    done,
    stuck,
    failAll,
    current: (): StillOrder | null => work && { id: work.id, t: work.wish.t },
    stats: () => ({ made: times.length, medianMs: median(times), slowestMs: Math.max(0, ...times), ...counts }),
  };
}
