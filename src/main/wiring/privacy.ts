// Reading the text on pictures, and hiding what must not leave.

import path from 'node:path';
import { READER_MODEL } from '../models/model-rows.ts';
import type { Models } from '../models/models.ts';
import { createOcr, type TextReader } from '../text-reading/reader.ts';
import type { Core } from './core.ts';

/** A new reader, with a process of its own. */
export function makeReader({ desktop, run, folders }: Core, models: Pick<Models, 'ask'>): TextReader {
  return createOcr({
    ...run,
    helpers: desktop.helpers,
    modelFolder: () => models.ask(READER_MODEL).then((answer) => (answer.ok ? answer.folder : null)),
    programFolders: [folders.resources, path.join(folders.app, 'native')],
  });
}
