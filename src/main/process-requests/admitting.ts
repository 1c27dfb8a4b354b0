// Takes a process that was approved in Review into the library.

import path from 'node:path';
import { allProcesses } from '../../shared/listing.ts';
import { isUnsupportedStep, type Process } from '../../shared/process.ts';
import type { Reply } from '../../shared/reply.ts';
import { asUuid } from '../packages/ids.ts';
import { readProcessFile } from '../processes/process-file.ts';
import { hasEditsBeyond, type Moment, mintNewProcess } from '../processes/process-records.ts';
import type { ProcessSurroundings } from './surroundings.ts';

interface Folder {
  abs: string;
  rel: string;
}

interface Deps extends Pick<ProcessSurroundings, 'library' | 'root'> {
  moment(): Promise<Moment>;
  /** By default the active folder. */
  folderOr(rel: unknown): Promise<Reply<Folder>>;
  writeUnderFreeName(process: Process, folder: Folder): Promise<Reply>;
}

export function createAdmitter({ library, root, moment, folderOr, writeUnderFreeName }: Deps) {
  /** Null when the library has all of it. What its maker wrote while somebody else approved it needs an id of its own. */
  async function idToAdmit(source: Process, { tree }: Moment): Promise<string | null> {
    const rows = allProcesses(tree);
    const present = rows.filter(({ id }) => id === source.id);
    if (present.length === 0) return source.id;
    for (const { folder, filename } of present) {
      const read = await readProcessFile(path.join(root(), folder, filename));
      if (read.ok && !hasEditsBeyond(source, read.process)) return null;
    }
    const ownId = asUuid(source.id + source.updated_at);
    return rows.some(({ id }) => id === ownId) ? null : ownId;
  }

  /** Whether the library's process of this id knows every edit of it. */
  const isAdmitted = async (source: Process): Promise<boolean> => (await idToAdmit(source, await moment())) === null;

  /** An approved process keeps its id, history and time, so two computers that approve it write the same bytes. */
  async function admit(source: Process, folderRel: string | null): Promise<Reply> {
    const now = await moment();
    const keepId = await idToAdmit(source, now);
    if (keepId === null) return { ok: true };
    const folder = await folderOr(folderRel);
    if (!folder.ok) return folder;
    const steps = source.steps.map((step) =>
      isUnsupportedStep(step) ? { _unsupportedAt: step._unsupportedIndex } : step,
    );
    const then = { ...now, now: source.updated_at || now.now };
    const process = mintNewProcess({ ...source, steps, createdAt: source.created_at }, then, { keepId, source });
    return library.inTurn(() => writeUnderFreeName(process, folder));
  }

  return { admit, isAdmitted };
}
