// The AI endpoint. With a key a request goes on to the model; without one it is answered by rule, in the model's form.

import { PROMPT_HEADER } from '../../shared/prompt-kinds.ts';
import { type Answer, type Records, refusal, tooOften, type UserCall } from '../call.ts';
import { askModel } from './model.ts';
import { readPrompt } from './prompt.ts';
import { RULES } from './rule-table.ts';

export function answerMessages({ model, limits }: Records, call: UserCall): Answer | Promise<Answer> {
  if (!model) return answerByRule(call);
  const waitMs = limits.modelRequests.take(call.user.id);
  return waitMs > 0 ? tooOften('requests to the AI model', waitMs) : askModel(model, call);
}

function answerByRule({ body, header }: UserCall): Answer {
  const [, rule] = Object.entries(RULES).find(([kind]) => kind === header(PROMPT_HEADER)) ?? [];
  if (!rule) return refusal(400, 'This needs an AI model, and the Ostrel service has no AI key.');
  const written = rule(readPrompt(body));
  if ('refused' in written) return refusal(400, written.refused);
  const message = {
    type: 'message',
    role: 'assistant',
    model: 'ostrel-rules',
    content: [{ type: 'text', text: written.text }],
    stop_reason: 'end_turn',
    usage: { input_tokens: 0, output_tokens: 0 },
  };
  return { status: 200, body: message };
}
