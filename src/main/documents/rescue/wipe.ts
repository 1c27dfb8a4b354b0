// Clears the working area, after everything at risk was moved aside. What cannot be judged or moved is spared.

import path from 'node:path';
import type { Files } from '../../kit/files.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { codeOf } from '../sentences.ts';
import { OPEN_DIR, RESCUE_DIR } from '../working/working-area.ts';
import { foldersIn, namesIn } from '../working/working-manifest.ts';
import { assessWorkingCopy, type Keeper, SLOT_LENGTH, setAside, tagOf } from './at-risk.ts';

type WipeOptions = Keeper & { log: LogLine };

const SLOT_OR_BACKUP = /^[0-9a-f]{40}(?:\.backup-\d+-(\d+)-[0-9a-f]{8})?$/;

/** Slot → its working copy: the live folder or, after a kill in the middle of an open, its newest backup. */
export async function workingCopiesIn(open: string, files: Files): Promise<Map<string, string>> {
  const rank = (name: string) => Number(SLOT_OR_BACKUP.exec(name)?.[1] ?? Number.MAX_SAFE_INTEGER);
  const names = (await foldersIn(open, files)).filter((name) => SLOT_OR_BACKUP.test(name));
  const bestLast = names.sort((a, b) => rank(a) - rank(b));
  return new Map(bestLast.map((name) => [name.slice(0, SLOT_LENGTH), path.join(open, name)]));
}

/** Answers the names of the folders that must stay where they are. */
async function preserveAtRisk(area: string, options: WipeOptions): Promise<string[]> {
  const stuck: string[] = [];
  for (const folder of (await workingCopiesIn(path.join(area, OPEN_DIR), options.files)).values()) {
    const risk = await assessWorkingCopy(folder, options.files);
    if (risk === null) continue;
    const leave = (why: string) => {
      stuck.push(path.basename(folder));
      options.log(
        `could not keep a working copy with unsaved edits (${risk}) ${tagOf(folder)}; left in place (${why})`,
      );
    };
    if (risk === 'unreadable') leave('not read');
    else await setAside(folder, risk, area, options).catch((error: unknown) => leave(codeOf(error)));
  }
  return stuck;
}

async function removeAllBut(folder: string, spared: string[], files: Files): Promise<void> {
  const names = (await namesIn(folder, files).catch(() => [])).filter((name) => !spared.includes(name));
  await Promise.allSettled(names.map((name) => files.rm(path.join(folder, name), { recursive: true, force: true })));
}

/** Scope "open" clears only the working copies; "all" everything but what was rescued. Never fails. */
export async function wipeWorkingArea(area: string, scope: 'all' | 'open', options: WipeOptions): Promise<void> {
  try {
    await removeAllBut(path.join(area, OPEN_DIR), await preserveAtRisk(area, options), options.files);
  } catch (error) {
    options.log(`keeping unsaved working copies failed (${codeOf(error)})`);
  }
  if (scope === 'all') await removeAllBut(area, [OPEN_DIR, RESCUE_DIR], options.files);
}
