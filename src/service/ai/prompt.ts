// What a rule is given and what it answers.

import { fieldsOf, listOf, type PlainRecord, textOr } from '../../shared/plain.ts';
import { WRITTEN_BY_RULE } from '../../shared/prompt-kinds.ts';

/** A request without its pictures. */
export interface Prompt {
  system: string;
  /** The text blocks of the user's first message, in order. */
  blocks: string[];
  /** The same, joined by line breaks. */
  text: string;
}

/** What the model would have written, or one sentence on why only a model can. */
export type Written = { text: string } | { refused: string };

/** The same prompt always gets the same answer: a rule knows no clock and no chance. */
export type Rule = (prompt: Prompt) => Written;

export const asJson = (value: unknown): Written => ({ text: JSON.stringify(value) });

function textsOf(content: unknown): string[] {
  if (typeof content === 'string') return [content];
  const blocks = listOf(content).map((block) => fieldsOf(block));
  return blocks.filter(({ type }) => type === 'text').map(({ text }) => textOr(text));
}

export function readPrompt({ system, messages }: PlainRecord): Prompt {
  const first = listOf(messages).find((message) => fieldsOf(message).role === 'user');
  const blocks = textsOf(fieldsOf(first).content);
  return { system: textsOf(system).join('\n'), blocks, text: blocks.join('\n') };
}

/** The rest of the first line that begins with the mark. */
export function lineAfter(mark: string, text: string): string {
  const line = text.split('\n').find((candidate) => candidate.startsWith(mark));
  return line?.slice(mark.length).trim() ?? '';
}

const TITLE_WORDS = 8;

/** A title for want of a better. */
export const firstWords = (text = '') =>
  text
    .trim()
    .split(/\s+/, TITLE_WORDS)
    .join(' ')
    .slice(0, 80)
    .replace(/[.,:;!?]+$/, '');

/** A whole SOP, with the warning that no model has written it. */
export function wholeSop(fields: PlainRecord & { warnings?: string[] }): PlainRecord {
  return { overview: '', tags: [], ...fields, warnings: [WRITTEN_BY_RULE, ...(fields.warnings ?? [])] };
}
