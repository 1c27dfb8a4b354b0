// What is said to the AI model and what it answers.

import { fieldsOf, listOf, type PlainRecord, textOr } from '../../../shared/plain.ts';

const FAST_MODEL = 'claude-haiku-5-5';

export const SOP_MODEL = FAST_MODEL;
export const CHANGELOG_MODEL = FAST_MODEL;
export const DEFAULT_MODEL = FAST_MODEL;
export const HAIKU_MODEL = FAST_MODEL;

export type ContentBlock =
  { type: 'text'; text: string } | { type: 'image'; source: { type: 'base64'; media_type: string; data: string } };

export interface MessageRequest {
  model: string;
  max_tokens: number;
  system?: string;
  messages: { role: 'user' | 'assistant'; content: string | ContentBlock[] }[];
  thinking?: { type: 'disabled' };
  output_config?: PlainRecord;
}

export interface MessageReply {
  /** Read it with `responseText`. */
  content: unknown;
  /** "max_tokens" when the answer was cut, "refusal" when the model declined. */
  stop_reason: string | null;
  usage: PlainRecord;
}

/** The value of `thinking` that switches extended thinking off, for the models that take one. */
export const thinkingOffFor = (model: string): MessageRequest['thinking'] =>
  model === FAST_MODEL ? { type: 'disabled' } : undefined;

export function responseText({ content }: Pick<MessageReply, 'content'>): string {
  if (typeof content === 'string') return content;
  return listOf(content)
    .map((block) => fieldsOf(block))
    .map(({ type = 'text', text }) => (type === 'text' ? textOr(text) : ''))
    .join('');
}
