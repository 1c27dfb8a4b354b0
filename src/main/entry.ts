// The program on the real desktop: what `npm start` runs.

import { enableCompileCache, flushCompileCache } from 'node:module';
import path from 'node:path';
import manifest from '../../package.json' with { type: 'json' };

const appFolder = path.resolve(import.meta.dirname, '..', '..');

// Halves the time that loading takes, for what is imported after it. The cache holds code, so it lies beside the
// code and not in the temp folder that other users can write to.
enableCompileCache(path.join(appFolder, 'node_modules', '.cache', 'compiled'));
const [{ createDesktop }, { thisRun }] = await Promise.all([
  import('../desktop/create-desktop.ts'),
  import('./shell/run.ts'),
]);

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
flushCompileCache();
