// Finds the JSON value in a model's reply, which may stand in a code fence or between sentences.

import { codedError } from '../../../shared/errors.ts';
import { parseJson } from '../../../shared/plain.ts';

const FENCE = '```';
const NO_VALUE =
  'The AI could not turn this into steps. Add a short sentence describing the task (a bare link or email on its own is not enough).';

function withoutFence(text: string): string {
  if (!text.startsWith(FENCE)) return text;
  const lines = text.split('\n').slice(1);
  return (lines.at(-1)?.trim().startsWith(FENCE) ? lines.slice(0, -1) : lines).join('\n');
}

function firstFencedBlock(text: string): string {
  const [, block = '', after] = text.split(FENCE, 3);
  return after === undefined ? '' : block.replace(/^json/i, '');
}

/** From the first opening bracket to the one that closes it; brackets inside strings don't count. */
function balancedSlice(text: string, open: string, close: string): string {
  const start = text.indexOf(open);
  let depth = 0;
  let inString = false;
  for (let at = start; at >= 0 && at < text.length; at++) {
    const sign = text[at];
    if (sign === '"') inString = !inString;
    else if (inString) at += sign === '\\' ? 1 : 0;
    else if (sign === open) depth++;
    else if (sign === close && --depth === 0) return text.slice(start, at + 1);
  }
  return '';
}

function* candidatesIn(text: string): Generator<string> {
  yield withoutFence(text);
  yield text;
  yield firstFencedBlock(text);
  const listFirst = /[[{]/.exec(text)?.[0] === '[';
  yield listFirst ? balancedSlice(text, '[', ']') : balancedSlice(text, '{', '}');
  yield listFirst ? balancedSlice(text, '{', '}') : balancedSlice(text, '[', ']');
}

/** Fails with a sentence for the user. */
export function extractJsonValue(raw: string | null | undefined): unknown {
  if (raw === null || raw === undefined) {
    throw codedError('EAIREPLY', 'The AI returned an empty response. Please try again.');
  }
  for (const candidate of candidatesIn(raw.trim())) {
    const value = parseJson(candidate.trim());
    if (value !== undefined) return value;
  }
  throw codedError('EAIREPLY', NO_VALUE);
}
