// The program's named log files. There are no levels: each area tags its lines with a bracketed word.

import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { appendLine, KEEP, type LogLimits } from './log-append.ts';
import { lstatOrNull } from './path-confine.ts';

/** What a room is handed to write one line. It never throws. */
export type LogLine = (line: string) => void;

export interface Log {
  file: string;
  /** Appends the values as one line and returns the message, so that the caller can mirror it. */
  write(...values: unknown[]): string;
}

const LOG_NAMES = ['capture', 'translate', 'startup'];
const NOT_JSON = ' is not valid JSON';

/** Linux shares its temp folder between users, so each gets a folder that only they can enter. */
function ownTempFolder(platform: NodeJS.Platform): string {
  const uid = process.getuid?.();
  if (platform === 'win32' || uid === undefined) return os.tmpdir();
  const folder = path.join(os.tmpdir(), `ostrel-${uid}`);
  try {
    fs.mkdirSync(folder, { mode: 0o700 });
  } catch {
    // Usually ours from an earlier run; tested below.
  }
  const found = lstatOrNull(folder);
  const ours = found?.isDirectory() && found.uid === uid && (found.mode & 0o077) === 0;
  return ours ? folder : path.join(os.homedir(), '.cache', 'ostrel');
}

export function logFile(name: string, system: { platform?: NodeJS.Platform; home?: string; tmp?: string } = {}) {
  const { platform = process.platform, home = os.homedir() } = system;
  if (platform === 'darwin') return path.join(home, 'Library', 'Logs', 'Ostrel', `${name}.log`);
  return path.join(system.tmp ?? ownTempFolder(platform), `ostrel_${name}.log`);
}

/**
 * A failed JSON read quotes the text it stumbled over, which may be somebody's SOP. The fixed words are
 * searched first: as one regular expression this rule is quadratic on a line full of quotes.
 */
function withoutQuotedJson(message: string): string {
  const pieces = message.split(NOT_JSON);
  let done = '';
  let open = pieces[0] ?? '';
  for (const next of pieces.slice(1)) {
    const firstQuote = open.indexOf('"');
    const lastQuote = open.length - (open.endsWith('"...') ? 4 : 1);
    if (open[lastQuote] === '"' && firstQuote < lastQuote) {
      done += `${open.slice(0, firstQuote).replace(/\.\.\.$/, '')}(text left out)${NOT_JSON}`;
      open = next;
    } else {
      open += NOT_JSON + next;
    }
  }
  return done + open;
}

function messageOf(values: unknown[]): string {
  try {
    const words = values.map((value) => (typeof value === 'object' ? JSON.stringify(value) : String(value)));
    return withoutQuotedJson(words.join(' '));
  } catch {
    return '(not printable)';
  }
}

export function createLog(name: string, options: { prefix?: string; file?: string } & LogLimits = {}): Log {
  const { prefix = '', file = logFile(name), ...limits } = options;
  return {
    file,
    write(...values) {
      const message = messageOf(values);
      appendLine(file, `[${new Date().toISOString()}] ${prefix}${message}\n`, limits);
      return message;
    },
  };
}

/** Deletes, once per user, the logs of releases that wrote more than they should have. */
export function clearOldLogs({
  file = logFile,
  keep = KEEP,
}: {
  file?: (name: string) => string;
  keep?: number;
} = {}): 'done' | 'cleared' | 'kept' {
  const { dir, base } = path.parse(file('capture'));
  const marker = path.join(dir, base.startsWith('ostrel_') ? 'ostrel_old_logs_cleared' : '.old-logs-cleared');
  if (lstatOrNull(marker)) return 'done';

  const endings = ['', ...Array.from({ length: keep }, (_, index) => `.${index + 1}`)];
  try {
    for (const log of LOG_NAMES.flatMap((name) => endings.map((ending) => file(name) + ending))) {
      if (lstatOrNull(log)?.isDirectory() === false) fs.unlinkSync(log);
    }
    fs.mkdirSync(dir, { recursive: true, mode: 0o700 });
    fs.writeFileSync(marker, '1\n', { flag: 'wx', mode: 0o600 });
    return 'cleared';
  } catch {
    return 'kept';
  }
}
