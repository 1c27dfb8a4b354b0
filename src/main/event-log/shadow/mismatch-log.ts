// Where the engine and the program differed: the rule, the kind of difference and a salted hash of the arguments.
// The arguments themselves are what people wrote, and never get here. The salt does not leave this computer.

import { hash, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { appendLine } from '../../kit/log-append.ts';

const LIMITS = Object.freeze({ perRulePerHour: 10, perDay: 100, bytes: 512 * 1024, depth: 64 });

/** A category may come from the engine, which has seen the documents. */
const PLAIN_WORD = /^[A-Za-z0-9._:+-]{1,64}$/;

const encodeText = (text: string) =>
  text.isWellFormed() ? text : { u: Array.from({ length: text.length }, (_, at) => text.charCodeAt(at)) };

/** Keeps apart what JSON would not. */
export function encode(value: unknown, depth = 0): unknown {
  if (depth > LIMITS.depth) throw new RangeError('nested too deeply');
  if (value === null || typeof value === 'boolean') return value;
  if (value === undefined) return { z: 0 };
  if (typeof value === 'number') return { n: Object.is(value, -0) ? '-0' : String(value) };
  if (typeof value === 'string') return encodeText(value);
  if (value instanceof Uint8Array) return { b: Buffer.from(value).toString('hex') };
  if (Array.isArray(value)) return { a: Array.from(value, (item) => encode(item, depth + 1)) };
  if (typeof value !== 'object') return { x: typeof value };
  return { o: Object.entries(value).map(([key, member]) => [encodeText(key), encode(member, depth + 1)]) };
}

function orNull<T>(work: () => T): T | null {
  try {
    return work();
  } catch {
    return null;
  }
}

function saltIn(folder: string): string {
  const file = path.join(folder, 'salt');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const stored = orNull(() => readFileSync(file, 'utf8').trim()) ?? '';
  if (/^[0-9a-f]{64}$/.test(stored)) return stored;
  const salt = randomBytes(32).toString('hex');
  rmSync(file, { force: true });
  writeFileSync(file, salt, { mode: 0o600, flag: 'wx' });
  return salt;
}

/** Null when the folder cannot be set up: mismatches are then only counted. */
export function openMismatchLog(folder: string, now: () => number) {
  const salt = orNull(() => saltIn(folder));
  if (salt === null) return null;
  let hour = { name: '', lines: new Map<string, number>() };
  let day = { name: '', lines: 0 };

  return function writeLog(rule: string, category: string, args: unknown[]): void {
    const time = new Date(now()).toISOString();
    if (hour.name !== time.slice(0, 13)) hour = { name: time.slice(0, 13), lines: new Map() };
    if (day.name !== time.slice(0, 10)) day = { name: time.slice(0, 10), lines: 0 };
    const ofRule = hour.lines.get(rule) ?? 0;
    if (ofRule >= LIMITS.perRulePerHour || day.lines >= LIMITS.perDay) return;
    hour.lines.set(rule, ofRule + 1);
    day.lines++;

    const h = orNull(() => hash('sha256', `${salt}\0${rule}\0${JSON.stringify(encode(args))}`).slice(0, 16));
    const cat = PLAIN_WORD.test(category) ? category : '(left out)';
    const line = JSON.stringify({ t: `${hour.name}:00Z`, rule, cat, h: h ?? 'unhashable' });
    appendLine(path.join(folder, 'mismatches.jsonl'), `${line}\n`, { max: LIMITS.bytes, keep: 1 });
  };
}
