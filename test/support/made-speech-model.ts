// A speech model with the real one's files, inputs and outputs, which knows the windows of the made recording by heart.
// It tells them apart by when their sound ends, and says the sentences of the nearest one at their times.

import type { SpeechSegment } from '../../src/shared/recording.ts';
import script from '../fixtures/recordings/script.json' with { type: 'json' };
import { model, node, tensor, value } from './onnx-writer.ts';

/** The model sees 30 seconds as 1500 moments, and has a token for each. */
const MOMENTS = 1500;
/**
 * One moment is 20 ms, so the 1500 moments cover the 30 seconds, and every stamp lies on this
 * grid.
 */
const MOMENT_SECONDS = 0.02;
const BANDS = 8;
/**
 * The settings give one attention head and this as d_model, so the cache shapes and the settings
 * have to change together.
 */
const HEAD_SIZE = 4;
const LOUD = 0.2;
/**
 * The order matters at the end: Whisper's decoding takes the id after notimestamps as the first
 * timestamp, and the stamps are appended right behind this list.
 */
const CONTROLS = 'endoftext startoftranscript en de translate transcribe startoflm startofprev nospeech notimestamps';
const CACHES = ['decoder.key', 'decoder.value', 'encoder.key', 'encoder.value'];

const control = (name: string) => `<|${name}|>`;
/**
 * Rounds to the grid, so that a time within the 30 seconds meets a stamp in the vocabulary: 1.234
 * gives 61.7 moments, then 62, then 1.24. The two fixed decimals also remove floating-point
 * residue.
 */
const timestamp = (t: number) => control((Math.round(t / MOMENT_SECONDS) * MOMENT_SECONDS).toFixed(2));
/** A whole sentence is one token, with the tokenizer's own sign for a space. */
const phrase = (text: string) => ` ${text}`.replaceAll(' ', 'Ġ');

/** Passes on the lowest bands of the spectrum. */
function encoder(): Buffer {
  // The keys serve as tensor names and as the inputs of Slice, which takes them by position, so
  // their order must stay. The step of 2 on the last axis turns 3000 frames into 1500 moments.
  const slice = { starts: [0, 0], ends: [BANDS, 2 * MOMENTS], axes: [1, 2], steps: [1, 2] };
  return model({
    inputs: [value('input_features', 'float', ['batch', 80, 2 * MOMENTS])],
    outputs: [value('last_hidden_state', 'float', ['batch', MOMENTS, BANDS])],
    tensors: Object.entries(slice).map(([name, numbers]) => tensor(name, 'int64', numbers)),
    nodes: [
      node('Slice', ['input_features', ...Object.keys(slice)], 'bands'),
      node('Transpose', ['bands'], 'last_hidden_state', { perm: [0, 2, 1] }),
    ],
  });
}

/** For each token, the one that follows it in this window. */
function successors(window: SpeechSegment[], tokens: string[]): number[] {
  const said = window.flatMap(({ start, end, text }) => [timestamp(start), phrase(text), timestamp(end)]);
  // Pairs each token with the one after it, beginning at the transcribe control; the last stamp
  // gets undefined and so leads to endoftext. Later pairs replace earlier ones: if one sentence
  // ends at 1.20 and the next starts there, 1.20 leads straight to the next sentence. For the same
  // reason a sentence should occur only once in a window.
  const next = new Map([control('transcribe'), ...said].map((token, at) => [token, said[at]]));
  return tokens.map((token) => tokens.indexOf(next.get(token) ?? control('endoftext')));
}

/**
 * Takes the loudest band of each moment, sets the times of quiet moments to 0 and keeps the
 * greatest time left. ArgMin then picks the window whose end is nearest: with ends 4.0 and 9.5, a
 * last sound at 9.1 is 5.1 and 0.4 away, so window 1 wins. Silence counts as a last sound at 0.
 */
const WHICH_WINDOW = [
  node('ReduceMax', ['encoder_hidden_states'], 'level', { axes: [2], keepdims: 0 }),
  node('Greater', ['level', 'loud'], 'is_loud'),
  node('Cast', ['is_loud'], 'sounds', { to: 1 }),
  node('Mul', ['sounds', 'times'], 'loud_times'),
  node('ReduceMax', ['loud_times'], 'last_sound', { axes: [1] }),
  node('Sub', ['last_sound', 'window_ends'], 'difference'),
  node('Abs', ['difference'], 'distance'),
  node('ArgMin', ['distance'], 'window', { axis: 1 }),
];

/**
 * The successor tables of all windows lie end to end, so with 100 tokens, window 2 and token 7
 * read entry 207. The answer depends on the current token and the sound alone, which is why the
 * caches can be all zeros. OneHot gives the successor 20 and the other tokens 0.
 */
const NEXT_TOKEN = [
  node('Mul', ['window', 'token_count'], 'table_start'),
  node('Add', ['input_ids', 'table_start'], 'entry'),
  node('Gather', ['successors', 'entry'], 'next'),
  node('OneHot', ['next', 'token_count', 'off_on'], 'logits', { axis: -1 }),
];

/** The library tells by the caches' length how far it is, so they must grow, though they hold nothing. */
const GROWING_CACHES = [
  node('Shape', ['input_ids'], 'batch', { start: 0, end: 1 }),
  node('Shape', ['input_ids'], 'length', { start: 1, end: 2 }),
  node('Concat', ['batch', 'heads', 'length', 'head_size'], 'shape', { axis: 0 }),
  node('ConstantOfShape', ['shape'], 'zeros'),
  ...CACHES.map((cache) =>
    cache.startsWith('decoder')
      ? node('Concat', [`past_key_values.0.${cache}`, 'zeros'], `present.0.${cache}`, { axis: 2 })
      : node('Identity', [`past_key_values.0.${cache}`], `present.0.${cache}`),
  ),
];

