// Left to itself, the model library fetches models and its runtime from the internet, and keeps copies.

import { env } from '@huggingface/transformers';
import { MODELS_PATH, RUNTIME_PATHS } from '../../shared/local-models.ts';

/** For a worker of a hidden page, before it loads a pipeline. More than one thread needs an isolated page. */
export function keepModelsLocal(threads: number): void {
  env.allowRemoteModels = false;
  env.allowLocalModels = true;
  env.useBrowserCache = false;
  env.useWasmCache = false;
  env.localModelPath = MODELS_PATH;
  const { wasm } = env.backends.onnx;
  if (!wasm) throw new Error('The inference runtime is missing.');
  wasm.numThreads = crossOriginIsolated ? threads : 1;
  wasm.proxy = false;
  wasm.wasmPaths = { ...RUNTIME_PATHS };
}
