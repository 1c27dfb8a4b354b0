// Two people edit one held process, and the sync client keeps the loser under another name. No id leads to that
// file, so it becomes a held process of its own.

import path from 'node:path';
import { errorMessage } from '../../../shared/errors.ts';
import { asUuid } from '../../packages/ids.ts';
import { readProcessFile, writeProcessFile } from '../../processes/process-file.ts';
import { hasEditsBeyond } from '../../processes/process-records.ts';
import { PROCESS_EXT } from '../../storage/library-names.ts';
import { copyLabelOf, isPlainFile } from '../arrivals/held-sops.ts';
import { markFolder, markHand, readFolder, readHand } from '../arrivals/markers.ts';
import type { Area } from '../surroundings.ts';

async function settle(area: Area, dir: string, stem: string): Promise<void> {
  const fileOf = (name: string) => path.join(dir, name + PROCESS_EXT);
  const read = async (name: string) => {
    const found = (await isPlainFile(area, fileOf(name))) ? await readProcessFile(fileOf(name)) : null;
    return found?.ok ? found.process : null;
  };
  const copy = await read(stem);
  if (!copy || copy._readOnly || copyLabelOf(stem, copy.id) === null) return;

  const original = await read(copy.id);
  if (original && !hasEditsBeyond(copy, original)) return area.trash(fileOf(stem));

  // Two computers that do this at once choose the same id.
  const id = asUuid(copy.id + copy.updated_at);
  if (!(await read(id))) {
    const recorded = await readFolder(area, { dir, id: copy.id });
    if (recorded) await markFolder(area, { dir, id }, recorded.folder ?? '');
    if (await readHand(area, { dir, id: copy.id })) await markHand(area, { dir, id });
    const { files, clock } = area;
    const written = await writeProcessFile(fileOf(id), { ...copy, id }, { createOnly: true, files, clock });
    if (!written.ok) throw new Error(written.error);
  }
  await area.trash(fileOf(stem));
}

/** Never fails. */
export async function settleProcessCopies(area: Area, dir: string): Promise<void> {
  for (const name of await area.files.readdir(dir).catch(() => [])) {
    if (!name.endsWith(PROCESS_EXT)) continue;
    await settle(area, dir, name.slice(0, -PROCESS_EXT.length)).catch((error: unknown) =>
      area.log(`a copy of a held process stays as it is for now: ${errorMessage(error)}`),
    );
  }
}
