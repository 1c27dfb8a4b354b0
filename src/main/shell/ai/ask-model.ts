// The one way to ask the AI model. What it says when it declines, or until it is cut off, never passes for an answer.

import { codedError, errorCode } from '../../../shared/errors.ts';
import type { PlainRecord } from '../../../shared/plain.ts';
import type { AiClient, CallOptions } from './ai-client.ts';
import { type ContentBlock, type MessageRequest, responseText, SOP_MODEL, thinkingOffFor } from './ai-messages.ts';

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
  /** The answer is shown as it is, so code fences and the blanks around it go. */
  isProse?: boolean;
  /** What the user reads in place of the general sentences. */
  sentences?: Partial<Record<NoAnswer, string>>;
}

/** The model was reached, and declined, was cut off or wrote nothing of use. */
export const isNoAnswer = (error: unknown): boolean => Object.hasOwn(NO_ANSWER, errorCode(error) ?? '');

/** Fails with one of the codes above, or as the client does. */
export async function askModel({ messages }: Asker, question: ModelQuestion): Promise<string> {
  const {
    content,
    maxTokens,
    system,
    model = SOP_MODEL,
    outputConfig,
    talk = [],
    isProse,
    sentences,
    ...options
  } = question;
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
  const text = isProse ? responseText(reply, ' ').replace(/```[a-z]*/gi, '') : responseText(reply);
  if (text.trim() === '') throw fail('EAIREPLY');
  return isProse ? text.trim() : text;
}
