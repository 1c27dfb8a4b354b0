// Where a rules-engine module lies, if somebody has supplied one. None comes with the program.

import { existsSync } from 'node:fs';
import path from 'node:path';

const NAMES = ['node', 'js', 'mjs', 'cjs', 'ts'].map((ending) => `ostrel_engine.${ending}`);

export function findEngine(appFolder: string, { OSTREL_ENGINE } = process.env): string | null {
  const folders = [
    path.join('resources', 'engine'),
    path.join('native', 'engine', `${process.platform}-${process.arch}`),
  ];
  const usual = folders.flatMap((folder) => NAMES.map((name) => path.join(appFolder, folder, name)));
  return (OSTREL_ENGINE ? [path.resolve(OSTREL_ENGINE)] : usual).find((file) => existsSync(file)) ?? null;
}
