// The workshop's own thread.

import { parentPort } from 'node:worker_threads';
import { errorMessage } from '../../../shared/errors.ts';
import { type Delivery, JOBS, type Order } from './jobs.ts';

parentPort?.on('message', async ({ id, name, args }: Order) => {
  try {
    // A copy in memory of its own can be handed over, which costs the main thread nothing.
    const bytes = new Uint8Array(await Reflect.apply(JOBS[name], null, args));
    parentPort?.postMessage({ id, bytes } satisfies Delivery, [bytes.buffer]);
  } catch (error) {
    parentPort?.postMessage({ id, error: errorMessage(error) } satisfies Delivery);
  }
});
