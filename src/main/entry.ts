// The program on the real desktop. The browser is set going first, and the rest is loaded while it starts.

import path from 'node:path';
import manifest from '../../package.json' with { type: 'json' };
import { layFoundation } from '../desktop/foundation.ts';
import { thisRun } from './shell/run.ts';

const appFolder = path.resolve(import.meta.dirname, '..', '..');
const run = thisRun();
const foundation = layFoundation({ name: 'Ostrel', appFolder, log: run.log });
// Only an early try: `main` asks again and goes by that answer.
foundation.takeLock();
await new Promise(setImmediate);

const { findEngine } = await import('./event-log/engine-file.ts');
const engineFile = findEngine(appFolder);
// Before any room is loaded, or it would hold the rules without their shadows.
if (engineFile) await import('./event-log/shadow/interpose.ts');
const engine = engineFile ? { file: engineFile, ...(await import('./event-log/shadow/shadow.ts')) } : undefined;

const { createDesktop } = await import('../desktop/create-desktop.ts');
const { main } = await import('./main.ts');
const { wireServices } = await import('./wiring.ts');
const desktop = createDesktop(foundation, {
  version: manifest.version,
  // A double-click or a link has to bring the local service along, as `npm start` does.
  command: [process.execPath, path.join(appFolder, 'scripts', 'setup.mjs'), 'start'],
  fileTypes: [
    { extension: 'ostrel', mediaType: 'application/x-ostrel', label: 'Ostrel SOP' },
    { extension: 'osproc', mediaType: 'application/x-ostrel-process', label: 'Ostrel Process' },
  ],
});
await main(desktop, run, () => wireServices(desktop, run, undefined, engine));
