// Summaries of private inputs for a log: counts and lengths in place of paths, links and texts.

import { counted } from '../../shared/counted.ts';
import { fieldsOf, textOr } from '../../shared/plain.ts';

/**
 * The first match wins, so the order matters: a link that ends in .ostrel counts as a link. The
 * last pattern matches any text, so each argument finds a kind.
 */
const ARGUMENT_KINDS: [name: string, test: RegExp][] = [
  ['link', /^[a-z][a-z0-9+.-]+:\/\//i],
  ['flag', /^-/],
  ['SOP file', /\.ostrel$/i],
  ['Process file', /\.osproc$/i],
  ['other', /^/],
];

export function describeArgv(args: readonly string[]): string {
  const byKind = Map.groupBy(args, (arg) => ARGUMENT_KINDS.find(([, test]) => test.test(arg))?.[0]);
  // Walking the table, not the groups, gives the kinds a fixed order whatever the order of the
  // arguments.
  const kinds = ARGUMENT_KINDS.flatMap(([name]) => {
    const count = byKind.get(name)?.length;
    return count ? [counted(count, name)] : [];
  });
  return counted(args.length, 'argument') + (kinds.length > 0 ? `: ${kinds.join(', ')}` : '');
}

export const helperLength = (text: string): string => counted(text.length, 'character');

/**
 * Passes on only an integer code, a code shaped like ENOENT or a signal shaped like SIGTERM. Any
 * other code becomes "no exit code", and of the message only the length is told.
 */
export function helperError(error: unknown): string {
  const { code, signal, message } = fieldsOf(error);
  const systemCode = /^E[A-Z0-9_]+$/.test(textOr(code)) ? code : 'no exit code';
  const words = [Number.isInteger(code) ? `exit code ${code}` : systemCode];
  if (/^SIG[A-Z0-9]+$/.test(textOr(signal))) words.push(signal);
  return [...words, helperLength(textOr(message))].join(', ');
}
