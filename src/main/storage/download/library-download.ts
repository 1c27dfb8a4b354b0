// Makes a library in a cloud-synced folder fully local, by reading every online-only file through once.
// There is one job at a time; one that was replaced or cancelled never publishes again.

import fs from 'node:fs/promises';
import path from 'node:path';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { isOneOf } from '../../../shared/plain.ts';
import type { DownloadFailure, LibraryDownloadProgress } from '../../../shared/requests/storage.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { hydrateFile } from '../cloud/hydrate.ts';
import { blocksZeroMeansDataless, hasZipEnd, readJsonFile } from '../cloud/sync-state.ts';
import { type Winutil, winutil } from '../cloud/winutil.ts';
import { OSTREL_EXT, PROCESS_EXT } from '../library-names.ts';
import { type DownloadWalk, pinLibrary, walkLibrary } from './download-walk.ts';
import { isBlockedByWindows } from './marker-download.ts';

/**
 * The interval limits just the messages between files; the first and last counts of a download are
 * published regardless.
 */
const DOWNLOAD = Object.freeze({ filesAtOnce: 3, progressMs: 250 });
const OFFLINE_CODES = [
  'ENOTCONN',
  'ETIMEDOUT',
  'ENETDOWN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'ECONNRESET',
  'ECONNREFUSED',
];

export interface DownloaderDeps {
  send(status: LibraryDownloadProgress): void;
  isOnline(): boolean;
  /** After a job that brought down at least one file. */
  onFinished(): Promise<unknown>;
  log: LogLine;
  platform?: NodeJS.Platform;
  clock?: Clock;
  walk?: typeof walkLibrary;
  pin?: Winutil['pin'];
  hydrate?: typeof hydrateFile;
}

type Progress = Omit<LibraryDownloadProgress, 'keepDownloadedNote'>;

interface Job {
  root: string;
  repin: boolean;
  signal: AbortSignal;
  publish(progress: Progress): void;
}

/**
 * Picks how to tell that a file has really arrived: the end of the zip for one extension, readable
 * JSON for process and .json files, and the block count for the rest. A zip check or stat that
 * fails answers false rather than rejecting.
 */
export function verifierFor(file: string, platform: NodeJS.Platform): (here: string) => Promise<boolean> {
  if (file.endsWith(OSTREL_EXT)) return (here) => hasZipEnd(here).catch(() => false);
  if (file.endsWith(PROCESS_EXT) || file.endsWith('.json'))
    return async (here) => (await readJsonFile(here)) !== undefined;
  return (here) =>
    fs.stat(here).then(
      ({ size, blocks }) => !blocksZeroMeansDataless(platform, size, blocks),
      () => false,
    );
}

/**
 * The order decides which reason wins. Without a network the answer is offline, even for a
 * timeout; with one, a timeout goes before the error code, and a Windows refusal is considered
 * after the network codes.
 */
export function failureReason(
  answer: { reason: string; code?: string },
  { platform, online }: { platform: NodeJS.Platform; online: boolean },
): DownloadFailure {
  if (!online) return 'offline';
  if (answer.reason === 'timeout') return 'timeout';
  if (isOneOf(OFFLINE_CODES, answer.code)) return 'offline';
  return isBlockedByWindows(answer, platform) ? 'blocked' : 'incomplete';
}

