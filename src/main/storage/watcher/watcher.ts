// Watches the whole library and reports, after each burst has settled, the packages and process files that changed.
// A root that is missing or a watch that fails is tried again for as long as the watcher runs.

import fs from 'node:fs/promises';
import path from 'node:path';
import { type Cancel, type Clock, systemClock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { lstatOrNull } from '../../kit/path-confine.ts';
import { realFolder } from '../library-bounds.ts';
import { createBurst, type LibraryChange } from './burst.ts';
import {
  isWatchLimit,
  loadWatchFacility,
  type Proof,
  proveFacility,
  type Subscription,
  type WatchEvent,
  type WatchFacility,
} from './watch-facility.ts';
import { classifyWatched, NEVER_WATCHED, wasNoFolder } from './watch-rules.ts';

const DEFAULTS = Object.freeze({ debounceMs: 400, retryMs: 5000 });
const BACK_OFF = Object.freeze({ delaysMs: [5000, 15_000, 30_000, 60_000], lastMs: 300_000 });

export interface WatcherOptions {
  getRoot(): string;
  onChange(change: LibraryChange): unknown;
  onDraftsChange(): unknown;
  /** The listing tells of them, though no SOP of it has changed. */
  onProposalsChange(): unknown;
  onMoved(): unknown;
  log: LogLine;
  debounceMs?: number;
  retryMs?: number;
  clock?: Clock;
  load?: () => Promise<WatchFacility>;
  prove?: (facility: WatchFacility) => Promise<Proof>;
}

export type WatcherStart = { ok: true } | { ok: false; reason: string; retrying?: true };

const backOffMs = (failures: number) => BACK_OFF.delaysMs[failures] ?? BACK_OFF.lastMs;

/** Which folder stands at the path right now; null when none does. */
async function folderAt(root: string): Promise<string | null> {
  const found = await fs.stat(root).catch(() => null);
  return found?.isDirectory() ? `${found.dev}:${found.ino}` : null;
}

export function createLibraryWatcher(options: WatcherOptions) {
  const { getRoot, log, debounceMs, retryMs } = { ...DEFAULTS, ...options };
  const { clock = systemClock, load = loadWatchFacility, prove = proveFacility } = options;
  /** Set only once it has proved itself. */
  let facility: WatchFacility | null = null;
  let watch: Subscription | null = null;
  let attaching = Promise.resolve();
  let cancelRetry: Cancel | undefined;
  let stopped = true;
  let watchedRoot: string | null = null;
  let limitFailures = 0;
  let foldersArrived = false;

  async function endBurst(name: string, tell: () => unknown): Promise<void> {
    // Linux watches folder by folder, and misses those that were already inside one that arrived or was renamed.
    if (foldersArrived) await attach();
    if (!stopped) await Promise.try(tell).catch((error) => log(`${name} error: ${errorMessage(error)}`));
  }

  const bursts = {
    library: createBurst({
      debounceMs,
      clock,
      onEnd: (change) => endBurst('onChange', () => options.onChange(change)),
    }),
    arrivals: createBurst({ debounceMs, clock, onEnd: () => endBurst('onDraftsChange', options.onDraftsChange) }),
    place: createBurst({ debounceMs, clock, onEnd: () => endBurst('onMoved', options.onMoved) }),
    proposals: createBurst({
      debounceMs,
      clock,
      onEnd: () => endBurst('onProposalsChange', options.onProposalsChange),
    }),
  };

  function hear(root: string, relative: string, type: WatchEvent['type']): void {
    if (relative === '') {
      if (type === 'delete') void attach();
      return;
    }
    const watched = classifyWatched(relative);
    if (!watched) return;
    const file = path.join(root, relative);
    const burst = bursts[watched.area];
    if (type === 'delete') {
      if (watched.as === 'file' || !wasNoFolder(relative)) burst.count();
    } else if (watched.as === 'file') {
      burst.countWhenWritten(file);
    } else if (lstatOrNull(file)?.isDirectory()) {
      // What happens while the library is watched anew is missed, so that is not done for each new folder of proposals.
      if (watched.as === 'folder') foldersArrived = true;
      burst.count();
    }
  }

  function retryIn(ms: number, retry: () => unknown): void {
    cancelRetry?.();
    if (!stopped) cancelRetry = clock.after(ms, retry);
  }

  /** Whatever happened while nobody was watching is told as one change. */
  function noteWatching(root: string | null, wasWaiting: boolean): void {
    if (root !== null && root !== watchedRoot) log(`watching ${root}`);
    if (root === null ? watchedRoot !== null : wasWaiting) bursts.library.count();
    watchedRoot = root;
  }

  function failed(what: string, error: unknown): void {
    noteWatching(null, false);
    if (!isWatchLimit(error)) log(`${what}: ${errorMessage(error)}`);
    else if (limitFailures === 0) log('the system’s limit of file watches is reached; live refresh is off');
    retryIn(isWatchLimit(error) ? backOffMs(limitFailures++) : retryMs, () => attach(true));
  }

  /** No event tells of a drive that is unplugged, or of a folder above the root that is renamed. */
  function keepAnEyeOn(root: string, folder: string, mine: Subscription): void {
    retryIn(retryMs, async () => {
      const now = await folderAt(root);
      if (watch !== mine || watchedRoot === null) return;
      if (now === folder) keepAnEyeOn(root, folder, mine);
      else await attach(now !== null);
    });
  }

  async function attachNow(wasWaiting: boolean): Promise<void> {
    await watch?.unsubscribe().catch(() => {});
    watch = null;
    foldersArrived = false;
    if (stopped || !facility) return;

    const root = getRoot();
    const folder = await folderAt(root);
    if (folder === null) {
      if (!wasWaiting) log(`root unavailable, will retry: ${root}`);
      noteWatching(null, false);
      return retryIn(retryMs, () => attach(true));
    }
    const realRoot = await realFolder(root);
    const report = (error: Error | null, events: WatchEvent[]) => {
      if (stopped) return;
      if (error) failed('watch error', error);
      for (const event of events ?? []) hear(root, path.relative(realRoot, event.path), event.type);
    };
    try {
      watch = await facility.subscribe(realRoot, report, { ignore: NEVER_WATCHED });
      limitFailures = 0;
      noteWatching(root, wasWaiting);
      keepAnEyeOn(root, folder, watch);
    } catch (error) {
      failed('attach failed', error);
    }
  }

  /** One after the other: the old watch is always closed before the next is opened. */
  function attach(wasWaiting = false): Promise<void> {
    attaching = attaching.then(() => attachNow(wasWaiting));
    return attaching;
  }

  async function proveThenAttach(candidate: WatchFacility, failures: number): Promise<WatcherStart> {
    const { ok, reason } = await prove(candidate);
    if (stopped) return { ok: false, reason: 'stopped' };
    if (!ok) {
      const delay = backOffMs(failures);
      log(
        `proof failed (${reason}); live refresh is off; proving again in ${delay / 1000} s (attempt ${failures + 2})`,
      );
      retryIn(delay, () => proveThenAttach(candidate, failures + 1));
      return { ok: false, reason, retrying: true };
    }
    if (failures > 0) log(`live refresh is on (attempt ${failures + 1})`);
    facility = candidate;
    await attach(failures > 0);
    return { ok: true };
  }

  function cancelTimers(): void {
    cancelRetry?.();
    for (const burst of Object.values(bursts)) burst.cancel();
  }

  return {
    async start(): Promise<WatcherStart> {
      stopped = false;
      facility = null;
      const loaded = await load().catch((error) => log(`cannot load file watching: ${errorMessage(error)}`));
      return loaded ? proveThenAttach(loaded, 0) : { ok: false, reason: 'require-failed' };
    },
    async stop(): Promise<void> {
      stopped = true;
      watchedRoot = null;
      cancelTimers();
      await attach();
    },
    /** Moves the watch to the root that `getRoot` now gives. */
    async restart(): Promise<void> {
      if (!facility) return;
      stopped = false;
      cancelTimers();
      await attach();
    },
    isUsable: (): boolean => facility !== null,
  };
}
