/*
 * Drives the AI endpoint from a client through the service to a scripted model that plays the real
 * one. The model starts first, because its setting is what gives the service a key and an address;
 * a service started without one has no key. The tests then look from both ends: at what the client
 * gets back, and at what the model recorded in `requests`. The last test needs no server and
 * checks how the setting is read from the environment.
 */
import { expect, test } from 'vitest';
import { startAiClient } from '../../../test/support/ai-client.ts';
import { type ModelReply, says, startScriptedModel } from '../../../test/support/scripted-model.ts';
import { describeModel, takeModelSetting } from './model.ts';

/**
 * The model name differs from the “chosen” one below, so the swap can be seen, and “Private” is
 * the word that the logs are searched for.
 */
const REQUEST = { model: 'asked-for', max_tokens: 9, messages: [{ role: 'user' as const, content: 'Private words' }] };
const ONCE = { patience: 0 };

test('with a key the body goes on to the model, and nothing of the user', async () => {
  const model = await startScriptedModel(() => says('Hello'));
  const { client, service } = await startAiClient({ ...model.setting, name: 'chosen' });
  const reply = await client.messages.create(REQUEST, { kind: 'overview', headers: { 'X-Ostrel-Org': 'org' } });
  expect(reply.content).toEqual([{ type: 'text', text: 'Hello' }]);

  // The default is evaluated only if the model got no request, and then fails the test at once.
  const [{ headers, body } = expect.unreachable()] = model.requests;
  expect(body).toEqual({ ...REQUEST, model: 'chosen' });
  expect(headers).toMatchObject({ 'x-api-key': model.setting.key, 'anthropic-version': '2023-06-01' });
  expect(Object.keys(headers).filter((name) => /authorization|ostrel/.test(name))).toEqual([]);
  expect([...service.logged, ...service.printed].join()).not.toMatch(/secret-key|Private/);
});

// Each row has the model’s reply and what the caller gets. 400 and 529 keep their status and a
// refused key turns from 401 into 403. The last two become 502: a success whose body is no record,
// and a redirect, which makes `fetch` throw.
test.each<[string, ModelReply, { status: number; message: RegExp }]>([
  ['a refused key', { status: 401, body: { error: 'bad the-secret-key' } }, { status: 403, message: /refused this/ }],
  [
    'a quoted key',
    { status: 400, body: { error: 'the-secret-key?' } },
    { status: 400, message: /did not accept this/ },
  ],
  ['an overload', { status: 529, body: { error: { message: 'Overloaded' } } }, { status: 529, message: /just now/ }],
  ['a success without a record', { body: 'text' }, { status: 502, message: /couldn’t be read/ }],
  ['a redirect', { status: 307, headers: { location: '/elsewhere' }, body: {} }, { status: 502, message: /reached/ }],
])('%s comes back as a failure, and asks nobody to sign in', async (_, reply, { status, message }) => {
  const model = await startScriptedModel(() => reply);
  const { client, events } = await startAiClient(model.setting);
  const error = await client.messages.create(REQUEST, ONCE).catch((failure) => failure);
  expect(error.status).toBe(status);
  expect(error.message).toMatch(message);
  // No event means that no sign-in was asked for, and one request means that the failure wasn’t
  // tried again.
  expect([events, model.requests.length]).toEqual([[], 1]);
});

test('the model’s own pause is passed on, and a user gets sixty requests a minute', async () => {
  const model = await startScriptedModel(() => ({ status: 429, headers: { 'retry-after': '7' }, body: {} }));
  const { client } = await startAiClient(model.setting);
  const ask = () => client.messages.create(REQUEST, ONCE).catch((failure) => failure);
  expect((await ask()).headers.get('retry-after')).toBe('7');
  // One request went before these 59, which makes sixty. The next is refused by the service
  // itself, so the model’s count stays at 60. Requests that the model turned down count as well.
  await Promise.all(Array.from({ length: 59 }, ask));
  expect((await ask()).message).toMatch(/^Too many requests/);
  expect(model.requests).toHaveLength(60);
});

test('the model is left alone once the caller has hung up', async () => {
  const model = await startScriptedModel(() => new Promise(() => {}));
  const { client } = await startAiClient(model.setting);
  const caller = new AbortController();
  const asking = client.messages.create(REQUEST, { signal: caller.signal });
  // Waits until the model has the request. Hanging up sooner could end it before the model was
  // asked at all.
  await expect.poll(() => model.requests.length).toBe(1);
  caller.abort();
  await expect(asking).rejects.toThrow();
  await model.requests[0]?.closed;
});

// “constructor” is a name that every plain object inherits, so looking it up directly in the rules
// would find something. Only the rules’ own entries may match.
test.each([undefined, 'constructor'])('without a key the kind %s is refused', async (kind) => {
  const { client } = await startAiClient();
  const asking = client.messages.create(REQUEST, { headers: kind ? { 'X-Ostrel-Prompt': kind } : {} });
  await expect(asking).rejects.toMatchObject({ status: 400, message: expect.stringContaining('no AI key') });
});

test('the key leaves the environment, and the start line names only the host', () => {
  const env = { OSTREL_AI_KEY: 'k3y', OSTREL_AI_URL: 'https://user:pw@models.example/x' };
  expect(describeModel(takeModelSetting(env))).toMatch(/ https:\/\/models\.example\.$/);
  expect(env).not.toHaveProperty('OSTREL_AI_KEY');
  // The first call deleted the key from `env`, so the second finds none and the line tells of
  // writing by rule.
  expect(describeModel(takeModelSetting(env))).toContain('by rule');
});
