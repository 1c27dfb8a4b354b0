// Where a hidden page finds its model and the inference runtime. Paths, because the library loads nothing from a full
// address of ours.

/** A model's files lie under this and its folder name. */
export const MODELS_PATH = '/models/';

export const RUNTIME_PATHS = Object.freeze({
  mjs: '/ort/ort-wasm-simd-threaded.mjs',
  wasm: '/ort/ort-wasm-simd-threaded.wasm',
});
