// The commands of package.json, on the project's own Node.js and with the packages installed (see setup.mjs).

import { once } from 'node:events';
import path from 'node:path';
import { userDataFolder } from '../src/desktop/folders.ts';
import { guardStdio } from '../src/main/kit/stdio-guard.ts';
import { takeModelSetting } from '../src/service/ai/model.ts';
import { runServiceCommand } from '../src/service/command.ts';
import { codedError, errorCode, errorMessage } from '../src/shared/errors.ts';
import { ensureBuilt } from './build-pages.ts';
import { localDataDir } from './local-service.ts';
import { callersFolder, runScript, runTool } from './programs.ts';
import { start } from './start.ts';
import { ensureSystemPackages } from './system-packages.ts';

/** Answers the exit code. */
type Command = (args: string[]) => Promise<number>;

async function check(): Promise<number> {
  return (
    (await runTool('typescript', 'tsc', [])) ||
    (await runTool('typescript', 'tsc', ['-p', 'tsconfig.pages.json'])) ||
    (await runTool('@biomejs/biome', 'biome', ['check']))
  );
}

/** The tests and the bench drive real windows, on virtual screens of their own. */
const ensureScreens = () =>
  ensureSystemPackages(process.platform === 'linux' ? ['Xvfb', 'openbox', 'xdotool', 'xprop'] : []);

const COMMANDS: Record<string, Command> = {
  start,
  check,

  async test(args) {
    await ensureScreens();
    // Whoever names a test waits for that alone. The roads build the pages that they need.
    const failed = args.length === 0 && (await check());
    return failed || runTool('vitest', 'vitest', ['run', ...args]);
  },

  async bench(args) {
    await ensureScreens();
    await ensureBuilt();
    return runScript('bench/run.ts', args);
  },

  async service(args) {
    const setting = { defaultDataDir: localDataDir(userDataFolder()), cwd: callersFolder(), print: console.log };
    const service = await runServiceCommand(args, { ...setting, model: takeModelSetting(process.env) });
    if (service) await Promise.race([once(process, 'SIGINT'), once(process, 'SIGTERM')]).then(service.close);
    return 0;
  },
};

guardStdio();
// Whatever starts `node` by name from here on gets this one, also in the run that has just installed it.
process.env.PATH = [path.dirname(process.execPath), process.env.PATH].join(path.delimiter);

const [name = '', ...args] = process.argv.slice(2);
try {
  const command = COMMANDS[name];
  if (!command) throw codedError('EUSAGE', `Name one of these commands: ${Object.keys(COMMANDS).join(', ')}.`);
  process.exitCode = await command(args);
} catch (error) {
  // An error with a code explains itself; any other is a fault of ours and needs its stack.
  console.error(errorCode(error) ? errorMessage(error) : error);
  process.exitCode = 1;
}
