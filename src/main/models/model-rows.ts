// The models that are too large to ship: where each comes from, and what its files must be.

export interface ModelFile {
  /** Its path in the model's folder, with "/". */
  name: string;
  /** `<repository>/resolve/<revision>/<file>` on the hub. */
  source: string;
  /** Without one, the file is checked against what the hub states for that revision. */
  sha256?: string;
}

export interface ModelRow {
  folder: string;
  /** What a sentence calls it, after "the". */
  title: string;
  /** About; only for telling the progress. */
  bytes: number;
  /** Fetched without being asked for, in the order of the rows. */
  unasked: boolean;
  files: ModelFile[];
}

export const READER_MODEL = 'ppocrv5';
export const SPEECH_MODEL = 'whisper-base';
export const EMBEDDING_MODEL = 'snowflake-arctic-embed-m-v2.0';

const DETECTOR = 'PaddlePaddle/PP-OCRv5_mobile_det_onnx/resolve/e6f4fa85f00e168c862bc462aebca69eef9b3d3d';
const RECOGNISER = 'PaddlePaddle/en_PP-OCRv5_mobile_rec_onnx/resolve/3fafbc3b5dcf93dd72add9f48368be8a3a2cd33b';

const filesAt = (place: string, digests: Record<string, string>): ModelFile[] =>
  Object.entries(digests).map(([name, sha256]) => ({ name, source: `${place}/${name}`, sha256 }));

export const MODEL_ROWS: readonly ModelRow[] = [
  {
    folder: READER_MODEL,
    title: 'text reader’s model',
    bytes: 13_000_000,
    unasked: true,
    files: [
      {
        name: 'det.onnx',
        source: `${DETECTOR}/inference.onnx`,
        sha256: 'a431985659dc921974177a95adcfbb90fd9e51989a5e04d70d0b75f597b6e61d',
      },
      {
        name: 'rec_en.onnx',
        source: `${RECOGNISER}/inference.onnx`,
        sha256: 'b5f833dfc5d0eb71da397b4efa06ebeee9b431b690a47d6af40d77d8eabc557f',
      },
      { name: 'rec_en.yml', source: `${RECOGNISER}/inference.yml` },
    ],
  },
  {
    folder: SPEECH_MODEL,
    title: 'speech model',
    bytes: 79_677_901,
    unasked: true,
    files: filesAt('Xenova/whisper-base/resolve/64da57285918e20ea79ea5c88eed7197933abaa8', {
      'config.json': 'd1d347fdb422e6347c2f843a90d375aa67ea3f4b3e20d2c3075f9a9f6243685b',
      'generation_config.json': '3bba359e33fdd6dc1c10f71846a477d339b0242f462f70ea1dd73274caa38d05',
      'preprocessor_config.json': 'a6a76d28c93edb273669eb9e0b0636a2bddbb1272c3261e47b7ca6dfdbac1b8d',
      'tokenizer.json': '27fc476bfe7f17299480be2273fc0608e4d5a99aba2ab5dec5374b4482d1a566',
      'tokenizer_config.json': '2a4c4281cf9f51ac6ccc406fdc711a087afe6530f671fa7b80953edc498275ce',
      'onnx/encoder_model_quantized.onnx': '3e345e977b55620a37c0c2b2af0644e019afdfad562dcf71eb929bb7274285f9',
      'onnx/decoder_model_merged_quantized.onnx': 'a6beb6baabb66f00b6a686d828c95ffca6146d51900cbad0266cad38f64cf861',
    }),
  },
  {
    folder: EMBEDDING_MODEL,
    title: 'model that finds duplicates',
    bytes: 328_001_380,
    unasked: false,
    files: filesAt('Snowflake/snowflake-arctic-embed-m-v2.0/resolve/95c2741480856aa9666782eb4afe11959938017f', {
      'config.json': '2e0b386e7a826903b06c301f8d4dde2ac6279f7ccd3ea11f3911019a1ee0bc05',
      'tokenizer_config.json': '6f00514620aff01ba8b7291b2394e98daca5be264cb743805232d9ae27494b2a',
      'tokenizer.json': 'f1cc44ad7faaeec47241864835473fd5403f2da94673f3f764a77ebcb0a803ec',
      'onnx/model_quantized.onnx': '03d923bb1850ebdccb068e2f3abd8aa43fe81c50d07d037ef103fe3d0fb78e3b',
    }),
  },
];
