// Lists every package file or process file of a library: a folder's own files first, then its folders by name.

import { OSTREL_EXT, PROCESS_EXT } from '../storage/library-names.ts';
import { filesIn, walkFolders } from './listing/library-walk.ts';

export interface CollectedFile {
  abs: string;
  /** The folders from the root down to the file. */
  segments: string[];
  stem: string;
}

async function collect(root: string, ending: string): Promise<CollectedFile[]> {
  const files = (await walkFolders(root)).flatMap((folder) => filesIn(folder, ending));
  return files.map(({ abs, folder, stem }) => ({ abs, segments: folder === '' ? [] : folder.split('/'), stem }));
}

export const collectPackages = (root: string) => collect(root, OSTREL_EXT);
export const collectProcessFiles = (root: string) => collect(root, PROCESS_EXT);
