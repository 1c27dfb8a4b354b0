// Makes the missing fingerprints in the background: one package's right after it was written, and all others in
// sweeps. Only one sweep runs at a time, and one that falls due meanwhile runs afterwards.

import type { Cancel, Clock } from '../../../shared/clock.ts';
import { errorCode, errorMessage } from '../../../shared/errors.ts';
import type { ModelState } from '../../../shared/requests/duplicates.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { EMBEDDING_MODEL } from '../../models/model-rows.ts';
import type { Models } from '../../models/models.ts';
import type { Packages } from '../../packages/packages.ts';
import { type Embed, isNotRunning } from '../embedding/embed-engine.ts';
import type { Catalogue } from './catalogue.ts';
import { describe } from './described.ts';
import { buildEmbedText } from './embed-text.ts';
import type { FingerprintCache } from './fingerprint-cache.ts';
import type { Catalogued } from './sop-reader.ts';

const WAIT_MS = Object.freeze({ pause: 150, signal: 1200, progress: 30_000, firstRetry: 30_000, lastRetry: 600_000 });
/** A text may have failed only because its page was killed. */
const TRIES_PER_TEXT = 2;
const NO_START = 'The model that finds duplicates couldn’t be started. Ostrel will try again.';

export interface FingerprintSweepDeps {
  catalogue: Catalogue;
  cache: FingerprintCache;
  packages: Pick<Packages, 'readManifest'>;
  models: Pick<Models, 'ask' | 'onChange' | 'status'>;
  /** Asked right before a package is read: in a long sweep it may have gone back to the cloud. */
  isPlaceholder(pkg: string): Promise<boolean>;
  embed: Embed;
  /** What the pages show of duplicates is out of date. */
  onNews(): void;
  clock: Clock;
  log: LogLine;
}

interface Run {
  /** The reason of a sweep that fell due meanwhile. */
  dueNext: string | null;
  stopped: boolean;
}

type Status = 'updated' | 'fresh' | 'skipped' | 'failed' | 'not-running';

