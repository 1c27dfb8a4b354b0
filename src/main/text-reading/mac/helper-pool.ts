// A small pool of `ostrel-ocr` processes, for a Mac on which that program is found. Each proves itself on the test
// picture first. When the default level fails the fast one stands in: for a picture, then for the rest of the run.

import { statfsSync } from 'node:fs';
import os from 'node:os';
import type { Clock } from '../../../shared/clock.ts';
import { type PlainRecord, textOr, textOrNull } from '../../../shared/plain.ts';
import { stopIfCancelled } from '../../kit/cancelled.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { cancellable, readLines } from '../readings.ts';
import { readsWarmUp, WARM_PNG } from '../warm-up.ts';
import { type HelperProcess, startHelper } from './helper-process.ts';

export const HELPERS = 2;
const FAST_AFTER = 2;
const PER_IMAGE_TIMEOUT_MS = 20_000;
const WARM_TIMEOUT_MS = 60_000;
const WARM_RETRY_MS = 2000;
/**
 * Compared in `startAtDefault` as well as shown, so both uses must keep the same text.
 */
const TOO_LONG = 'took too long to start';

type Level = 'default' | 'fast';
type Signal = AbortSignal | undefined;
type Slot = { process: HelperProcess; level: Level };
/**
 * `process` tells the two apart. `error` ends up in the replies, `why` only in the log.
 */
type Start = Slot | { process?: undefined; error: string; why: string };

export interface HelperOcrDeps {
  bin: string;
  args?: string[];
  clock: Clock;
  log: LogLine;
}

function freeDisk(): string {
  try {
    const { bavail, bsize } = statfsSync(os.tmpdir());
    return ` [free disk ${Math.round((bavail * bsize) / 2 ** 20)} MB]`;
  } catch {
    return '';
  }
}

/**
 * Without an `error` the program did answer, but its reading of the test picture was not the
 * expected one.
 */
function startFailure({ error, domain, code }: PlainRecord): Start {
  const reason =
    error === 'timed out' ? TOO_LONG : error ? textOr(error, 'did not start') : 'did not read its test image';
  const detail = textOrNull(domain) ? ` [${textOr(domain).slice(0, 80)} ${Number(code)}]` : '';
  return { error: reason, why: `(${reason}${detail})` };
}

export type HelperOcr = ReturnType<typeof createHelperOcr>;

