import { readdirSync } from 'node:fs';
import path from 'node:path';
import { startRoom } from './documents-room.ts';
import { hastyClock } from './fake-clock.ts';
import { type SopDraft, writeSop } from './sop-package.ts';
import { tempFolder } from './temp-folder.ts';
import type { FileCall } from './watched-files.ts';

export const LATER = '2026-02-01T08:00:00.000Z';

/** A library with one SOP, which Ann has just opened. Waits for a busy file take no time. */
export async function sopInRoom(draft: SopDraft = {}, name = 'guide.ostrel') {
  const home = tempFolder();
  const file = path.join(home, 'library', name);
  const sop = await writeSop(file, { title: 'Guide', steps: ['first'], ...draft });
  const clock = hastyClock();
  const room = await startRoom({ home, clock });
  return {
    home,
    file,
    id: sop.id,
    clock,
    room,
    view: await room.open(sop.id),
    restart: (options: Partial<Parameters<typeof startRoom>[0]> = {}) => startRoom({ home, clock, ...options }),
    /** A colleague's state of the same SOP arrives, as a sync client brings it. */
    theirsArrives: (change: SopDraft = {}) =>
      writeSop(file, { id: sop.id, title: 'Guide', steps: ['theirs'], updated_at: LATER, ...change }),
    /** The names in a folder of the working area. */
    inWorkingArea: (folder: string) =>
      readdirSync(room.workingDir).includes(folder) ? readdirSync(path.join(room.workingDir, folder)) : [],
  };
}

export const startsPackage = ({ name, file, writes }: FileCall) =>
  name === 'open' && writes && file.includes('.ostrel.tmp.');
export const placesPackage = ({ name, to }: FileCall) =>
  (name === 'rename' || name === 'link') && to.endsWith('.ostrel');
