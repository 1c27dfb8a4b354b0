// Autosave writes while the user works, so Cancel needs the package as it was before. The copy is taken
// just before an edit's first write: pressing Edit costs nothing.

import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import path from 'node:path';
import { textOrNull } from '../../../shared/plain.ts';
import { type StatSignature, statSignature } from '../../storage/cloud/package-integrity.ts';
import { codeOf } from '../sentences.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import type { Session } from '../working/baseline.ts';
import { SNAPSHOT_DIR } from '../working/working-area.ts';

export type EditSnapshots = ReturnType<typeof createEditSnapshots>;

export interface Snapshot {
  file: string;
  /** The package's signature and id when the copy was made. */
  signature: StatSignature | null;
  id: string | null;
  /** The edit session that wrote first. Another one has somebody else's change between itself and the copy. */
  sessionOpened: string | null;
}

interface Entry {
  pkg: string;
  /** The copy is tried once; a later one would already hold edits. */
  taken: boolean;
  snapshot: Snapshot | null;
}

export function createEditSnapshots({ workingDir, packages, log, files }: DocumentsSurroundings) {
  const folder = path.join(workingDir, SNAPSHOT_DIR);
  const entries = new Map<string, Entry>();

  const fileFor = (pkg: string) =>
    path.join(folder, `${createHash('sha256').update(path.resolve(pkg)).digest('hex').slice(0, 32)}.ostrel`);
  const removeFile = (pkg: string) => files.rm(fileFor(pkg), { force: true }).catch(() => {});

  async function drop(token: string): Promise<void> {
    const entry = entries.get(token);
    entries.delete(token);
    if (entry?.snapshot) await removeFile(entry.pkg);
  }

  async function arm(token: string, pkg: string): Promise<void> {
    for (const [other, entry] of [...entries]) if (other === token || entry.pkg === pkg) await drop(other);
    entries.set(token, { pkg, taken: false, snapshot: null });
  }

  async function beforeWrite(token: string, pkg: string, { sessionOpened }: Session): Promise<void> {
    // The file may have moved since the edit began.
    const entry = entries.values().find((one) => one.pkg === pkg) ?? entries.get(token);
    if (!entry || entry.taken) return;
    entry.pkg = pkg;
    entry.taken = true;
    const file = fileFor(pkg);
    try {
      await files.mkdir(folder, { recursive: true });
      // No temporary name: only the entry leads to the file, and it learns of it when the copy is whole.
      await files.copyFile(pkg, file, constants.COPYFILE_FICLONE);
      const manifest = await packages.readManifest(file).catch(() => null);
      entry.snapshot = { file, signature: await statSignature(pkg), id: textOrNull(manifest?.id), sessionOpened };
      log('[edit-cancel] edit snapshot kept before the first write of an edit');
    } catch (error) {
      await removeFile(pkg);
      log(`[edit-cancel] edit snapshot could not be kept (${codeOf(error)}); Cancel will have nothing to put back`);
    }
  }

  async function dropAll(): Promise<void> {
    await Promise.all([...entries.keys()].map(drop));
  }

  return { arm, beforeWrite, drop, dropAll, get: (token: string): Readonly<Entry> | undefined => entries.get(token) };
}
