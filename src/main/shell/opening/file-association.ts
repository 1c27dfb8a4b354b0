// A path that the system hands over is outside input: it has to be a real SOP or process file, and not a link to one.

import { existsSync } from 'node:fs';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { PROCESS_ENDING, SOP_ENDING } from '../../../shared/file-endings.ts';
import { realFileNoFollow, realPathOrNull } from '../../kit/path-confine.ts';

export type Vetted =
  { ok: true; safePath: string } | { ok: false; reason: 'missing' | 'extension' | 'symlink' | 'confinement' };

export function vetLoosePath(rawPath: string, ending: RegExp): Vetted {
  if (rawPath === '') return { ok: false, reason: 'missing' };
  const file = path.resolve(rawPath);
  return ending.test(file) ? realFileNoFollow(file) : { ok: false, reason: 'extension' };
}

/** Linux file managers hand over file URLs as readily as paths. */
function pathOfArg(arg: string, workingFolder: string): string {
  try {
    return arg.startsWith('file://') ? fileURLToPath(arg) : path.resolve(workingFolder, arg);
  } catch {
    return '';
  }
}

/** The first argument that names an existing SOP or process file, seen from the folder of that start. */
export function findOpenFileArg(args: readonly string[], workingFolder: string): string | null {
  const files = args.map((arg) => pathOfArg(arg, workingFolder));
  return files.find((file) => (SOP_ENDING.test(file) || PROCESS_ENDING.test(file)) && existsSync(file)) ?? null;
}

/**
 * The names that lead from the library root to a vetted file; null when it lies outside.
 * The file has its links resolved while the root is kept as it was chosen, so both spellings of the root count.
 */
export function placeInLibrary(safePath: string, root: string, platform: NodeJS.Platform): string[] | null {
  const names = (file: string) => path.resolve(file).split(path.sep).filter(Boolean);
  const ignoresCase = platform === 'win32' || platform === 'darwin';
  const same = (a: string, b = '') => (ignoresCase ? a.toLowerCase() === b.toLowerCase() : a === b);

  const file = names(safePath);
  const spellings = [root, realPathOrNull(root) ?? root].map(names);
  const above = spellings.find((folder) => folder.every((name, at) => same(name, file[at])));
  return above ? file.slice(above.length) : null;
}
