// Finds the JSON value in a model's reply, which may stand in a code fence or between sentences.

import { codedError } from '../../../shared/errors.ts';
import { parseJson } from '../../../shared/plain.ts';

const FENCE = '```';
const NO_VALUE =
  'The AI could not turn this into steps. Add a short sentence describing the task (a bare link or email on its own is not enough).';
const CUT_OFF = 'The AI’s answer was cut off. Please try again.';
/** A value begins; in prose, brackets stand around words. */
const VALUE = /[[{]\s*["{[]/;

function withoutFence(text: string): string {
  if (!text.startsWith(FENCE)) return text;
  const lines = text.split('\n').slice(1);
  return (lines.at(-1)?.trim().startsWith(FENCE) ? lines.slice(0, -1) : lines).join('\n');
}

function firstFencedBlock(text: string): string {
  const [, block = '', after] = text.split(FENCE, 3);
  return after === undefined ? '' : block.replace(/^json/i, '');
}

const CLOSING: Record<string, string> = { '{': '}', '[': ']' };

/** Where the bracket at `start` is closed; -1 when it never is. Brackets inside strings don't count. */
function endOfBracket(text: string, start: number): number {
  const open: string[] = [];
  let inString = false;
  for (let at = start; at < text.length; at++) {
    const sign = text[at] ?? '';
    if (sign === '"') inString = !inString;
    else if (inString) at += sign === '\\' ? 1 : 0;
    else if (CLOSING[sign]) open.push(CLOSING[sign]);
    else if (sign === open.at(-1) && open.pop() && open.length === 0) return at + 1;
  }
  return -1;
}

/** The longest value that stands between brackets. Prose may hold brackets too; a value that was cut off is none. */
function longestValueIn(text: string): string {
  let longest = '';
  for (let start = text.search(/[[{]/); start >= 0; ) {
    const end = endOfBracket(text, start);
    if (end === -1 && text.slice(start, start + 100).search(VALUE) === 0) break;
    const slice = text.slice(start, end);
    const isValue = end !== -1 && parseJson(slice) !== undefined;
    if (isValue && slice.length > longest.length) longest = slice;
    const from = isValue ? end : start + 1;
    const next = text.slice(from).search(/[[{]/);
    start = next === -1 ? -1 : from + next;
  }
  return longest;
}

function* candidatesIn(text: string): Generator<string> {
  yield withoutFence(text);
  yield text;
  yield firstFencedBlock(text);
  yield longestValueIn(text);
}

/** Undefined when the reply holds none. */
export function jsonValueIn(reply: string): unknown {
  for (const candidate of candidatesIn(reply.trim())) {
    const value = parseJson(candidate.trim());
    if (value !== undefined) return value;
  }
  return undefined;
}

/** Fails with a sentence for the user. */
export function extractJsonValue(raw: string | null | undefined): unknown {
  if (raw === null || raw === undefined) {
    throw codedError('EAIREPLY', 'The AI returned an empty response. Please try again.');
  }
  const value = jsonValueIn(raw);
  if (value !== undefined) return value;
  // Not every server tells why an answer ends.
  const start = raw.search(VALUE);
  throw codedError('EAIREPLY', start >= 0 && endOfBracket(raw, start) === -1 ? CUT_OFF : NO_VALUE);
}
