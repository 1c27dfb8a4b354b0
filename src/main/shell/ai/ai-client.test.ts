/*
 * Runs the AI client against scripted answers instead of a network, and checks what it sends, how
 * often it tries and which events reach the page. `clientOver` puts fakes in place of the gate,
 * the clock and fetch. The fake fetch records each request and picks the answer by how many have
 * been made, so several calls in one test work through the same list.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { hastyClock } from '../../../../test/support/fake-clock.ts';
import { fakeGate } from '../../../../test/support/fake-gate.ts';
import { pinActiveOrg } from '../../gate/org-pin.ts';
import { type CallOptions, createAiClient } from './ai-client.ts';
import { type MessageRequest, responseText, SOP_MODEL } from './ai-messages.ts';

const REQUEST: MessageRequest = { model: SOP_MODEL, max_tokens: 10, messages: [{ role: 'user', content: 'Hello' }] };
/**
 * The thinking block must be left out of the text, while the block without a type still counts:
 * together they read 'Hi there'.
 */
const REPLY = {
  content: [{ type: 'text', text: 'Hi' }, { type: 'thinking', text: '…' }, { text: ' there' }],
  stop_reason: 'end_turn',
};

/**
 * A function, because the body of a Response can be read only once and an answer may be given many
 * times.
 */
type Answer = () => Response | Promise<Response>;
const good: Answer = () => Response.json(REPLY);
const status =
  (code: number, headers = {}): Answer =>
  () =>
    Response.json({ error: `It is ${code}.` }, { status: code, headers });
const unplugged: Answer = () => {
  throw new TypeError('fetch failed');
};

/**
 * Outlasts the 10 ms time-out used below. The fake fetch does not heed the signal, so this has to
 * fail by itself; by then the time-out has struck, and the code is EAITIMEOUT instead of
 * EAIOFFLINE.
 */
const late: Answer = () => sleep(20).then(unplugged);

/** The last answer is given again and again. */
function clientOver(answers: Answer[], orgId: string | null = null) {
  const { send, events } = fakeGate();
  const requests: Request[] = [];
  const clock = hastyClock();
  const client = createAiClient({
    send,
    clock,
    serviceAddress: () => 'https://service.example',
    activeOrg: () => orgId,
    async fetch(url, options) {
      requests.push(new Request(url, options));
      return (answers[requests.length - 1] ?? answers.at(-1) ?? good)();
    },
  });
  const headers = () => ['authorization', 'x-ostrel-org'].map((name) => requests.at(-1)?.headers.get(name));
  return {
    client,
    events,
    requests,
    clock,
    headers,
    ask: (options?: CallOptions) => client.messages.create(REQUEST, options),
  };
}

test('a request goes to the service in the name of the user and the organisation', async () => {
  const { client, ask, requests, headers } = clientOver([good], 'acme-1');
  client.setToken('secret');
  expect(responseText(await ask())).toBe('Hi there');
  expect(requests[0]).toMatchObject({ url: 'https://service.example/v1/messages', method: 'POST', redirect: 'error' });
  expect(await requests[0]?.json()).toEqual(REQUEST);
  expect(headers()).toEqual(['Bearer secret', 'acme-1']);

  // Headers of the call are set last and replace the client's own; the organisation stays.
  await ask({ headers: { authorization: 'Bearer other' } });
  expect(headers()).toEqual(['Bearer other', 'acme-1']);
});

// The active 'acme' would be a valid name, so a header would show up if the pin were ignored.
test.each([null, 'has_underscore', 'x'.repeat(65)])('pinned to %j, it names no organisation', async (pinned) => {
  const { ask, headers } = clientOver([good], 'acme');
  await pinActiveOrg(() => pinned, ask);
  expect(headers()).toEqual([null, null]);
});

// The pauses are 500, 1000, 2000, 4000 and 8000 ms, then 15,000 each. Status 500 has 20,000 ms:
// five pauses make 15,500, and a sixth would pass the limit, hence 6 tries. The busy ones have
// 240,000 ms: 19 pauses make 225,500, hence 20 tries.
test.each([
  [401, 1, [['auth-required', {}]]],
  [429, 20, [['auth-error', { code: 429 }]]],
  [529, 20, []],
  [500, 6, []],
  [400, 1, []],
])('status %i fails after %i tries and tells the page %j', async (code, tries, expected) => {
  const { ask, events, requests } = clientOver([status(code)]);
  await expect(ask()).rejects.toMatchObject({
    status: code,
    message: `It is ${code}.`,
    error: { error: `It is ${code}.` },
  });
  expect([requests.length, events]).toEqual([tries, expected]);
});

test.each([
  [unplugged, 6, 'EAIOFFLINE', 'couldn’t be reached'],
  [late, 1, 'EAITIMEOUT', 'took too long'],
])('without an answer it says why (%#)', async (answer, tries, code, message) => {
  const { ask, requests } = clientOver([answer]);
  await expect(ask({ timeout: 10 })).rejects.toMatchObject({ code, message: expect.stringContaining(message) });
  expect(requests.length).toBe(tries);
});

// Offline waits 500 ms, the 429 its 60 seconds, and the 529 on the third try 500 × 2² = 2000. In
// the second call an hour exceeds the busy patience of 240,000 ms, so it fails without a pause.
test('a passing failure is tried again for some minutes, after the pauses that the service asks for', async () => {
  const hour = status(429, { 'retry-after': '3600' });
  const { ask, clock, events } = clientOver([unplugged, status(429, { 'retry-after': '60' }), status(529), good, hour]);
  await ask();
  expect(events).toEqual([]);
  await expect(ask()).rejects.toMatchObject({ status: 429 });
  expect(clock.pauses).toEqual([500, 60_000, 2000]);
});

// With a patience of 0 even the first pause of 500 ms is too long, so there is one try.
test('a caller may keep failures to itself and report one of them later', async () => {
  const { client, ask, events, requests } = clientOver([status(429)]);
  const error = await ask({ suppressAuthEvents: true, patience: 0 }).catch((failure) => failure);
  expect([requests.length, events]).toEqual([1, []]);
  client.reportAuthError(error);
  expect(events).toEqual([['auth-error', { code: 429 }]]);
});

test('the refusal of an old token does not send somebody who has just signed in back to the sign-in', async () => {
  const { client, ask, events } = clientOver([status(401)]);
  client.setToken('old');
  // Not awaited: the call runs as far as fetch at once and notes 'old' as its token before the
  // next line replaces it.
  const asked = ask();
  client.setToken('new');
  await expect(asked).rejects.toMatchObject({ status: 401 });
  expect(events).toEqual([]);
});
