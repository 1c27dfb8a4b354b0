// The real desktop and the real run of this process: what `main` is given outside of tests.

import path from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { createDesktop } from '../desktop/create-desktop.ts';
import { thisRun } from './shell/run.ts';

export function thisComputer() {
  const run = thisRun();
  const appFolder = path.resolve(import.meta.dirname, '..', '..');
  return { run, desktop: createDesktop({ name: 'Ostrel', version: manifest.version, appFolder, log: run.log }) };
}
