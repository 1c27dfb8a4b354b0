// `npm start`: the program, and around it what it needs here. When the program ends, the rest ends with it.
// A second start finds the program's lock taken; it hands its arguments over and ends.

import { userDataFolder } from '../src/desktop/folders.ts';
import { readServiceAddress } from '../src/main/accounts/service-address.ts';
import { takeModelSetting } from '../src/service/ai/model.ts';
import { codedError } from '../src/shared/errors.ts';
import { ensureBuilt } from './build-pages.ts';
import { localDataDir, startLocalService } from './local-service.ts';
import { callersFolder, runScript } from './programs.ts';
import { ensureSystemPackages } from './system-packages.ts';
import { lacksDisplay, startVirtualDisplay } from './virtual-display.ts';

/** Linux gives each thread a heap of its own, and what pictures have once taken of it is never given back. */
const FEW_HEAPS = { MALLOC_ARENA_MAX: '2' };

export async function start(args: string[]): Promise<number> {
  // Before any other program is started.
  const model = takeModelSetting(process.env);
  const userDataDir = userDataFolder();
  const address = readServiceAddress(userDataDir);
  if (!address.ok) throw codedError('ESETUP', address.error);
  if (model && !address.isOwn) {
    console.log(`OSTREL_AI_KEY is not used here: give it to \`npm run service\` on the computer of ${address.base}.`);
  }
  await ensureSystemPackages(lacksDisplay() ? ['Xvfb'] : []);
  await ensureBuilt();

  const display = lacksDisplay() ? await startVirtualDisplay() : null;
  if (display) {
    const { DISPLAY, XAUTHORITY } = display.env;
    console.log(`There is no display, so Ostrel runs on a virtual one: DISPLAY=${DISPLAY} XAUTHORITY=${XAUTHORITY}`);
  }
  const dataDir = localDataDir(userDataDir);
  const service = address.isOwn ? await startLocalService({ dataDir, model, print: console.log }) : null;
  try {
    return await runScript('src/main/boot.mjs', args, {
      cwd: callersFolder(),
      env: { ...FEW_HEAPS, ...process.env, ...display?.env, ...service?.env },
    });
  } finally {
    display?.close();
    await service?.close();
  }
}
