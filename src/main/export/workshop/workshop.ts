// Cutting fonts and packing files take hundreds of milliseconds, so they run in a thread of their own.
// It starts with the first job and ends when it has been idle for a while, which gives all its memory back.

import { Worker } from 'node:worker_threads';
import { loadSharp } from '../../pictures/load-sharp.ts';
import type { Bytes, Delivery, JobArgs, JobName, Order } from './jobs.ts';

const IDLE_MS = 30_000;

export interface Workshop {
  run<Name extends JobName>(name: Name, ...args: JobArgs<Name>): Promise<Bytes>;
}

interface Thread {
  worker: Worker;
  waiting: Map<number, PromiseWithResolvers<Bytes>>;
}

export function createWorkshop(): Workshop {
  let thread: Thread | null = null;
  let idle: NodeJS.Timeout | undefined;
  let lastId = 0;

  function end(ended: Thread, error: unknown = new Error('The export stopped unexpectedly. Try again.')): void {
    if (thread === ended) thread = null;
    for (const { reject } of ended.waiting.values()) reject(error);
    ended.waiting.clear();
    void ended.worker.terminate();
  }

  function deliver(from: Thread, delivery: Delivery): void {
    const job = from.waiting.get(delivery.id);
    from.waiting.delete(delivery.id);
    if ('bytes' in delivery) job?.resolve(delivery.bytes);
    else job?.reject(new Error(delivery.error));
    if (from.waiting.size > 0) return;
    from.worker.unref();
    idle = setTimeout(() => end(from), IDLE_MS).unref();
  }

  function start(): Thread {
    const worker = new Worker(new URL('worker.ts', import.meta.url), { execArgv: [] });
    const started: Thread = { worker, waiting: new Map() };
    worker.on('message', (delivery: Delivery) => deliver(started, delivery));
    worker.on('error', (error) => end(started, error));
    worker.on('exit', () => end(started));
    return started;
  }

  return {
    async run(name, ...args) {
      // On Linux its shared libraries must be held by this thread, or they are unloaded under it with the worker.
      await loadSharp();
      clearTimeout(idle);
      thread ??= start();
      const order: Order = { id: ++lastId, name, args };
      thread.worker.postMessage(order);
      const job = Promise.withResolvers<Bytes>();
      thread.waiting.set(order.id, job);
      thread.worker.ref();
      return job.promise;
    },
  };
}
