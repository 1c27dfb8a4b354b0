// Runs the embedding model, one text at a time: with 8-bit weights a vector depends on what else is in its batch.

import { AutoModel, AutoTokenizer, type Tensor } from '@huggingface/transformers';
import type { EmbedReports, EmbedRequest } from '../../../shared/embed-bridge.ts';
import { keepModelsLocal } from '../../bridge/local-models.ts';

export type ToWorker = { modelId: string } & ({ type: 'init' } | ({ type: 'embed' } & EmbedRequest));
export type FromWorker = { [Type in keyof EmbedReports]: { type: Type } & EmbedReports[Type] }[keyof EmbedReports];

/** Memory grows with the square of the length: four times as many tokens take more than a page may have. */
const MAX_TOKENS = 2048;

async function load(modelId: string) {
  keepModelsLocal(1);
  const tokenizer = await AutoTokenizer.from_pretrained(modelId);
  const model = await AutoModel.from_pretrained(modelId, { dtype: 'q8', device: 'wasm' });

  /** The first token's vector, at unit length. */
  return async (text: string): Promise<number[]> => {
    const inputs = tokenizer(text, { truncation: true, max_length: MAX_TOKENS });
    const { token_embeddings: tokens }: { token_embeddings: Tensor } = await model(inputs);
    const first = Array.from(tokens.data.slice(0, tokens.dims.at(-1)), Number);
    const length = Math.hypot(...first) || 1;
    return first.map((value) => Math.fround(value / length));
  };
}

let loaded: ReturnType<typeof load> | undefined;

async function answer(message: ToWorker): Promise<FromWorker> {
  const began = performance.now();
  loaded ??= load(message.modelId);
  const vector = await (await loaded)(message.type === 'embed' ? message.text : 'warmup');
  const [dim, ms] = [vector.length, Math.round(performance.now() - began)];
  return message.type === 'embed'
    ? { type: 'result', id: message.id, vector, dim, ms }
    : { type: 'ready', dim, loadMs: ms };
}

addEventListener('message', async ({ data }: MessageEvent<ToWorker>) => {
  const failed = (error: unknown): FromWorker => ({
    type: 'error',
    ...(data.type === 'embed' && { id: data.id }),
    error: (error instanceof Error && error.stack) || String(error),
  });
  postMessage(await answer(data).catch(failed));
});
