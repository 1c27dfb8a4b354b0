// A working folder may hold work that exists nowhere else. Such a folder is moved aside, never removed.

import { createHash, randomBytes } from 'node:crypto';
import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { retryBusy } from '../../kit/busy-retry.ts';
import type { Files } from '../../kit/files.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { rewriteFramePaths } from '../../packages/frame-paths.ts';
import type { Disk, DocumentsSurroundings } from '../surroundings.ts';
import { type Baseline, hasUnsealedEdits, readBaseline } from '../working/baseline.ts';
import { openDir, pictureIn, RESCUE_DIR } from '../working/working-area.ts';
import { manifestNamesIn, readRecord, workingManifestIn, writeWorkingManifest } from '../working/working-manifest.ts';

export const RECORD = '.ostrel-rescue.json';
export const SLOT_LENGTH = 40;

/**
 * "own-save": the package has it, but a sync client may yet put another file over it. "broken": there is something that
 * nobody can make sense of. "unreadable": it cannot be read just now.
 */
export type Risk = 'unsealed-edits' | 'own-save' | 'broken' | 'unreadable';

/** Start-up waits for this; a folder that stays held is left where it is. */
const MOVE_PATIENCE_MS = 1000;

/** Names a folder in the log without giving its SOP away. */
export const tagOf = (folder: string): string =>
  createHash('sha256').update(path.basename(folder)).digest('hex').slice(0, 10);

export function riskOf(working: StoredManifest, baseline: Baseline): Risk | null {
  if (hasUnsealedEdits(working, baseline)) return 'unsealed-edits';
  return baseline.origin === 'save' ? 'own-save' : null;
}

/** Null when the folder is known to hold nothing worth keeping. */
export async function assessWorkingCopy(folder: string, files: Files): Promise<Risk | null> {
  try {
    const [working, baseline] = await Promise.all([workingManifestIn(folder, files), readBaseline(folder, files)]);
    if (working && baseline) return riskOf(working.doc, baseline);
    return (await manifestNamesIn(folder, files)).length > 0 ? 'broken' : null;
  } catch {
    return 'unreadable';
  }
}

/** The manifest with its pictures looked for in `folder`. */
export function withOwnPaths(manifest: StoredManifest, folder: string): StoredManifest {
  const own = structuredClone(manifest);
  rewriteFramePaths(own, (reference) => pictureIn(folder, reference));
  return own;
}

/** With where to ask for blurs that are in no file yet. */
export type Keeper = Disk & Pick<DocumentsSurroundings, 'unwrittenBlurs'>;

/** Those of the SOP that a working folder belongs to. One whose edit went on in a copy has the copy's id in it. */
export function blursLeftOn(folder: string, doc: StoredManifest | null, { unwrittenBlurs }: Keeper): unknown {
  const slot = path.basename(folder).slice(0, SLOT_LENGTH);
  const ofSlot = (sop: string) => path.basename(openDir('', sop)) === slot;
  return unwrittenBlurs?.find((sop) => sop === doc?.id) ?? unwrittenBlurs?.find(ofSlot) ?? null;
}

/** The work has come back as the SOP of this token: its next edit begins with the blurs that it was set aside with. */
export async function returnBlurs(token: string, folder: string, doc: StoredManifest, keeper: Keeper): Promise<void> {
  const record = await readRecord(path.join(folder, RECORD), keeper.files);
  // A later edit of the first SOP may have written its own since.
  const blurs = record && 'blurs' in record ? record.blurs : blursLeftOn(folder, doc, keeper);
  if (blurs) await keeper.unwrittenBlurs?.keep(token, blurs);
}

/** Answers the folder's new place. The one rename decides; what follows it only helps, and a full disk must not undo the rescue. */
export async function setAside(folder: string, reason: Risk, area: string, keeper: Keeper): Promise<string> {
  const { files, clock } = keeper;
  const keptAtMs = clock.now();
  const slot = path.basename(folder).slice(0, SLOT_LENGTH);
  const kept = path.join(area, RESCUE_DIR, `${slot}-${keptAtMs}-${randomBytes(4).toString('hex')}`);
  await files.mkdir(path.dirname(kept), { recursive: true });
  await retryBusy(() => files.rename(folder, kept), {
    what: 'keeping unsaved edits',
    totalMs: MOVE_PATIENCE_MS,
    clock,
  });

  try {
    const working = await workingManifestIn(kept, files).catch(() => null);
    const record = { keptAtMs, reason, blurs: blursLeftOn(kept, working?.doc ?? null, keeper) };
    await writeFileSafely(path.join(kept, RECORD), JSON.stringify(record), { files, clock });
    if (working) await writeWorkingManifest(kept, { ...working, doc: withOwnPaths(working.doc, kept) }, keeper);
  } catch {
    // The folder's name tells its age, and its paths are set right again when it is returned.
  }
  return kept;
}