function decoder(windows: SpeechSegment[][], tokens: string[]): Buffer {
  const caches = (prefix: string) =>
    CACHES.map((cache) => value(`${prefix}.0.${cache}`, 'float', ['batch', 1, prefix + cache, HEAD_SIZE]));
  const times = Array.from({ length: MOMENTS }, (_, at) => at * MOMENT_SECONDS);
  // Relies on the sentences being in order of time. An empty window ends at 0, which is also what
  // silence measures.
  const ends = windows.map((window) => window.at(-1)?.end ?? 0);
  // The tables must follow the same order of windows as the ends, because the index found among
  // the ends selects the table.
  const tables = windows.flatMap((window) => successors(window, tokens));
  const whole = { successors: tables, token_count: [tokens.length], heads: [1], head_size: [HEAD_SIZE] };
  const real = { loud: [LOUD], times, window_ends: ends, off_on: [0, 20] };
  return model({
    inputs: [
      value('input_ids', 'int64', ['batch', 'length']),
      value('encoder_hidden_states', 'float', ['batch', MOMENTS, BANDS]),
      ...caches('past_key_values'),
      value('use_cache_branch', 'bool', [1]),
    ],
    outputs: [value('logits', 'float', ['batch', 'length', tokens.length]), ...caches('present')],
    tensors: [
      ...Object.entries(whole).map(([name, numbers]) => tensor(name, 'int64', numbers)),
      ...Object.entries(real).map(([name, numbers]) => tensor(name, 'float', numbers)),
    ],
    nodes: [...WHICH_WINDOW, ...NEXT_TOKEN, ...GROWING_CACHES],
  });
}

function tokenizer(phrases: string[], added: string[]) {
  const byteLevel = { type: 'ByteLevel', add_prefix_space: false, trim_offsets: true, use_regex: true };
  // Ids continue after the phrases, as in the joined token list: with 3 phrases, endoftext gets id
  // 3. Stamps contain digits and so are not special, which keeps them when special tokens are
  // skipped in decoding.
  return {
    added_tokens: added.map((content, at) => ({ id: phrases.length + at, content, special: !/\d/.test(content) })),
    normalizer: null,
    pre_tokenizer: byteLevel,
    post_processor: null,
    decoder: byteLevel,
    model: { type: 'BPE', vocab: Object.fromEntries(phrases.map((token, id) => [token, id])), merges: [] },
  };
}

function settings(tokens: string[]) {
  const id = (name: string) => tokens.indexOf(control(name));
  const end = id('endoftext');
  const ids = {
    bos_token_id: end,
    eos_token_id: end,
    pad_token_id: end,
    decoder_start_token_id: id('startoftranscript'),
  };
  // The sizes depend on each other: 30 seconds at 16,000 samples are 480,000, and a hop of 160
  // makes 3000 frames of them, the encoder's input length.
  return {
    'config.json': {
      model_type: 'whisper',
      architectures: ['WhisperForConditionalGeneration'],
      is_encoder_decoder: true,
      decoder_layers: 1,
      encoder_layers: 1,
      decoder_attention_heads: 1,
      encoder_attention_heads: 1,
      d_model: HEAD_SIZE,
      num_mel_bins: 80,
      max_source_positions: MOMENTS,
      max_target_positions: 448,
      vocab_size: tokens.length,
      ...ids,
    },
    'generation_config.json': {
      is_multilingual: true,
      max_initial_timestamp_index: 50,
      max_length: 448,
      ...ids,
      lang_to_id: { [control('en')]: id('en'), [control('de')]: id('de') },
      task_to_id: { transcribe: id('transcribe'), translate: id('translate') },
      no_timestamps_token_id: id('notimestamps'),
    },
    'preprocessor_config.json': {
      feature_extractor_type: 'WhisperFeatureExtractor',
      processor_class: 'WhisperProcessor',
      chunk_length: 30,
      feature_size: 80,
      hop_length: 160,
      n_fft: 400,
      n_samples: 480_000,
      nb_max_frames: 2 * MOMENTS,
      sampling_rate: 16_000,
    },
    'tokenizer_config.json': { tokenizer_class: 'WhisperTokenizer', eos_token: control('endoftext') },
  };
}

/** The seven files, for `modelsHolding` or `rowFor` under `SPEECH_MODEL`. It knows English and German as languages. */
export function madeSpeechModel(windows: SpeechSegment[][] = script.windows): Record<string, string | Uint8Array> {
  // Repeated sentences must share one token, since an id is the position in the list and the
  // vocabulary can hold a text only once.
  const phrases = [...new Set(windows.flat().map(({ text }) => phrase(text)))];
  const stamps = Array.from({ length: MOMENTS + 1 }, (_, at) => timestamp(at * MOMENT_SECONDS));
  const added = [...CONTROLS.split(' ').map(control), ...stamps];
  const tokens = [...phrases, ...added];
  const records = Object.entries({ ...settings(tokens), 'tokenizer.json': tokenizer(phrases, added) });
  return {
    ...Object.fromEntries(records.map(([name, record]) => [name, JSON.stringify(record)])),
    'onnx/encoder_model_quantized.onnx': encoder(),
    'onnx/decoder_model_merged_quantized.onnx': decoder(windows, tokens),
  };
}
