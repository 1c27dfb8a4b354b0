// The speech model comes from the model store, which has checked its files. Only speech that is to be heard needs it.

import path from 'node:path';
import { errorMessage } from '../../../../shared/errors.ts';
import { MODELS_PATH } from '../../../../shared/local-models.ts';
import { MODEL_ROWS, SPEECH_MODEL } from '../../../models/model-rows.ts';
import type { Models } from '../../../models/models.ts';
import { PassingError, type TranscriptionRequest } from '../door.ts';

export type SpeechModels = Pick<Models, 'ask' | 'waitFor'>;

/** So that a missing model is on its way while the pictures are read. */
export function askForSpeechModel(models: SpeechModels, log: (line: string) => void): void {
  models.ask(SPEECH_MODEL).catch((error) => log(`the speech model: ${errorMessage(error)}`));
}

/** The model's files by their paths in an address. Throws the store's sentence when the model can't be had. */
export async function speechModelFiles(
  models: SpeechModels,
  { signal, onModelProgress }: Pick<TranscriptionRequest, 'onModelProgress'> & { signal: AbortSignal },
): Promise<Map<string, string>> {
  let hasWaited = false;
  function onProgress(sentence: string): void {
    hasWaited = true;
    onModelProgress?.(sentence);
  }
  const answer = await models.waitFor(SPEECH_MODEL, { signal, onProgress });
  if (hasWaited) onModelProgress?.(null);
  if (!answer.ok) throw new PassingError(answer.error);
  const files = MODEL_ROWS.find(({ folder }) => folder === SPEECH_MODEL)?.files ?? [];
  return new Map(files.map(({ name }) => [`${MODELS_PATH}${SPEECH_MODEL}/${name}`, path.join(answer.folder, name)]));
}
