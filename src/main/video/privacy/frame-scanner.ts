// Reads the text on a recording's screens in the background, a few at a time, those that somebody waits for first.

import { errorMessage } from '../../../shared/errors.ts';
import { clamp } from '../../../shared/numbers.ts';
import type { ScreenReading } from '../../../shared/reading.ts';
import { cancelledError, isCancelled, stopIfCancelled } from '../../kit/cancelled.ts';
import type { TextReader } from '../../text-reading/reader.ts';
import { failedReading } from '../../text-reading/readings.ts';
import type { ScanReport } from '../import/contract.ts';

const CHUNK = 4;

export interface ScannedScreen extends ScreenReading {
  t: number;
}

interface ScannerDeps {
  ocr: Pick<TextReader, 'batch' | 'read'>;
  stillPath(t: number): Promise<string>;
  signal?: AbortSignal;
  onProgress?(progress: ScanReport): void;
  onScreen?(screen: ScannedScreen): void;
}

export type FrameScanner = ReturnType<typeof createFrameScanner>;

export function createFrameScanner({ ocr, stillPath, signal, onProgress, onScreen }: ScannerDeps) {
  const screens = new Map<number, ScannedScreen>();
  // Holds each time that was asked for, whether queued, under way or read. It keeps `add` from
  // queueing a time twice and gives the total for the progress.
  const known = new Set<number>();
  const waiters = new Map<number, PromiseWithResolvers<ScannedScreen>>();
  let urgent: number[] = [];
  let ordinary: number[] = [];
  let beingRead: number[] = [];
  let loop: Promise<void> | null = null;
  // Once set it stays: `start` does nothing more and `need` throws it at once.
  let failure: unknown = null;

  const queued = () => urgent.length + ordinary.length;
  const progress = (): ScanReport => ({ done: screens.size, total: known.size });

  function releaseWaiters(error: unknown): void {
    for (const waiter of waiters.values()) waiter.reject(error);
    waiters.clear();
  }

  function record(t: number, reading: ScreenReading): void {
    // A failed reading keeps its error but loses its lines and level, so no partial text is passed
    // on.
    const screen = reading.error ? { ...reading, t, lines: [], level: undefined } : { ...reading, t };
    screens.set(t, screen);
    waiters.get(t)?.resolve(screen);
    waiters.delete(t);
    try {
      onScreen?.(screen);
    } catch {
      // A listener's trouble must not stop the reading.
    }
  }

  async function picturesOf(times: number[]): Promise<Map<number, string>> {
    const files = new Map<number, string>();
    for (const t of times) {
      try {
        files.set(t, await stillPath(t));
      } catch (error) {
        // A cancel must end the whole loop, while any other error costs only this screen and is
        // recorded as its reading.
        if (isCancelled(error)) throw error;
        record(t, failedReading(`the screen could not be made (${errorMessage(error).slice(0, 88)})`));
      }
    }
    return files;
  }

  async function read(files: Map<number, string>): Promise<void> {
    const onPrepare = ({ preparing }: { preparing: boolean }) =>
      preparing && onProgress?.({ ...progress(), preparing });
    const readings = await ocr.read([...files.values()], undefined, { signal, onPrepare }).catch((error) => {
      if (isCancelled(error)) throw error;
      // Every file of the chunk gets the same error, so its waiters are answered and the loop goes
      // on to the next chunk.
      return [...files].map(() => failedReading(errorMessage(error)));
    });
    // Readings belong to times by position alone, which works because a Map keeps its insertion
    // order. A missing one becomes "not read".
    for (const [at, t] of [...files.keys()].entries()) record(t, readings[at] ?? failedReading('not read'));
  }

  async function readAll(): Promise<void> {
    try {
      while (queued() > 0) {
        stopIfCancelled(signal);
        // A chunk comes from one queue only, so urgent screens don't wait for ordinary ones to be
        // read with them: two urgent times make a chunk of two. A batch of 0 counts as 4, and 8 is
        // cut to 4.
        beingRead = (urgent.length > 0 ? urgent : ordinary).splice(0, clamp(ocr.batch || CHUNK, 1, CHUNK));
        const files = await picturesOf(beingRead);
        if (files.size > 0) await read(files);
        beingRead = [];
        onProgress?.(progress());
      }
    } catch (error) {
      failure = error;
      releaseWaiters(error);
    }
  }

  function start(): void {
    if (loop || failure || queued() === 0) return;
    loop = readAll().then(() => {
      loop = null;
      // Times may have been queued after the loop saw empty queues but before `loop` was cleared,
      // when `start` still turned them away. This second call picks them up.
      start();
    });
  }

  function add(times: readonly number[]): void {
    for (const t of times) {
      if (!known.has(t)) ordinary.push(t);
      known.add(t);
    }
    onProgress?.(progress());
    start();
  }

  function screenOnceRead(t: number): ScannedScreen | Promise<ScannedScreen> {
    const screen = screens.get(t);
    if (screen) return screen;
    // All who wait for the same time share one promise, so a single `record` answers them.
    const waiter = waiters.get(t) ?? Promise.withResolvers<ScannedScreen>();
    waiters.set(t, waiter);
    return waiter.promise;
  }

  /** Reads these before all others. */
  async function need(times: readonly number[]): Promise<Map<number, ScannedScreen>> {
    if (failure) throw failure;
    stopIfCancelled(signal);
    // Times in the current chunk are left out, or they would be read twice; their callers still
    // wait below.
    const wanted = new Set(times.filter((t) => !screens.has(t) && !beingRead.includes(t)));
    for (const t of wanted) known.add(t);
    // The latest need goes first: 10 and then 7 gives 7, 10. The Set drops repeats, and the next
    // line takes the times out of the other queue.
    urgent = [...new Set([...wanted, ...urgent])];
    ordinary = ordinary.filter((t) => !wanted.has(t));
    // The waiters are registered before the loop starts, so that a result or failure finds them.
    const all = Promise.all(times.map(screenOnceRead));
    start();
    return new Map((await all).map((screen) => [screen.t, screen]));
  }

  /** Whoever still waits for a screen is told of a cancel. */
  async function stop(): Promise<void> {
    urgent = [];
    ordinary = [];
    releaseWaiters(cancelledError());
    // The chunk under way isn't dropped here. With both queues empty the loop ends after it, and
    // `stop` resolves then.
    await loop;
  }

  signal?.addEventListener('abort', stop, { once: true });

  return {
    add,
    need,
    stop,
    screen: (t: number) => screens.get(t) ?? null,
    screens: () => [...screens.values()],
  };
}