export function createHelperOcr({ bin, args = [], clock, log: write }: HelperOcrDeps) {
  const log = (line: string) => write(`[ocr] ${line}`);
  // Holds the rescuer and helpers still warming up as well as those in `slots`, so that cancelling
  // and closing reach them all.
  const started = new Set<HelperProcess>();
  let slots: Slot[] = [];
  let level: Level = 'default';
  let warming: Promise<string | null> | undefined;
  let rescue: Promise<Start> | undefined;
  let rescuedInARow = 0;
  let isClosed = false;

  function killAll(): void {
    for (const process of started) process.kill('cancelled');
  }

  async function startOne(at: Level, signal: Signal): Promise<Start> {
    if (isClosed) return startFailure({ error: 'closed' });
    stopIfCancelled(signal);
    const process = startHelper(bin, at === 'fast' ? [...args, '--fast'] : args, clock);
    // Added before the first read, so that a cancel during the warm-up can kill it.
    started.add(process);
    const reply = await cancellable(signal, killAll, () => process.read(WARM_PNG, WARM_TIMEOUT_MS));
    if (!reply.error && readsWarmUp(readLines(reply.lines))) return { process, level: at };
    process.kill('did not start');
    return startFailure(reply);
  }

  async function startAtDefault(signal: Signal): Promise<Start> {
    const first = await startOne('default', signal);
    // A helper that ran into the 60 second limit is not given a second one; only quicker failures
    // are worth another try.
    if (first.process || first.error === TOO_LONG) return first;
    log(`the text reader did not start ${first.why}; trying once more`);
    await clock.sleep(WARM_RETRY_MS);
    const second = await startOne('default', signal);
    log(
      `the text reader ${second.process ? 'started on the second try' : `did not start on the second try ${second.why}`}`,
    );
    return second;
  }

  // The default level goes first, with its one retry, then the fast one. If both fail, the default
  // level's reason is returned and `slots` stays empty.
  async function fillSlots(signal: Signal): Promise<string | null> {
    let first = await startAtDefault(signal);
    if (!first.process) {
      const fast = await startOne('fast', signal);
      if (!fast.process) {
        log(`the fast level did not start either ${fast.why}`);
        return first.error;
      }
      log(`the default level did not start ${first.why}${freeDisk()}; this run is read at the fast level`);
      level = 'fast';
      first = fast;
    }
    slots = [first];
    // The others start one by one, at the level that worked. One that fails is left out, and the
    // pool runs with fewer.
    for (let count = 1; count < HELPERS; count++) {
      const next = await startOne(level, signal);
      if (next.process) slots.push(next);
    }
    return null;
  }

  /** Gives why the pool did not start, which is final, or null. Only a cancelled start is tried again. */
  function warm(signal?: AbortSignal): Promise<string | null> {
    // Callers at the same time share one start. A rejection clears it so that the next call starts
    // afresh, while a reason for failure is an ordinary result and stays.
    warming ??= fillSlots(signal).catch((error) => {
      warming = undefined;
      throw error;
    });
    return warming;
  }

  /** Both workers share it. A fast level that does not start is not tried again. */
  async function rescuer(signal: Signal): Promise<HelperProcess | undefined> {
    // Remembered across the wait, to notice if the other worker has begun a new start meanwhile.
    // In that case its result is used, so two workers that find the rescuer dead start one
    // process, not two.
    const before = rescue;
    const known = await before?.catch(() => undefined);
    // A known start without a process passes this test too and gives undefined, which is how a
    // failed fast level is never tried again. A dead process or a cancelled start falls through.
    if (known && !known.process?.isDead()) return known.process;
    if (rescue !== before) return (await rescue)?.process;
    rescue = startOne('fast', signal);
    const fresh = await rescue;
    if (!fresh.process) log(`the fast level did not start for a screen the default level failed on ${fresh.why}`);
    return fresh.process;
  }

  // The new helper must prove itself before the old one is closed, so on failure the slot keeps
  // what it had. The slot is changed in place because its worker holds the same object.
  async function replace(slot: Slot, signal: Signal): Promise<boolean> {
    const fresh = await startOne(level, signal);
    if (!fresh.process) return false;
    slot.process.close();
    started.delete(slot.process);
    Object.assign(slot, fresh);
    return true;
  }

  async function rescued(file: string, failure: PlainRecord, signal: Signal): Promise<PlainRecord> {
    const reply = await (await rescuer(signal))?.read(file, PER_IMAGE_TIMEOUT_MS);
    // Counted over both workers. A failed rescue sets it to 0, as does a picture read at the
    // default level, so `FAST_AFTER` needs rescues with neither in between.
    rescuedInARow = reply && !reply.error ? rescuedInARow + 1 : 0;
    if (rescuedInARow >= FAST_AFTER && level === 'default') {
      level = 'fast';
      const what = `${rescuedInARow} screens in a row failed at the default level and were read at the fast one`;
      log(`${what}${freeDisk()}; the rest of this run is read at the fast level`);
    }
    // Nothing is awaited since the count was set, so above 0 means that this very reply is good.
    // Otherwise the default level's own failure is returned.
    return rescuedInARow > 0 ? { ...reply, level: 'fast' } : failure;
  }

  async function readOne(slot: Slot, file: string, signal: Signal): Promise<PlainRecord> {
    if (slot.process.isDead() && !(await replace(slot, signal))) return { error: 'the text reader stopped' };
    const ask = () => slot.process.read(file, PER_IMAGE_TIMEOUT_MS);
    let reply = await ask();
    // The same picture is asked again only if the process died over it. An error from a living
    // process goes straight to the fast level, or back to the caller if the slot is already fast.
    if (reply.error && slot.process.isDead() && (await replace(slot, signal))) reply = await ask();
    if (slot.level === 'fast') return reply.error ? reply : { ...reply, level: 'fast' };
    if (reply.error) return rescued(file, reply, signal);
    rescuedInARow = 0;
    return reply;
  }

  /** The program's reply for each file, in order. */
  async function read(files: readonly string[], onEach?: (done: number) => void, signal?: AbortSignal) {
    const failure = await warm(signal);
    // These stand only when the pool did not start: `slots` is then empty and no worker overwrites
    // them.
    const replies: PlainRecord[] = files.map(() => ({ error: `the text reader ${failure}` }));
    // One iterator for all workers, so each file is taken once by whoever is free. With three
    // files, the worker that finishes first takes the third, and `at` keeps the replies in order.
    const untaken = files.entries();
    let done = 0;
    async function work(slot: Slot): Promise<void> {
      // After one failed change of level the worker stays with its old helper for the rest of this
      // call, rather than paying for a start before each file.
      let mayChangeLevel = true;
      for (const [at, file] of untaken) {
        stopIfCancelled(signal);
        if (slot.level !== level && mayChangeLevel) mayChangeLevel = await replace(slot, signal);
        replies[at] = await readOne(slot, file, signal);
        // Counts finished files, not positions, so progress rises by one even when a later file is
        // done first.
        done++;
        onEach?.(done);
      }
    }
    await cancellable(signal, killAll, () => Promise.all(slots.map(work)));
    return replies;
  }

  function close(): void {
    // Set before the closing, so that `startOne` refuses to start another helper from here on.
    isClosed = true;
    for (const process of started) process.close();
  }

  return { warm, read, close };
}
