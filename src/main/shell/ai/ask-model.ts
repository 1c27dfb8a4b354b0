// The one way to ask the AI model. What it says when it declines, or until it is cut off, never passes for an answer.

import { codedError, errorCode } from '../../../shared/errors.ts';
import { fieldsOf, type PlainRecord, textOr } from '../../../shared/plain.ts';
import type { AiClient, CallOptions } from './ai-client.ts';
import { type ContentBlock, type MessageRequest, responseText, SOP_MODEL, thinkingOffFor } from './ai-messages.ts';
import { jsonValueIn } from './json-value.ts';

export type Asker = Pick<AiClient, 'messages'>;

type NoAnswer = 'EAIREFUSAL' | 'EAIOVERFLOW' | 'EAIREPLY';

const NO_ANSWER: Readonly<Record<NoAnswer, string>> = Object.freeze({
  EAIREFUSAL: 'The AI declined to answer this.',
  EAIOVERFLOW: 'The AI’s answer was too long and was cut off.',
  EAIREPLY: 'The AI returned an empty response. Please try again.',
});

export interface ModelQuestion extends CallOptions {
  content: string | ContentBlock[];
  maxTokens: number;
  system?: string;
  model?: string;
  outputConfig?: PlainRecord;
  /** What was said before. */
  talk?: MessageRequest['messages'];
  /** What the user reads in place of the general sentences. */
  sentences?: Partial<Record<NoAnswer, string>>;
}

/** The model was reached, and declined, was cut off or wrote nothing of use. */
export const isNoAnswer = (error: unknown): boolean => Object.hasOwn(NO_ANSWER, errorCode(error) ?? '');

/** Fails with one of the codes above, or as the client does. */
export async function askModel({ messages }: Asker, question: ModelQuestion): Promise<string> {
  const { content, maxTokens, system, model = SOP_MODEL, outputConfig, talk = [], sentences, ...options } = question;
  const request: MessageRequest = {
    model,
    thinking: thinkingOffFor(model),
    max_tokens: maxTokens,
    system,
    messages: [...talk, { role: 'user', content }],
    output_config: outputConfig,
  };
  const reply = await messages.create(request, options);
  const fail = (code: NoAnswer) => codedError(code, sentences?.[code] ?? NO_ANSWER[code]);
  if (reply.stop_reason === 'refusal') throw fail('EAIREFUSAL');
  if (reply.stop_reason === 'max_tokens') throw fail('EAIOVERFLOW');
  const text = responseText(reply);
  if (text.trim() === '') throw fail('EAIREPLY');
  return text;
}

/** Milliseconds: whatever waits for such a text can do without it. */
const PATIENCE = 3000;
const TEXT_FORM = 'Reply with valid JSON alone: {"text": "…"}. When you can’t or won’t write it, the text is empty.';

/**
 * Asks for a text that people read as it is. It stands in a record: many servers send a refusal as an ordinary answer,
 * and that one is prose.
 */
export async function askForText(client: Asker, question: ModelQuestion & { content: string }): Promise<string> {
  const content = `${question.content}\n\n${TEXT_FORM}`;
  const answer = await askModel(client, { patience: PATIENCE, ...question, content });
  const text = textOr(fieldsOf(jsonValueIn(answer)).text).trim();
  if (text === '') throw codedError('EAIREPLY', question.sentences?.EAIREPLY ?? NO_ANSWER.EAIREPLY);
  return text;
}
