// Lists folders for the walks of a library. Windows reports cloud placeholders as links;
// here each looks like the file or folder that it stands for.

import fs from 'node:fs/promises';
import path from 'node:path';

export interface FolderEntry {
  name: string;
  /** A Windows placeholder, whose bytes may or may not be on this disk. */
  cloud?: true;
  isFile(): boolean;
  isDirectory(): boolean;
  isSymbolicLink(): boolean;
}

interface System {
  platform?: NodeJS.Platform;
  readdir?: (folder: string) => Promise<FolderEntry[]>;
}

const listWithTypes = (folder: string) => fs.readdir(folder, { withFileTypes: true });

async function lookBehind(folder: string, entry: FolderEntry): Promise<FolderEntry> {
  const found = await fs.lstat(path.join(folder, entry.name)).catch(() => null);
  if (!found?.isFile() && !found?.isDirectory()) return entry;
  return {
    name: entry.name,
    cloud: true,
    isFile: () => found.isFile(),
    isDirectory: () => found.isDirectory(),
    isSymbolicLink: () => false,
  };
}

/** Throws when the folder cannot be listed. */
export async function readdirEntries(folder: string, system: System = {}): Promise<FolderEntry[]> {
  const { platform = process.platform, readdir = listWithTypes } = system;
  const entries: FolderEntry[] = await readdir(folder);
  if (platform !== 'win32') return entries;
  return Promise.all(entries.map((entry) => (entry.isSymbolicLink() ? lookBehind(folder, entry) : entry)));
}

/** For walks that pass over what they cannot list. */
export const entriesOrNone = (folder: string): Promise<FolderEntry[]> => readdirEntries(folder).catch(() => []);
