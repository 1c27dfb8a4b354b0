// Takes the first JSON object out of a model's reply: strictly, or else forgiving a comma too many and a stray quote.

import { isRecord, type PlainRecord, parseJson } from '../../../../shared/plain.ts';
import { extractJsonValue } from '../../../shell/ai/json-value.ts';

/** No reply that is asked for is half as deep, and the reader must not run out of stack. */
const MAX_DEPTH = 64;
const WORD = /^(?:true|false|null|-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][+-]?\d+)?)/;

/** The position of the quote that closes the one at `start`, or -1. */
function stringEnd(text: string, start: number): number {
  for (let at = start + 1; at < text.length; at += text[at] === '\\' ? 2 : 1) if (text[at] === '"') return at;
  return -1;
}

/** The position of the "}" that closes the "{" at `start`, or -1. */
export function matchBrace(text: string, start: number): number {
  let depth = 0;
  for (let at = start; at < text.length; at++) {
    const sign = text[at];
    if (sign === '"') at = stringEnd(text, at);
    else if (sign === '{' || sign === '[') depth++;
    else if ((sign === '}' || sign === ']') && --depth === 0) return sign === '}' ? at : -1;
    if (at < 0) break;
  }
  return -1;
}

/** Reads one value from `start`; throws where it cannot. */
export function tolerantParse(text: string, start = 0): unknown {
  let at = start;

  function fail(): never {
    throw new SyntaxError(`unreadable at ${at}`);
  }

  function next(): string {
    while (/\s/.test(text.charAt(at))) at++;
    return text.charAt(at);
  }

  function takes(sign: string): boolean {
    const isThere = next() === sign;
    if (isThere) at++;
    return isThere;
  }

  function quoted(): unknown {
    const end = stringEnd(text, at);
    const value = end < 0 ? undefined : parseJson(text.slice(at, end + 1));
    if (value !== undefined) at = end + 1;
    return value;
  }

  /** Null for a stray quote, which is passed over. */
  function memberName(): string | null {
    if (next() !== '"') fail();
    const quote = at;
    const name = quoted();
    if (typeof name === 'string' && takes(':')) return name;
    at = quote + 1;
    return null;
  }

  function object(depth: number): PlainRecord {
    const members: [string, unknown][] = [];
    while (!takes('}')) {
      const name = memberName();
      if (name === null) continue;
      members.push([name, value(depth)]);
      if (takes(',') || next() === '}') continue;
      if (!takes('"') || next() !== '}') fail();
    }
    return Object.fromEntries(members);
  }

  function list(depth: number): unknown[] {
    const items: unknown[] = [];
    while (!takes(']')) {
      items.push(value(depth));
      if (!takes(',') && next() !== ']') fail();
    }
    return items;
  }

  function value(depth: number): unknown {
    if (depth > MAX_DEPTH) fail();
    if (takes('{')) return object(depth + 1);
    if (takes('[')) return list(depth + 1);
    if (next() === '"') return quoted() ?? fail();
    const [word] = WORD.exec(text.slice(at, at + 64)) ?? fail();
    at += word.length;
    return JSON.parse(word);
  }

  return value(0);
}

function forgivingly(text: string, start: number): unknown {
  try {
    return tolerantParse(text, start);
  } catch {
    return undefined;
  }
}

/** As `parseJsonObject`; but some models give a bare list in place of the object that was to hold it. */
export function parseJsonReply(text: string): unknown {
  try {
    return extractJsonValue(text);
  } catch {
    return parseJsonObject(text);
  }
}

/** Never throws. A reply that was cut off has no object, even when a whole one stands inside the cut one. */
export function parseJsonObject(text: string): PlainRecord | null {
  for (let start = text.indexOf('{'); start >= 0; ) {
    const end = matchBrace(text, start);
    const value = (end < 0 ? undefined : parseJson(text.slice(start, end + 1))) ?? forgivingly(text, start);
    if (isRecord(value)) return value;
    start = end < 0 ? -1 : text.indexOf('{', end + 1);
  }
  return null;
}
