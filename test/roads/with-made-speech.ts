// Starts the program with the made speech model in the place of the real one. Its files must lie in the computer's
// models folder: `putFiles(path.join(computer.userData, 'models', SPEECH_MODEL), madeSpeechModel())`.

import { createHash } from 'node:crypto';
import { MODEL_ROWS, SPEECH_MODEL } from '../../src/main/models/model-rows.ts';
import { madeSpeechModel } from '../support/made-speech-model.ts';

const files = madeSpeechModel();
for (const file of MODEL_ROWS.find(({ folder }) => folder === SPEECH_MODEL)?.files ?? []) {
  file.sha256 = createHash('sha256')
    .update(files[file.name] ?? '')
    .digest('hex');
}
await import('../../src/main/entry.ts');
