// Reads many SOPs in a thread of its own: after a start that is the whole library, and somebody may be typing already.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { Vector } from '../embedding/vector.ts';
import type { Described } from './described.ts';

export interface ReadingOrder {
  files: string[];
  /** Where the fingerprints lie. */
  cacheDir: string;
}

export interface ReadSop {
  sop: Described;
  /** Its fingerprint, when the manifest has none but the folder does. */
  vector: Vector | null;
}

/** One answer for each file; null for one that cannot be read. Fails when the thread does, or is called off. */
export async function readInThread(order: ReadingOrder, signal: AbortSignal): Promise<(ReadSop | null)[]> {
  const worker = new Worker(new URL('reading-worker.ts', import.meta.url), { execArgv: [], workerData: order });
  const read: (ReadSop | null)[] = [];
  worker.on('message', (some: typeof read) => read.push(...some));
  try {
    await once(worker, 'exit', { signal });
  } finally {
    void worker.terminate();
  }
  if (read.length < order.files.length) throw new Error('The library could not be read to its end.');
  return read;
}
