// What the one-time conversions of older libraries share: a marker that says they are done,
// and a backup of each file, made whole right before the file is changed or removed.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { pathExists } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { compareFiles } from '../lineage/archive.ts';
import { nowIso, type Store } from '../store.ts';

export interface Migration {
  store: Store;
  backupDir: string;
  markerFile: string;
  log: LogLine;
}

export const isDone = ({ store, markerFile }: Migration): Promise<boolean> => pathExists(markerFile, store.files);

export async function markDone({ store, markerFile, log }: Migration, name = 'migration'): Promise<void> {
  await writeFileSafely(markerFile, nowIso(store), store).catch((error: unknown) =>
    log(`WARNING: could not write ${name} marker — the migration may re-run next launch: ${errorMessage(error)}`),
  );
}

/** An earlier backup of other bytes stays; this one then gets the time into its name. */
export async function backUp({ store, backupDir }: Migration, file: string): Promise<void> {
  const { root, files, packages, clock } = store;
  const first = path.join(backupDir, isLexicallyUnder(file, root) ? path.relative(root, file) : path.basename(file));
  const isTaken = await pathExists(first, files);
  if (isTaken && (await compareFiles(file, first)) === 'same') return;
  await files.mkdir(path.dirname(first), { recursive: true });
  await packages.replacePackage(isTaken ? `${first}.${clock.now()}` : first, file, { expect: 'absent' });
}
