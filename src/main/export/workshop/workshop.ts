// Cutting fonts, drawing pictures and packing files take hundreds of milliseconds and run native code, so they have a
// process of their own: whatever happens there can only fail the export. It starts with the first job and ends when it
// has been idle for a while, which gives all its memory back.

import path from 'node:path';
import type { Helpers } from '../../../desktop/desktop.ts';
import { codedError, errorCode } from '../../../shared/errors.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import type { Bytes, JobArgs, JobName } from './jobs.ts';

const SCRIPT = path.join(import.meta.dirname, 'workshop-process.ts');
const IDLE_MS = 30_000;

export interface Workshop {
  /** Fails with the code EWORKSHOP when the process dies, which says nothing about the job. */
  run<Name extends JobName>(name: Name, ...args: JobArgs<Name>): Promise<Bytes>;
}

const isBytes = (value: unknown): value is Bytes => value instanceof Uint8Array;

type Process = ReturnType<typeof startProcess>;

function startProcess(helpers: Pick<Helpers, 'start'>) {
  const helper = helpers.start(SCRIPT, { name: 'Ostrel export' });
  const waiting = new Map<unknown, PromiseWithResolvers<Bytes>>();
  let idle: NodeJS.Timeout | undefined;
  let lastId = 0;
  let isAlive = true;

  function end(): void {
    isAlive = false;
    clearTimeout(idle);
    const stopped = codedError('EWORKSHOP', 'The export stopped unexpectedly. Try again.');
    for (const { reject } of waiting.values()) reject(stopped);
    waiting.clear();
    helper.kill();
  }

  helper.on('ended', end);
  helper.on('message', (message) => {
    const { id, bytes, error } = fieldsOf(message);
    const job = waiting.get(id);
    waiting.delete(id);
    if (isBytes(bytes)) job?.resolve(bytes);
    else job?.reject(new Error(textOr(error)));
    if (waiting.size === 0) idle = setTimeout(end, IDLE_MS).unref();
  });

  return {
    isAlive: () => isAlive,
    order(name: JobName, args: unknown[]): Promise<Bytes> {
      clearTimeout(idle);
      const job = Promise.withResolvers<Bytes>();
      waiting.set(++lastId, job);
      helper.post({ id: lastId, name, args });
      return job.promise;
    },
  };
}

export function createWorkshop(helpers: Pick<Helpers, 'start'>): Workshop {
  let current: Process | undefined;
  function order(name: JobName, args: unknown[]): Promise<Bytes> {
    if (!current?.isAlive()) current = startProcess(helpers);
    return current.order(name, args);
  }
  return {
    // A job changes nothing, so it may be done again.
    run: (name, ...args) =>
      order(name, args).catch((error) =>
        errorCode(error) === 'EWORKSHOP' ? order(name, args) : Promise.reject(error),
      ),
  };
}
