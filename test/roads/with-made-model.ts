// Starts the program with a made embedding model in the real one's row. The test names its files in MADE_MODEL_ROW.

import { EMBEDDING_MODEL, MODEL_ROWS } from '../../src/main/models/model-rows.ts';

const made: unknown = JSON.parse(process.env.MADE_MODEL_ROW ?? '{}');
for (const row of MODEL_ROWS) Object.assign(row, row.folder === EMBEDDING_MODEL ? made : { unasked: false });

await import(new URL('../../src/main/boot.mjs', import.meta.url).href);
