// What people do to a library's files in the file manager, while the program knows nothing of it.

import { copyFileSync, cpSync, existsSync, mkdirSync, readdirSync } from 'node:fs';
import path from 'node:path';
import type { Dice } from './any-command.ts';

const sopsIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.ostrel') && !name.startsWith('.'))
    .sort();

/** Copies a file to the place, or beside what lies there. */
function putBeside(from: string, place: string): void {
  mkdirSync(path.dirname(place), { recursive: true });
  const free = place.replace(/\.ostrel$/, ` backup ${readdirSync(path.dirname(place)).length}.ostrel`);
  copyFileSync(from, existsSync(place) ? free : place);
}

export function outsideMoves(root: string, dice: Dice) {
  const backup = path.join(path.dirname(root), 'backup');
  const pick = (names: string[]) => names[dice.below(names.length)] ?? '';
  return {
    'copy outside'(): void {
      const name = pick(sopsIn(root));
      if (name) putBeside(path.join(root, name), path.join(root, dice.below(2) ? 'Copied' : '', name));
    },
    /** What was saved the last time, if anything was; then the library is saved as it is. */
    'put a backup back'(): void {
      const name = existsSync(backup) ? pick(sopsIn(backup)) : '';
      if (name) putBeside(path.join(backup, name), path.join(root, name));
      for (const one of sopsIn(root)) cpSync(path.join(root, one), path.join(backup, one));
    },
  };
}
