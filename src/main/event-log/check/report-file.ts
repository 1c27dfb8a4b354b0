// The outcome of each check, as lines of JSON in the user-data folder. Only numbers and plain tokens get in:
// an id comes from a file that anybody may have written, and could be a title or a path.

import type { PlainRecord } from '../../../shared/plain.ts';
import { appendLine, type LogLimits, MAX_BYTES } from '../../kit/log-append.ts';
import { fileOfRoot } from '../root-key.ts';
import type { Comparison } from './disagreement.ts';

export const STATE_DIRNAME = 'engine-disagreements';

const TOKEN = /^[A-Za-z0-9._:+-]+$/;
const MAX_TOKEN = 128;
const MAX_REPORT = 2 ** 20;

interface Place {
  stateDir: string;
  root: string;
}

export const logPath = (stateDir: string, root: string): string => fileOfRoot(stateDir, root, '.jsonl');

function harmless(value: unknown): unknown {
  if (typeof value === 'string' && TOKEN.test(value)) return value.slice(0, MAX_TOKEN);
  return value === undefined || value === null || typeof value === 'boolean' || Number.isFinite(value)
    ? value
    : '(left out)';
}

const only = (fields: object) =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, harmless(value)]));

interface Job extends Place {
  report: Comparison;
  /** The block before holds the same disagreements. Repeated after every change, they would soon push out all others. */
  isKnown?: boolean;
  context?: PlainRecord;
  limits?: LogLimits;
}

/** One block in one write: a header, and as many disagreements as fit. False when it could not be written. */
export function appendReport(job: Job) {
  const { stateDir, root, isKnown, context = {}, limits = {} } = job;
  const { lines, ...totals } = job.report;
  const at = new Date().toISOString();
  let room = isKnown ? 0 : Math.min(MAX_REPORT, (limits.max ?? MAX_BYTES) / 2);
  const fitting: string[] = [];
  for (const line of lines) {
    const text = JSON.stringify({ kind: 'disagreement', at, ...only(line) });
    room -= text.length + 1;
    if (room < 0) break;
    fitting.push(text);
  }
  const lines_left_out = lines.length - fitting.length || undefined;
  const block = [JSON.stringify({ kind: 'comparison', at, ...totals, ...only(context), lines_left_out }), ...fitting];
  const file = logPath(stateDir, root);
  return appendLine(file, `${block.join('\n')}\n`, { ...limits, maxLine: Number.POSITIVE_INFINITY });
}
