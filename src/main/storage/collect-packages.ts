// Lists every package file or process file of a library: a folder's own files first, then its folders by name.

import path from 'node:path';
import { entriesOrNone } from './cloud/cloud-entries.ts';
import { isInnerLibrary } from './library-bounds.ts';
import { byName, isSkippedFolder, OSTREL_EXT, PROCESS_EXT } from './library-names.ts';

export interface CollectedFile {
  abs: string;
  /** The folders from the root down to the file. */
  segments: string[];
  stem: string;
}

async function* collect(folder: string, segments: string[], ending: string): AsyncGenerator<CollectedFile> {
  const entries = await entriesOrNone(folder);
  for (const { name } of entries.filter((entry) => entry.isFile() && entry.name.endsWith(ending))) {
    yield { abs: path.join(folder, name), segments, stem: name.slice(0, -ending.length) };
  }
  for (const { name } of entries.filter((entry) => entry.isDirectory() && !isSkippedFolder(entry.name)).sort(byName)) {
    const below = path.join(folder, name);
    if (!(await isInnerLibrary(below))) yield* collect(below, [...segments, name], ending);
  }
}

export const collectPackages = (root: string) => Array.fromAsync(collect(path.resolve(root), [], OSTREL_EXT));
export const collectProcessFiles = (root: string) => Array.fromAsync(collect(path.resolve(root), [], PROCESS_EXT));
