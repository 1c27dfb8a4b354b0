// Asks one of the system's own programs, never through a shell.

import { spawnSync } from 'node:child_process';

/** What the program printed; null when it is missing, fails or takes too long. */
export type Tool = (command: string, ...args: string[]) => string | null;

export function createTool(env: NodeJS.ProcessEnv): Tool {
  return (command, ...args) => {
    const { status, stdout } = spawnSync(command, args, { env, encoding: 'utf8', timeout: 3000, windowsHide: true });
    return status === 0 ? stdout.trim() : null;
  };
}
