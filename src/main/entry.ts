// The program on the real desktop.

import path from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { createDesktop } from '../desktop/create-desktop.ts';
import { thisRun } from './shell/run.ts';

const appFolder = path.resolve(import.meta.dirname, '..', '..');
const run = thisRun();
const desktop = createDesktop({
  name: 'Ostrel',
  version: manifest.version,
  appFolder,
  log: run.log,
  // A double-click or a link has to bring the local service along, as `npm start` does.
  command: [process.execPath, path.join(appFolder, 'scripts', 'run.ts'), 'start'],
  fileTypes: [
    { extension: 'ostrel', mediaType: 'application/x-ostrel', label: 'Ostrel SOP' },
    { extension: 'osproc', mediaType: 'application/x-ostrel-process', label: 'Ostrel Process' },
  ],
});

// An early try, so that the browser starts while the program loads; `main` asks again and goes by that answer.
desktop.life.takeLock();
await new Promise(setImmediate);
const { main } = await import('./main.ts');
await main(desktop, run);
