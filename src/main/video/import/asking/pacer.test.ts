/*
 * Drives the pacer on a fake clock, so that hours of waiting pass at once and send times can be
 * compared exactly. A seeded random load checks the shared limits, a table checks which failures
 * are tried again and after what waits, and the last tests cover replies that cost nothing and
 * requests too large for the budget or the ceiling.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../../test/support/fake-clock.ts';
import { seededDice } from '../../../../../test/support/seeded.ts';
import { codedError } from '../../../../shared/errors.ts';
import { CeilingError } from './failures.ts';
import { createPacer, type PacedCall } from './pacer.ts';

const REPLY = { usage: {} };
const refusal = (status: number, headers = {}) =>
  Object.assign(new Error('No.'), { status, headers: new Headers(headers) });
const callWith = (fields: Partial<PacedCall> = {}): PacedCall => ({
  kind: 'gen',
  estTokens: 1,
  signal: new AbortController().signal,
  onWait() {},
  ...fields,
});

test.each([1, 2, 3])('the limits hold under random arrivals, failures and cancels (seed %i)', async (seed) => {
  const random = seededDice(seed);
  const clock = fakeClock();
  const pacer = createPacer({ clock, log() {} });
  const sends: { t: number; tokens: number }[] = [];
  const flying = { now: 0, most: 0 };

  async function send(tokens: number) {
    sends.push({ t: clock.elapsed(), tokens });
    flying.most = Math.max(flying.most, ++flying.now);
    await clock.sleep(random.below(4000));
    flying.now--;
    // About one send in four fails, with 429 and 500 leading to further tries and 400 ending the
    // call.
    if (random.below(4) === 0) throw refusal([429, 500, 400][random.below(3)] ?? 0);
    return REPLY;
  }

  const requests = Array.from({ length: 80 }, async () => {
    const stopper = new AbortController();
    const estTokens = random.below(3) === 0 ? random.below(140_000) : 500;
    await clock.sleep(random.below(200_000));
    if (random.below(3) === 0) clock.after(random.below(100_000), () => stopper.abort());
    await pacer.session().run(callWith({ estTokens, signal: stopper.signal }), () => send(estTokens));
  });
  // The requests get on only while the clock moves, so both are awaited together. Refused and
  // cancelled calls reject here, which allSettled lets pass.
  await Promise.all([Promise.allSettled(requests), clock.advance(3 * 3600_000)]);

  expect(flying.most).toBe(2);
  // Minutes that begin at a send are enough to check: an overfull minute could be moved to start
  // at its first send and would still hold them all.
  for (const { t: from } of sends) {
    const minute = sends.filter(({ t }) => t >= from && t < from + 60_000);
    expect(minute.length).toBeLessThanOrEqual(8);
    expect(minute.reduce((all, { tokens }) => all + tokens, 0)).toBeLessThanOrEqual(150_000);
  }

  // Both places are still there.
  for (const _ of [1, 2, 3]) void pacer.session().run(callWith(), () => new Promise<typeof REPLY>(() => flying.now++));
  // A place lost to a failure or a cancel would leave fewer than two of these three running.
  await clock.advance(0);
  expect(flying.now).toBe(2);
});

// With random at 0.5 the backoff factor is 0.875, so 2000 ms becomes 1750 and then doubles. A rate
// limit adds 1000 + 2000 to its base: 7 s gives 10000, and 600 s, cut to 120, gives 123000.
// "Friday" falls back to the rest of the clock's minute: 60000 + 3000 at first, then 57000 + 3000.
test.each([
  [refusal(500), [1750, 3500, 7000], '500 No. — still refused after 4 tries'],
  [refusal(400), [], '400 No.'],
  [refusal(401), [], 'your sign-in has ended; sign in again'],
  [refusal(429, { 'retry-after': '7' }), [10_000, 10_000, 10_000], 'the AI rate limit (429 Too many requests)'],
  [refusal(429, { 'retry-after': '600' }), [123_000, 123_000, 123_000], 'the AI rate limit'],
  [refusal(429, { 'retry-after': 'Friday' }), [63_000, 60_000, 60_000], 'the AI rate limit'],
  [codedError('EAIOFFLINE', 'No way.'), [1750, 3500, 7000], 'can’t be reached'],
  [new TypeError('x is not a function'), [], 'x is not a function'],
])('%s: waits of %j', async (error, waits, message) => {
  const clock = fakeClock();
  const told: number[] = [];
  const session = createPacer({ clock, log() {}, random: () => 0.5 }).session();
  const running = session.run(callWith({ onWait: (ms) => told.push(ms) }), () => Promise.reject(error));
  await Promise.all([expect(running).rejects.toThrow(message), clock.advance(600_000)]);
  expect(told).toEqual(waits);
});

// Twenty sends would overrun eight a minute if these replies kept their places in the window.
test('answers that no model gave use up no minute', async () => {
  const clock = fakeClock();
  const session = createPacer({ clock, log() {} }).session();
  for (let n = 0; n < 20; n++) await session.run(callWith(), async () => ({ usage: { input_tokens: 0 } }));
  expect(clock.elapsed()).toBe(0);
});

test('a request above the budget goes alone, and one above the import’s ceiling not at all', async () => {
  const clock = fakeClock();
  const session = createPacer({ clock, log() {} }).session();
  const sentAt: number[] = [];
  const run = (estTokens: number) =>
    session.run(callWith({ estTokens }), async () => ({ ...REPLY, n: sentAt.push(clock.elapsed()) }));
  await run(1);
  await Promise.all([run(900_000), clock.advance(100_000)]);
  // 1 + 900000 + 100000 is one token above the ceiling of 1000000, so this is refused before it is
  // paced.
  await expect(run(100_000)).rejects.toThrow(CeilingError);
  expect(sentAt).toEqual([0, 60_010]);
});
