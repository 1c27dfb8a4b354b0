/*
 * Checks `askModel` and `askForText` against a client that keeps each request and answers with a
 * fixed text and stop reason. The tests cover the request that goes out, the text that comes back,
 * and the error codes that take the place of an unusable answer.
 */
import { expect, test } from 'vitest';
import type { MessageRequest } from './ai-messages.ts';
import { askForText, askModel } from './ask-model.ts';

function modelSaying(text: string, stop_reason = 'end_turn') {
  const requests: MessageRequest[] = [];
  async function create(request: MessageRequest) {
    requests.push(request);
    // The second block has no type, so `responseText` takes it as text; being empty, it adds
    // nothing to the answer.
    return { content: [{ type: 'text', text }, { text: '' }], stop_reason, usage: {} };
  }
  return { requests, client: { messages: { create } } };
}

test('a question follows the talk before it', async () => {
  const { client, requests } = modelSaying('Close it.');
  const talk = [{ role: 'user' as const, content: 'Hello' }];
  expect(await askModel(client, { talk, content: 'How?', maxTokens: 9 })).toBe('Close it.');
  expect(requests).toMatchObject([{ max_tokens: 9, messages: [...talk, { role: 'user', content: 'How?' }] }]);
});

test('a text for people is told from a refusal that comes as an ordinary answer', async () => {
  const ask = (answer: string) => askForText(modelSaying(answer).client, { content: 'How?', maxTokens: 9 });
  expect(await ask('```json\n{"text": " Close it. "}\n```')).toBe('Close it.');
  // Prose holds no JSON value, so no `text` field is found, although the stop reason is an
  // ordinary one.
  await expect(ask('I’m sorry, I can’t help with that.')).rejects.toMatchObject({ code: 'EAIREPLY' });
  await expect(ask('{"text": ""}')).rejects.toMatchObject({ code: 'EAIREPLY' });
});

test.each([
  ['refusal', 'EAIREFUSAL', 'Not this one.'],
  ['max_tokens', 'EAIOVERFLOW', 'The AI’s answer was too long and was cut off.'],
])('what was said before a stop by "%s" is no answer', async (reason, code, message) => {
  // The text isn't empty, so only the stop reason can make the call fail.
  const { client } = modelSaying('I can’t help with that.', reason);
  const asked = askModel(client, { content: 'How?', maxTokens: 9, sentences: { EAIREFUSAL: 'Not this one.' } });
  await expect(asked).rejects.toMatchObject({ code, message });
});
