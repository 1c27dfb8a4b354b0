// Loads the speech model, and then recognises window after window until the engine has no more.

import { pipeline } from '@huggingface/transformers';
import type { SpeechConfig } from '../../../../shared/video-engine.ts';
import { keepModelsLocal } from '../../../bridge/local-models.ts';
import { type EngineLink, linkToEngine } from '../engine-link.ts';

export type WorkerOrder = SpeechConfig & { key: string };

async function recognise(engine: EngineLink, { threads, modelId, language }: WorkerOrder): Promise<void> {
  // This stands before pipeline so that the setting is in place when the model is loaded.
  keepModelsLocal(threads);
  const hear = await pipeline('automatic-speech-recognition', modelId, { dtype: 'q8', device: 'wasm' });
  // The next window is asked for only after the last result was told, so a worker holds one window
  // at a time. An empty answer ends the loop, and with it the work.
  for (let window = await engine.get('asr-next'); window; window = await engine.get('asr-next')) {
    const samples = new Float32Array(await window.arrayBuffer());
    const { chunks = [] } = await hear(samples, { return_timestamps: true, language, task: 'transcribe' });
    // The window's number comes from a header, since the body holds nothing but samples, and it
    // goes back with the text to say which window was heard.
    await engine.tell('asr-result', {
      id: Number(window.headers.get('x-window')),
      chunks: chunks.map(({ timestamp, text }) => ({ ts: timestamp, text })),
    });
  }
}

addEventListener('message', ({ data: order }: MessageEvent<WorkerOrder>) => {
  const engine = linkToEngine(order.key);
  recognise(engine, order).catch((error) => engine.tellFailure('asr-error', error));
});