/** Folder paths and quoted names stay out of the log. */
export function failureReason(error: unknown): string {
  const message = errorMessage(error).replace(/\s*(?:[a-z]:[/\\]|[/\\'"`]).*$/is, ' <path>');
  return errorCode(error) ?? message.trim().slice(0, 120);
}

export function createFingerprintSweep(deps: FingerprintSweepDeps) {
  const { catalogue, cache, packages, models, clock } = deps;
  const log = (line: string) => deps.log(`[embed] ${line}`);
  const failedTries = new Map<string | null, number>();
  let cancelWait: Cancel | undefined;
  let isSignalDue = false;
  let running: Run | null = null;
  let retryMs: number = WAIT_MS.firstRetry;
  let cannotStart = false;
  let hasAsked = false;

  function askForModel() {
    hasAsked = true;
    return models.ask(EMBEDDING_MODEL);
  }

  /** A burst of news gives one event. */
  function signal(): void {
    if (isSignalDue) return;
    isSignalDue = true;
    clock.after(WAIT_MS.signal, () => {
      isSignalDue = false;
      deps.onNews();
    });
  }

  async function ensureFingerprint(pkg: string): Promise<Status> {
    try {
      const manifest = (await deps.isPlaceholder(pkg)) ? null : await packages.readManifest(pkg);
      const sop = manifest && describe(manifest);
      if (!manifest || !sop?.hash) return 'skipped';
      if (sop.ownVector || (await cache.get(sop.hash))) return 'fresh';
      await cache.put(sop.hash, (await deps.embed(buildEmbedText(manifest))).vector);
      return 'updated';
    } catch (error) {
      log(`ensureFingerprint failed: ${failureReason(error)}`);
      return isNotRunning(error) ? 'not-running' : 'failed';
    }
  }

  const isDue = (sop: Catalogued) =>
    catalogue.lacksFingerprint(sop) && (failedTries.get(sop.hash) ?? 0) < TRIES_PER_TEXT;

  /** False when something is left that a later sweep may manage. */
  async function runBackfill(reason: string, run: Run): Promise<boolean> {
    const { sops } = await catalogue.current();
    const due = sops.filter(isDue);
    if (due.length === 0) return true;
    // The model is large, and is fetched only once there is something to compare.
    const isNeeded = sops.filter(({ hash }) => hash !== null).length > 1;
    if (!(await (isNeeded ? askForModel() : models.status(EMBEDDING_MODEL))).ok) return !isNeeded;

    const counts: Record<Status, number> = { updated: 0, fresh: 0, skipped: 0, failed: 0, 'not-running': 0 };
    let toldAt = clock.elapsed();
    for (const sop of due) {
      if (run.stopped || counts['not-running'] > 0) break;
      if (!isDue(sop)) continue;
      const status = await ensureFingerprint(sop.path);
      counts[status]++;
      if (status === 'failed') failedTries.set(sop.hash, (failedTries.get(sop.hash) ?? 0) + 1);
      if (clock.elapsed() - toldAt >= WAIT_MS.progress) {
        toldAt = clock.elapsed();
        signal();
      }
      await new Promise<void>((resolve) => clock.after(WAIT_MS.pause, resolve));
    }
    log(`sweep(${reason}): ${JSON.stringify({ scanned: sops.length, considered: due.length, ...counts })}`);
    cannotStart = counts['not-running'] > 0;
    signal();
    return !cannotStart && counts.failed === 0;
  }

  async function runSweep(reason: string): Promise<void> {
    if (running) {
      running.dueNext = reason;
      return;
    }
    const run: Run = { dueNext: null, stopped: false };
    running = run;
    const isDone = await runBackfill(reason, run).catch((error) => log(`sweep error: ${failureReason(error)}`));
    running = null;
    if (isDone) retryMs = WAIT_MS.firstRetry;
    if (run.dueNext !== null) return runSweep(run.dueNext);
    if (isDone || run.stopped || cancelWait) return;
    schedule('retry', retryMs);
    retryMs = Math.min(2 * retryMs, WAIT_MS.lastRetry);
  }

  /** One timer serves all callers; each call starts it anew. */
  function schedule(reason: string, afterMs: number): void {
    cancelWait?.();
    cancelWait = clock.after(afterMs, () => {
      cancelWait = undefined;
      void runSweep(reason);
    });
  }

  async function fingerprintOne(pkg: string): Promise<void> {
    if (!(await models.status(EMBEDDING_MODEL)).ok) return;
    const status = await ensureFingerprint(pkg);
    if (status === 'updated' || status === 'failed') log(`fingerprint -> ${status}`);
    if (status === 'updated') signal();
  }

  /** For whoever has SOPs waiting. Before the first try the store would only say that it has no model. */
  async function modelState(): Promise<ModelState> {
    const model = await (hasAsked ? models.status(EMBEDDING_MODEL) : askForModel());
    if (model.ok) return cannotStart ? { state: 'unavailable', sentence: NO_START } : { state: 'ready' };
    return { state: model.downloading ? 'downloading' : 'unavailable', sentence: model.error };
  }

  models.onChange(async (name) => {
    const model = name === EMBEDDING_MODEL ? await models.status(name).catch(() => null) : null;
    if (model?.ok) schedule('model', 0);
  });

  return {
    schedule,
    modelState,
    /** The writer does not wait for it. */
    scheduleFingerprint(pkg: string): void {
      fingerprintOne(pkg).catch((error) => log(`schedule error: ${failureReason(error)}`));
    },
    /** Nothing more begins until the next `schedule`. */
    stop(): void {
      cancelWait?.();
      cancelWait = undefined;
      if (running) Object.assign(running, { dueNext: null, stopped: true });
    },
  };
}
