// Turns the folder and stem that a request names into the path of a process file.

import fs from 'node:fs/promises';
import path from 'node:path';
import { failure, type Reply } from '../../shared/reply.ts';
import { isSafeFileStem } from '../kit/safe-names.ts';
import { isValidDocId } from '../packages/ids.ts';
import { readProcessFile } from '../processes/process-file.ts';
import { entriesOrNone } from '../storage/cloud/cloud-entries.ts';
import { PROCESS_EXT } from '../storage/library-names.ts';
import { resolveUnderRoot } from './folders/folder-names.ts';

export type ProcessLocation = Reply<{ abs: string; slug: string; folderRel: string }>;

interface Named {
  root: string;
  slug: unknown;
  folderRel?: unknown;
}

const INVALID = 'Invalid process id.';

export async function locateProcessPath({ root, slug, folderRel }: Named): Promise<ProcessLocation> {
  if (typeof slug !== 'string') return failure(INVALID);
  const folder = resolveUnderRoot(root, folderRel);
  if (!folder.ok) return folder;
  const name = slug + PROCESS_EXT;
  // Older releases made names such as "jams..._what_now". One that the folder itself lists cannot lead out of it.
  if (!isSafeFileStem(slug) && !(await entriesOrNone(folder.abs)).some((entry) => entry.name === name)) {
    return failure(INVALID);
  }
  const abs = path.join(folder.abs, name);
  const found = await fs.lstat(abs).catch(() => null);
  return found?.isFile()
    ? { ok: true, abs, slug, folderRel: folder.rel }
    : failure('That process no longer exists.', 'gone');
}

/** For changes: the file must still hold the process that the page means. */
export async function locateProcessForOp(named: Named & { id: unknown }): Promise<ProcessLocation> {
  if (!isValidDocId(named.id)) return failure(INVALID);
  const location = await locateProcessPath(named);
  if (!location.ok) return location;
  const read = await readProcessFile(location.abs);
  return read.ok && read.process.id === named.id ? location : failure('That process could not be found.', 'gone');
}
