// Cuts a recording into slices and says which are to be read now. A slice that stops moving is taken back, and fewer
// run side by side from then on. It keeps no time of its own.

import { clamp, roundTo, sum } from '../../../../shared/numbers.ts';
import type { Slice } from '../../../../shared/video-engine.ts';
import { PassingError } from '../door.ts';

const LIMITS = Object.freeze({
  sliceSeconds: 600,
  minSliceSeconds: 60,
  sliceCount: 4,
  stallMs: 15_000,
  /** For a page that has read nothing yet. On a busy computer, opening it alone may take this long. */
  startMs: 60_000,
  maxStalls: 12,
});

export interface RunningSlice extends Slice {
  id: number;
}

interface Running extends RunningSlice {
  /** Lies before `from` while the page works its way there from the key picture before the slice. */
  reported: number;
  movedAt: number;
  hasBegun: boolean;
}

const reached = ({ reported, from, to }: Running) => clamp(reported, from, to);

function cut(duration: number, length: number): Slice[] {
  const slices = [];
  for (let from = 0; from < duration; from += length) {
    slices.push({ from: roundTo(from, 3), to: roundTo(Math.min(duration, from + length), 3) });
  }
  return slices.filter(({ from, to }) => from < to);
}

export function createDecodeScheduler({ duration, concurrency }: { duration: number; concurrency: number }) {
  if (!(duration > 0)) throw new Error('decode scheduler: duration required');
  const length = Math.min(LIMITS.sliceSeconds, Math.max(LIMITS.minSliceSeconds, duration / LIMITS.sliceCount));
  const queue = cut(duration, length);
  const running = new Map<number, Running>();
  const done: Slice[] = [];
  let limit = Math.max(1, Math.trunc(concurrency) || 1);
  let nextId = 0;
  let stalls = 0;

  function take(now: number): RunningSlice[] {
    const taken = queue.splice(0, Math.max(0, limit - running.size)).map((slice) => ({ id: nextId++, ...slice }));
    for (const slice of taken) running.set(slice.id, { ...slice, reported: -1, movedAt: now, hasBegun: false });
    return taken;
  }

  /** Only forward movement counts. */
  function progress(id: number, t: number, now: number): void {
    const slice = running.get(id);
    if (slice && t > slice.reported) Object.assign(slice, { reported: t, movedAt: now, hasBegun: true });
  }

  /** For a page that has no new time to report: it reads a long index, or works its way to where it goes on. */
  function preparing(id: number, now: number): void {
    const slice = running.get(id);
    if (slice) Object.assign(slice, { movedAt: now, hasBegun: true });
  }

  /** Pages open one after another, so one that has started is a sign of life for those behind it too. */
  function pageStarted(id: number, now: number): void {
    for (const other of running.values()) if (other.id >= id && !other.hasBegun) other.movedAt = now;
  }

  /** The page reads its slice once more in another way, and will report times that it has reported before. */
  function startOver(id: number, now: number): void {
    const slice = running.get(id);
    if (slice) Object.assign(slice, { reported: -1, movedAt: now, hasBegun: false });
  }

  /** The page is gone, so nothing more is to be waited for. */
  function lost(id: number): void {
    const slice = running.get(id);
    if (slice) slice.movedAt = Number.NEGATIVE_INFINITY;
  }

  function complete(id: number): boolean {
    const slice = running.get(id);
    if (slice) done.push(slice);
    return running.delete(id);
  }

  /** Pages that stop together have met a busy computer or its sleep, which is one stall and costs one page. */
  function checkStalls(now: number): (RunningSlice & { at: number })[] {
    const stalled = [...running.values()].filter(
      ({ movedAt, hasBegun }) => now - movedAt >= (hasBegun ? LIMITS.stallMs : LIMITS.startMs),
    );
    if (stalled.length === 0) return [];
    if (++stalls > LIMITS.maxStalls) throw new PassingError('The video could not be decoded: playback keeps stopping.');
    limit = Math.max(1, limit - 1);
    queue.unshift(...stalled.map(({ from, to }) => ({ from, to })));
    for (const { id } of stalled) running.delete(id);
    return stalled.map((slice) => ({ id: slice.id, from: slice.from, to: slice.to, at: reached(slice) }));
  }

  function readSeconds(): number {
    const underWay = [...running.values()].map((slice) => reached(slice) - slice.from);
    return Math.min(duration, sum(done.map(({ from, to }) => to - from)) + sum(underWay));
  }

  return {
    take,
    progress,
    preparing,
    pageStarted,
    startOver,
    lost,
    complete,
    checkStalls,
    readSeconds,
    finished: () => queue.length === 0 && running.size === 0,
  };
}
