// Two people change one process, and the sync client keeps the second file under the name of a conflict.

import path from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { collectProcessFiles } from '../library/collect-packages.ts';
import { readProcessFile } from '../processes/process-file.ts';
import { giveOrdinaryName, ordinaryNameFor } from '../storage/cloud/ordinary-names.ts';
import type { ProcessSurroundings } from './surroundings.ts';

/** Part of the background sweep. Never fails. */
export async function nameConflictCopies({ library, documents, root, files, log }: ProcessSurroundings): Promise<void> {
  for (const { abs } of await collectProcessFiles(root())) {
    if (ordinaryNameFor(abs) === null) continue;
    const read = await readProcessFile(abs);
    if (!read.ok) continue;
    await documents.lineageLocks
      .run(`process:${read.process.id}`, () => library.inTurn(() => giveOrdinaryName(abs, files)))
      .catch((error: unknown) => log(`[process] ${path.basename(abs)} keeps its name for now: ${errorMessage(error)}`));
  }
}
