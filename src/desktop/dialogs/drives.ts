// The sticks, disks and network drives of this computer, beside the one that holds the home folder.

import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { within } from '../within.ts';
import type { Place } from './shapes.ts';

/** The server behind a network drive may be gone, and then only time tells. */
const ANSWER_MS = 400;

interface Computer {
  platform?: NodeJS.Platform;
  /** The folders in which the system mounts drives. */
  mounts?: string[];
}

function usualMounts(platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') return ['/Volumes'];
  const user = process.env.USER ?? '';
  return platform === 'linux' ? [path.join('/media', user), path.join('/run/media', user), '/mnt'] : [];
}

async function mountedIn(folder: string): Promise<Place[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => ({ name, path: path.join(folder, name) }));
}

async function isThere(drive: Place): Promise<boolean> {
  const look = stat(drive.path);
  return (await within(ANSWER_MS, look)) && look.then(Boolean, () => false);
}

async function letters(ownDrive: string): Promise<Place[]> {
  const all = Array.from('CDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => ({ name: `${letter}:`, path: `${letter}:\\` }));
  const others = all.filter((drive) => drive.path !== ownDrive.toUpperCase());
  const answers = await Promise.all(others.map(isThere));
  return others.filter((_, at) => answers[at]);
}

/** Ask once for each dialog: on Windows, a dead network drive holds one of our few file threads for a while. */
export async function otherDrives(home: string, computer: Computer = {}): Promise<Place[]> {
  const { platform = process.platform, mounts = usualMounts(platform) } = computer;
  if (platform === 'win32') return letters(path.win32.parse(home).root);
  // Only the names are read, for a look at a mount whose server is gone can last for ever.
  return (await Promise.all(mounts.map(mountedIn))).flat();
}
