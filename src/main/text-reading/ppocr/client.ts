// The main process's end of the text reader's process: starts it, keeps it to its time limits, and starts another
// when it dies. A process without work is ended, for it holds up to two gigabytes.

import os from 'node:os';
import path from 'node:path';
import type { Helpers } from '../../../desktop/desktop.ts';
import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { fieldsOf, listOf, type PlainRecord, textOrNull } from '../../../shared/plain.ts';
import type { ScreenReading, TextLine } from '../../../shared/reading.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { UNREADABLE } from '../clarity.ts';
import { cancellable, failedReading, readReading } from '../readings.ts';

const HOST = path.join(import.meta.dirname, 'host.ts');
const ANSWER_MS = 60_000;
const IDLE_MS = 60_000;

export interface PpClientDeps {
  helpers: Helpers;
  /** The checked folder of the fetched models; null while there is none. */
  modelFolder(): Promise<string | null>;
  clock: Clock;
  log: LogLine;
  threads?: number;
}

interface Answer {
  result?: unknown;
  error: string | null;
}

export const defaultThreads = (processors = os.availableParallelism()): number =>
  Math.max(1, Math.min(processors - 1, Math.ceil((3 * processors) / 4)));

function lowerPriority(pid: number | undefined, log: LogLine): void {
  if (pid === undefined) return;
  try {
    os.setPriority(pid, os.constants.priority.PRIORITY_BELOW_NORMAL);
    log(`[ocr] text reader started (process ${pid}, priority ${os.getPriority(pid)})`);
  } catch (error) {
    log(`[ocr] reader priority not lowered: ${errorMessage(error)}`);
  }
}

/** One process, from its start to its death. `send` never fails. */
function startProcess({ helpers, clock, log }: PpClientDeps) {
  const helper = helpers.start(HOST, { name: 'Ostrel text reader' });
  const waiting = new Map<unknown, (answer: Answer) => void>();
  let death: string | null = null;
  let lastId = 0;
  let stopTimer = () => {};

  function kill(reason: string): void {
    death ??= reason;
    for (const answer of [...waiting.values()]) answer({ error: death });
    stopTimer();
    helper.kill();
  }

  /** A request's time begins anew with each answer to another, for they share the processor. */
  function watch(): void {
    stopTimer();
    stopTimer = clock.after(waiting.size > 0 ? ANSWER_MS : IDLE_MS, () => kill('timed out'));
  }

  function send(request: PlainRecord): Promise<Answer> {
    if (death) return Promise.resolve({ error: death });
    const id = ++lastId;
    return new Promise((resolve) => {
      waiting.set(id, (answer) => {
        waiting.delete(id);
        watch();
        resolve(answer);
      });
      if (waiting.size === 1) watch();
      helper.post({ ...request, id });
    });
  }

  helper.on('started', () => lowerPriority(helper.pid, log));
  helper.on('ended', (code) => kill(`the text reader stopped (${code})`));
  helper.on('message', (message) => {
    const { id, result, error } = fieldsOf(message);
    waiting.get(id)?.({ result, error: textOrNull(error) });
  });
  return { send, kill, isAlive: () => death === null };
}

export type PpClient = ReturnType<typeof createPpClient>;

export function createPpClient(deps: PpClientDeps) {
  type Host = ReturnType<typeof startProcess> & { started?: Promise<string | null>; models?: Promise<string | null> };
  let current: Host | null = null;
  let isClosed = false;

  function host(): Host {
    if (!current || (!current.isAlive() && !isClosed)) current = startProcess(deps);
    return current;
  }
  const cancel = () => current?.kill('cancelled');
  const modelFolder = () => deps.modelFolder().catch(() => null);

  async function init(process: Host): Promise<string | null> {
    process.models = modelFolder();
    const dir = await process.models;
    const { result, error } = await process.send({ op: 'init', dir, threads: deps.threads ?? defaultThreads() });
    for (const note of listOf(result)) deps.log(`[ocr] ${note}`);
    if (error) process.kill(error);
    return error;
  }

  function started(process: Host): Promise<string | null> {
    process.started ??= init(process);
    return process.started;
  }

  async function read(file: string, signal?: AbortSignal): Promise<ScreenReading> {
    for (let attempt = 0; attempt < 2; attempt++) {
      const process = host();
      const failure = await cancellable(signal, cancel, () => started(process));
      if (failure) return failedReading(`the text reader ${failure}`);
      const { result, error } = await cancellable(signal, cancel, () => process.send({ op: 'read', file }));
      if (!error) return readReading(result);
      if (process.isAlive()) return failedReading(error);
    }
    return failedReading('the text reader stopped');
  }

  return {
    /** Gives why the reader did not start, or null. */
    warm: (signal?: AbortSignal) => cancellable(signal, cancel, () => started(host())),
    read,
    /** The folder of the models that read now: of the running process, else of the one that would start. */
    models: () => (current?.isAlive() && current.models) || modelFolder(),
    /** Measures the clarity of what another engine has read. */
    async assess(file: string, lines: TextLine[]): Promise<Pick<ScreenReading, 'lines' | 'clarity'>> {
      const { result, error } = await host().send({ op: 'assess', file, lines });
      return error ? { lines, clarity: UNREADABLE } : readReading(result);
    },
    /** For good: a read that is under way starts no other process. */
    close(): void {
      isClosed = true;
      current?.kill('closed');
    },
  };
}
