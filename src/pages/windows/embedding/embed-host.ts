// The hidden page only passes messages between the main process and the worker that runs the model.

import type { EmbedBridge } from '../../../shared/embed-bridge.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { FromWorker, ToWorker } from './embed-worker.ts';

declare const embedHost: EmbedBridge;

function startWorker(modelId: string): void {
  const worker = new Worker(new URL('./embed-worker.ts', import.meta.url), { type: 'module' });
  const post = (message: ToWorker) => worker.postMessage(message);
  worker.addEventListener('message', ({ data }: MessageEvent<FromWorker>) => {
    if (data.type === 'ready') embedHost.sendReady(data);
    if (data.type === 'result') embedHost.sendResult(data);
    if (data.type === 'error') embedHost.sendError(data);
  });
  // Takes what the worker did not catch itself. The message can be empty, and then the place in
  // the script is reported instead.
  worker.addEventListener('error', ({ message, filename, lineno }) =>
    embedHost.sendError({ phase: 'worker', error: message || `${filename}:${lineno}` }),
  );
  // Messages to a worker wait in order until its script runs, so posting needs no signal first.
  // Each carries the model's id, as whichever comes first starts the load.
  embedHost.onEmbed((request) => post({ type: 'embed', modelId, ...request }));
  post({ type: 'init', modelId });
}

/**
 * Names the step in progress, so that the one catch below can report which of them failed; a
 * missing config counts as `config`.
 */
let phase: 'config' | 'spawn' = 'config';
try {
  const config = await embedHost.getConfig();
  if (!config) throw new Error('This page is no longer wanted.');
  phase = 'spawn';
  startWorker(config.modelId);
} catch (error) {
  embedHost.sendError({ phase, error: errorMessage(error) });
}
