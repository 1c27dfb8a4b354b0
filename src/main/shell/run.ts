// What one run of the program is given besides its desktop: how it was started, where it writes its log lines,
// and where its files lie.

import path from 'node:path';
import type { Lifecycle } from '../../desktop/desktop.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { clearOldLogs, createLog, type LogLine } from '../kit/log-file.ts';
import { guardStdio, mirrorToConsole, type StdioGuard } from '../kit/stdio-guard.ts';

export interface Run {
  /** The command line after the program's own path. */
  args: string[];
  workingFolder: string;
  platform: NodeJS.Platform;
  /** Stand-ins for the programs with which macOS is asked for permissions. */
  macTools?: { screencapture: string; osascript: string };
  /** Where models are fetched from; null when none may be. */
  modelHub: string | null;
  clock: Clock;
  /** The start-up log: the life of the program. */
  log: LogLine;
  /** The capture log: work on documents. */
  submitLog: LogLine;
  /** The capture log: manifests that stray from the published format. */
  schemaLog: LogLine;
  /** The console alone, for what must not be kept in a file. */
  print: LogLine;
  stdio: StdioGuard;
  clearOldLogs(): 'done' | 'cleared' | 'kept';
  /** Stops the whole thread. Only the wait for the single-instance lock may use it. */
  block(ms: number): void;
  onUncaught(handle: (error: unknown) => void): void;
  /** Of promises whose failure nobody handles. Without a listener each would count as uncaught. */
  onRejection(handle: (reason: unknown) => void): void;
}

/** The two variables are those that the hub's own tools obey. */
function modelHubOf({ HF_ENDPOINT, HF_HUB_OFFLINE }: NodeJS.ProcessEnv): string | null {
  return HF_HUB_OFFLINE === '1' ? null : (HF_ENDPOINT || 'https://huggingface.co').replace(/\/+$/, '');
}

/** The run of this very process. */
export function thisRun(): Run {
  const stdio = guardStdio();
  const startup = createLog('startup', { prefix: `[pid ${process.pid}] ` });
  const capture = createLog('capture', { prefix: '[submit] ' });
  return {
    args: process.argv.slice(2),
    workingFolder: process.cwd(),
    platform: process.platform,
    modelHub: modelHubOf(process.env),
    clock: systemClock,
    log: (line) => mirrorToConsole(stdio, '[startup]', startup.write(line)),
    submitLog: (line) => mirrorToConsole(stdio, '[submit]', capture.write(line)),
    schemaLog: createLog('capture', { prefix: '[schema] ' }).write,
    print: (line) => mirrorToConsole(stdio, line),
    stdio,
    clearOldLogs,
    block: (ms) => void Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms),
    onUncaught: (handle) => void process.on('uncaughtException', handle),
    onRejection: (handle) => void process.on('unhandledRejection', handle),
  };
}

export function runFolders(life: Pick<Lifecycle, 'folder'>) {
  const userData = life.folder('userData');
  return {
    app: life.folder('app'),
    resources: path.join(life.folder('resources'), 'resources'),
    documents: life.folder('documents'),
    temp: life.folder('temp'),
    userData,
    working: path.join(userData, 'working'),
    branding: path.join(userData, 'branding'),
  };
}