export function createLibraryDownloader(deps: DownloaderDeps) {
  const { log, platform = process.platform, clock = systemClock } = deps;
  const { walk = walkLibrary, pin = winutil.pin, hydrate = hydrateFile } = deps;
  const keepDownloadedNote = platform === 'darwin';
  let status: LibraryDownloadProgress = { state: 'idle', keepDownloadedNote };
  // Stays set after a job has ended, so it doesn't tell whether one is under way; isRunning does,
  // from the status.
  let current: { root: string; stop: AbortController } | null = null;

  const isRunning = () => status.state === 'scanning' || status.state === 'downloading';

  function publish(progress: Progress): LibraryDownloadProgress {
    // A frozen copy, so counts that the workers go on changing can't alter a status already handed
    // out.
    status = Object.freeze({ ...progress, keepDownloadedNote });
    deps.send(status);
    return status;
  }

  /** Gives the number of files that are no longer missing. */
  async function fetchFiles(files: DownloadWalk['files'], pinned: boolean | null, job: Job): Promise<number> {
    const { root, signal } = job;
    const bytes = files.reduce((sum, { size }) => sum + size, 0);
    const counts = { done: 0, total: files.length, bytes, doneBytes: 0, pinned };
    const failures: DownloadFailure[] = [];
    // Shared by the workers: once it is set, files not yet begun are passed over, while those
    // already being read run to their end.
    let stopReason: DownloadFailure | undefined;
    let publishedAt = clock.elapsed();
    job.publish({ state: 'downloading', ...counts });

    await sideBySide(files, DOWNLOAD.filesAtOnce, async (file) => {
      if (stopReason || signal.aborted) return;
      const answer = await hydrate(file.path, { root, signal, log, verify: verifierFor(file.path, platform) });
      if (answer.ok) counts.doneBytes += file.size;
      // A file that vanished since the walk has nothing left to fetch. Counting it as done lets
      // done reach total, though its bytes are not added.
      if (answer.ok || answer.reason === 'missing') counts.done++;
      else {
        const reason = failureReason(answer, { platform, online: deps.isOnline() });
        failures.push(reason);
        // Being offline or blocked would hit the next files too, so going on is pointless. A
        // timeout or an incomplete read concerns one file, and the others continue.
        if (reason === 'offline' || reason === 'blocked') stopReason = reason;
      }
      if (clock.elapsed() - publishedAt < DOWNLOAD.progressMs) return;
      publishedAt = clock.elapsed();
      job.publish({ state: 'downloading', ...counts });
    });

    // The reason that stopped the work goes before later ones: if a file in flight times out after
    // the network was lost, the job still reports offline.
    const reason = stopReason ?? failures.at(-1);
    job.publish(
      reason ? { state: 'failed', reason, failed: failures.length, ...counts } : { state: 'done', ...counts },
    );
    return counts.done;
  }

  async function run(job: Job): Promise<void> {
    const { root, signal } = job;
    // Linux has no online-only files, so a walk could find none.
    if (platform === 'linux') return job.publish({ state: 'local', pinned: null });
    const found = await walk(root, { platform, signal }).catch(() => null);
    // An aborted walk comes here as well, but then job.publish drops the message, so a cancel is
    // not shown as an unreadable folder.
    if (!found || signal.aborted) return job.publish({ state: 'failed', reason: 'unreadable' });

    // Null means that no pin was tried, false that it failed at least in part. Neither stops the
    // download, since reading the files brings them down as well.
    const pinned = platform === 'win32' && job.repin ? await pinLibrary(root, found, pin, signal) : null;
    if (pinned === false) log('pin: the pin did not succeed everywhere; reading through instead');
    if (found.files.length === 0) return job.publish({ state: 'local', pinned });
    // A job with some failures still goes on to onFinished if at least one file is done. A
    // cancelled one does not, whatever it fetched.
    if ((await fetchFiles(found.files, pinned, job)) === 0 || signal.aborted) return;
    // Caught here because a rejection would reach the handler in start, which would publish failed
    // over a download that is done.
    await deps.onFinished().catch((error: unknown) => log(`after download: ${errorMessage(error)}`));
  }

  function start(given: string, { skip = false, repin = true } = {}): LibraryDownloadProgress {
    const root = path.resolve(given);
    // A second request for the running root joins it, and its repin is ignored. Paths are resolved
    // first, so two spellings of one folder can match.
    if (!skip && current?.root === root && isRunning()) return status;
    // Must come before the next publish: from here on the old job's messages are dropped and can't
    // overwrite the new status.
    current?.stop.abort();
    if (skip) return publish({ state: 'idle' });

    current = { root, stop: new AbortController() };
    const { signal } = current.stop;
    const job: Job = { root, repin, signal, publish: (progress) => void (signal.aborted || publish(progress)) };
    publish({ state: 'scanning' });
    run(job).catch((error: unknown) => {
      log(`download: ${errorMessage(error)}`);
      job.publish({ state: 'failed', reason: 'incomplete' });
    });
    // The run has already gone as far as its first wait, so on Linux this is local rather than
    // scanning.
    return status;
  }

  function cancel(): LibraryDownloadProgress {
    if (!isRunning()) return status;
    current?.stop.abort();
    // Published directly, because the job's own publish is silent after the abort. The counts are
    // those last published, so files finished since then are not in them; during the scan there
    // are none, which gives 0 of 0.
    return publish({ state: 'cancelled', done: status.done ?? 0, total: status.total ?? 0 });
  }

  return { start, cancel, status: () => status };
}
