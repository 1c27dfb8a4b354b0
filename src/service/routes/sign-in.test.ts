/*
 * Drives a freshly started service through its HTTP routes, from sign-up and login to the end of a
 * session. Each test starts its own service, so accounts and limits don't carry over from one to
 * the next. The helpers signUp and logIn give back a token, and knows tells whether the service
 * still accepts it. Where days or minutes have to pass, the test hands in a clock that it moves
 * itself.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { ADA, startTestService } from '../../../test/support/test-service.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const WRONG = { ...ADA, password: 'not her password' };

test('a new user is signed in at once, unverified, under one spelling of the address, also after a restart', async () => {
  const service = await startTestService();
  const token = await service.signUp({ ...ADA, email: '  Ada@Example.ORG ' });
  // After the restart the token can only be recognised from what was stored, not from memory.
  await service.stop();
  await service.start();

  const { body } = await service.call('GET /auth/check', { token });
  expect(body).toMatchObject({
    id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    user_id: body.id,
    email: ADA.email,
    email_verified: false,
    terms_accepted: false,
    signup_origin: 'self',
    first_run_pending: true,
  });
  // ADA.email has neither the spaces nor the capitals used above, so the 409 shows that both
  // spellings count as one address.
  expect((await service.call('POST /auth/signup', { body: WRONG })).status).toBe(409);
  // Logging in with the first password shows that the refused sign-up didn't replace it.
  expect(await service.knows(await service.logIn())).toBe(true);
});

test('only the first account of a service that somebody runs for themselves needs no code', async () => {
  const service = await startTestService({ forOnePerson: true });
  const isVerified = async (token: string) => (await service.call('GET /auth/check', { token })).body.email_verified;
  expect([await isVerified(await service.signUp()), service.letters()]).toEqual([true, []]);
  expect(await isVerified(await service.signUp({ ...ADA, email: 'bo@example.org' }))).toBe(false);
  expect(service.letters()).toHaveLength(1);
});

test('an account that nobody has verified is forgotten after a week', async () => {
  const clock = fakeClock();
  const service = await startTestService({ clock });
  await service.addAccount();
  const token = await service.signUp({ ...ADA, email: 'bo@example.org' });
  await clock.advance(6 * DAY);
  expect(await service.knows(token)).toBe(true);
  // Six days and one more make the full week. The list must then equal the one address from
  // addAccount, so the unverified account is gone and the other has stayed.
  await clock.advance(DAY);
  expect(await service.administer('account list')).toBe(ADA.email);
});

// The second address carries a terminal escape sequence, and the third is an array that would read
// as a valid address if it were turned into text. The passwords are one character outside the
// limits of 12 and 1024.
test.each([
  [{ email: 'no address' }, 'email address'],
  [{ email: 'ada\u001b[2J@example.org' }, 'email address'],
  [{ email: ['ada@example.org'] }, 'email address'],
  [{ password: 'x'.repeat(11) }, 'at least 12'],
  [{ password: 'x'.repeat(1025) }, 'at most 1024'],
])('sign-up %# is refused in a sentence about $1', async (change, words) => {
  const service = await startTestService();
  const answer = await service.call('POST /auth/signup', { body: { ...ADA, ...change } });
  expect(answer).toEqual({ status: 400, body: { error: expect.stringContaining(words) } });
});

test('one sender cannot make accounts without end', async () => {
  const service = await startTestService();
  // The addresses differ, so the 31st sign-up fails because of the count and not as a duplicate.
  for (let n = 0; n < 30; n++) await service.signUp({ ...ADA, email: `user${n}@example.org` });
  await expect(service.signUp()).rejects.toThrow('429');
});

test('a sign-up whose letter cannot be delivered leaves no half-made account', async () => {
  let mailIsDown = true;
  const service = await startTestService({
    deliver() {
      if (mailIsDown) throw new Error('no mail today');
    },
  });
  await expect(service.signUp()).rejects.toThrow('500');
  expect(service.printed).toEqual(['POST /auth/signup failed: no mail today']);
  mailIsDown = false;
  // Had the failed attempt left its user behind, this second sign-up for the same address would
  // get a 409.
  expect(await service.knows(await service.signUp())).toBe(true);
});

test('a wrong password and an unknown address are answered alike', async () => {
  const service = await startTestService();
  await service.signUp();
  const wrong = await service.call('POST /auth/login', { body: WRONG });
  expect(wrong.status).toBe(401);
  // Compares status and body together, so a different wording would fail as well.
  expect(await service.call('POST /auth/login', { body: { ...ADA, email: 'eve@example.org' } })).toEqual(wrong);
});

test('ten wrong passwords, even sent at once, close every door that takes one for 15 minutes', async () => {
  const clock = fakeClock();
  const service = await startTestService({ clock });
  const token = await service.signUp();
  // All 25 are under way before any is answered. If failures were counted only after the slow
  // password check, more than ten would get through.
  const guesses = await Promise.all(
    Array.from({ length: 25 }, () => service.call('POST /auth/login', { body: WRONG })),
  );
  expect(guesses.filter(({ status }) => status === 401)).toHaveLength(10);

  await clock.advance(14 * MINUTE);
  // 14 of the 15 minutes are over, hence "in a minute". The password is the right one here, and is
  // refused all the same.
  await expect(service.logIn()).rejects.toThrow('Too many incorrect passwords. Try again in a minute.');
  const body = { current_password: ADA.password, new_password: 'another long password' };
  expect((await service.call('POST /auth/change-password', { token, body })).status).toBe(429);
  // Only the routes that take a password are closed; a session that already exists goes on
  // working.
  expect(await service.knows(token)).toBe(true);

  await clock.advance(MINUTE);
  expect(await service.knows(await service.logIn())).toBe(true);
});

test('a session ends 90 days after its last use', async () => {
  let now = Date.now();
  const service = await startTestService({ clock: { ...fakeClock(), now: () => now } });
  const [used, idle] = [await service.signUp(), await service.logIn()];
  now += 89 * DAY;
  // This use on day 89 renews the session. On day 91 it has been idle for 2 days, the other one
  // for 91, which is past the limit of 90.
  await service.knows(used);
  now += 2 * DAY;
  expect([await service.knows(used), await service.knows(idle)]).toEqual([true, false]);
});

// The last column follows the order of the tokens: the caller's session, another of the same user,
// and one of somebody else. Logging out reports no count, hence undefined.
test.each([
  ['POST /auth/logout', undefined, [false, true, true]],
  ['POST /auth/sign-out-others', 1, [true, false, true]],
  ['POST /auth/sign-out-everywhere', 2, [false, false, true]],
])('%s ends the sessions it names and no other', async (route, revoked, alive) => {
  const service = await startTestService();
  const tokens = [
    await service.signUp(),
    await service.logIn(),
    await service.signUp({ ...ADA, email: 'bo@example.org' }),
  ];
  const { status, body } = await service.call(route, { token: tokens[0] });
  expect([status, body.revoked]).toEqual([200, revoked]);
  expect(await Promise.all(tokens.map(service.knows))).toEqual(alive);
});
