// The speech page: starts the workers that recognise speech.

import { linkToEngine } from '../engine-link.ts';
import type { WorkerOrder } from './speech-worker.ts';

const engine = linkToEngine();
const fail = (error: unknown) => engine.tellFailure('asr-error', error);

async function startWorkers(): Promise<void> {
  // The key goes along in the order because a worker makes its own link to the engine from it.
  const order: WorkerOrder = { ...(await engine.ask('asr-config')), key: engine.key };
  for (let count = 0; count < order.workers; count++) {
    const worker = new Worker(new URL('./speech-worker.ts', import.meta.url), { type: 'module' });
    // This hears errors that nobody caught in the worker; recognise's own rejections are told to
    // the engine from there.
    worker.addEventListener('error', ({ message }) => fail(message || 'a worker did not start'));
    worker.postMessage(order);
  }
}

startWorkers().catch(fail);
