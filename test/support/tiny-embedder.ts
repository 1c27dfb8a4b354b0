// A made embedding model with the real one's file names, inputs and output. A text's vector is the sum of its words'
// random vectors, so texts that share words lie near each other.

import { model, node, tensor, value } from './onnx-writer.ts';

const WIDTH = 768;
const SPECIAL = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', '[MASK]'];

/** The model knows the words of these texts. Each of `layers` makes it slower and leaves its answer as it is. */
export function tinyEmbedder(texts: readonly string[], layers = 0): Record<string, string | Uint8Array> {
  const words = [
    ...SPECIAL,
    ...new Set(
      texts
        .join(' ')
        .toLowerCase()
        .match(/[a-z0-9]+/g),
    ),
  ];
  let seed = 1;
  const table = Float32Array.from({ length: words.length * WIDTH }, (_, at) => {
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0;
    return at < SPECIAL.length * WIDTH ? 0 : seed / 2 ** 31 - 1;
  });
  const identity = Float32Array.from({ length: layers > 0 ? WIDTH * WIDTH : 0 }, (_, at) =>
    Number(at % (WIDTH + 1) === 0),
  );
  const special = (token: string) => ({ SpecialToken: { id: token, type_id: 0 } });
  const tokenizer = {
    version: '1.0',
    added_tokens: SPECIAL.map((content, id) => ({ id, content, special: true })),
    normalizer: { type: 'BertNormalizer', clean_text: true, lowercase: true },
    pre_tokenizer: { type: 'BertPreTokenizer' },
    post_processor: {
      type: 'TemplateProcessing',
      single: [special('[CLS]'), { Sequence: { id: 'A', type_id: 0 } }, special('[SEP]')],
      pair: [],
    },
    decoder: { type: 'WordPiece', prefix: '##' },
    model: {
      type: 'WordPiece',
      unk_token: '[UNK]',
      continuing_subword_prefix: '##',
      vocab: Object.fromEntries(words.map((word, id) => [word, id])),
    },
  };
  return {
    'config.json': JSON.stringify({ model_type: 'gte', architectures: ['GteModel'], hidden_size: WIDTH }),
    'tokenizer_config.json': JSON.stringify({
      tokenizer_class: 'BertTokenizer',
      unk_token: '[UNK]',
      pad_token: '[PAD]',
      model_max_length: 32_768,
    }),
    'tokenizer.json': JSON.stringify(tokenizer),
    'onnx/model_quantized.onnx': model({
      tensors: [
        tensor('table', 'float', table, [words.length, WIDTH]),
        tensor('tokens_axis', 'int64', [1], []),
        ...(layers > 0 ? [tensor('identity', 'float', identity, [WIDTH, WIDTH])] : []),
      ],
      nodes: [
        node('Gather', ['table', 'input_ids'], 'layer0'),
        ...Array.from({ length: layers }, (_, at) => node('MatMul', [`layer${at}`, 'identity'], `layer${at + 1}`)),
        node('CumSum', [`layer${layers}`, 'tokens_axis'], 'token_embeddings', { reverse: 1 }),
      ],
      inputs: ['input_ids', 'attention_mask'].map((name) => value(name, 'int64', ['texts', 'tokens'])),
      outputs: [value('token_embeddings', 'float', ['texts', 'tokens', WIDTH])],
    }),
  };
}
