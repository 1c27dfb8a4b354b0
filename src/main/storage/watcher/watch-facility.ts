// The system's file watching, and the proof that it really reports new files before it is trusted:
// on some machines it starts without complaint and then stays silent.

import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import type ParcelWatcher from '@parcel/watcher';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';

export type WatchFacility = Pick<typeof ParcelWatcher, 'subscribe'>;
export type WatchEvent = ParcelWatcher.Event;
export type Subscription = ParcelWatcher.AsyncSubscription;

export interface Proof {
  ok: boolean;
  reason: string;
}

const PROOF = Object.freeze({ timeoutMs: 5000, rewriteMs: 1000 });

// Left to itself the library first starts a program to look for Watchman, which we do not want to depend on.
const BACKENDS: Partial<Record<NodeJS.Platform, ParcelWatcher.BackendType>> = {
  linux: 'inotify',
  darwin: 'fs-events',
  win32: 'windows',
};

/** Loaded late, so that a missing native part costs live refresh and not the program. */
export async function loadWatchFacility(): Promise<WatchFacility> {
  const { subscribe } = (await import('@parcel/watcher')).default;
  const backend = BACKENDS[process.platform];
  return {
    subscribe: (folder, report, options) => subscribe(folder, report, { ...options, ...(backend && { backend }) }),
  };
}

export const isWatchLimit = (error: unknown): boolean =>
  /no space left on device|too many open files/i.test(errorMessage(error));

async function proveIn(folder: string, facility: WatchFacility, clock: Clock): Promise<Proof> {
  const verdict = Promise.withResolvers<Proof>();
  const fail = (what: string) => (error: unknown) =>
    verdict.resolve({ ok: false, reason: `${what}:${errorMessage(error)}` });
  const cancels = [clock.after(PROOF.timeoutMs, () => verdict.resolve({ ok: false, reason: 'timeout' }))];
  const writes: Promise<void>[] = [];

  function writeProbe(): void {
    writes.push(
      fs.writeFile(path.join(folder, `probe-${writes.length + 1}.ostrel`), 'probe').catch(fail('write-failed')),
    );
    cancels.push(clock.after(PROOF.rewriteMs, writeProbe));
  }

  const watch = await Promise.try(facility.subscribe, folder, (error, events) => {
    if (error) fail('error')(error);
    else if (events.some(({ type }) => type !== 'delete')) verdict.resolve({ ok: true, reason: 'add-detected' });
  }).catch(fail('throw'));
  if (watch) writeProbe();

  const proof = await verdict.promise;
  for (const cancel of cancels) cancel();
  await Promise.allSettled([watch?.unsubscribe(), ...writes]);
  return proof;
}

export async function proveFacility(facility: WatchFacility, clock: Clock = systemClock): Promise<Proof> {
  let folder: string;
  try {
    folder = await fs.realpath(await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-watch-')));
  } catch (error) {
    return { ok: false, reason: `tmp-failed:${errorMessage(error)}` };
  }
  const proof = await proveIn(folder, facility, clock);
  await fs.rm(folder, { recursive: true, force: true }).catch(() => {});
  return proof;
}
