/*
 * Runs the email-verification and password-reset routes against a fresh service in each test, on a
 * clock that the test moves by hand. signedUp creates an account and returns small callers that
 * reduce an answer to its status. A test asks for a letter, reads the secret through the service
 * helper and sends it back, moving the clock in between to reach expiry times and request limits.
 */
import { expect, test } from 'vitest';
import { fakeClock } from '../../../test/support/fake-clock.ts';
import { ADA, startTestService } from '../../../test/support/test-service.ts';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const NEW_PASSWORD = 'a brand new password';
const { email } = ADA;

async function signedUp() {
  const clock = fakeClock();
  const service = await startTestService({ clock });
  const token = await service.signUp();
  const statusOf = async (path: string, body: object) => (await service.call(`POST /auth/${path}`, { body })).status;
  // The code is read once, right after sign-up. A test that asks for another letter has to read
  // secretFor again.
  return {
    clock,
    service,
    token,
    statusOf,
    code: service.secretFor(email, 'verify'),
    verify: (code: string) => statusOf('verify-email', { email, code }),
    reset: (resetToken: string, new_password = NEW_PASSWORD) =>
      statusOf('reset-password', { token: resetToken, new_password }),
    async askForReset() {
      await statusOf('request-password-reset', { email });
      return service.secretFor(email, 'reset');
    },
  };
}

test('the terminal names the file, the code in it verifies, and the file goes', async () => {
  const { service, token, code, verify } = await signedUp();
  expect(service.printed).toEqual([expect.stringMatching(/^A code for a…@example\.org waits in .*outbox.verify-/)]);
  // Repeating the right code still gives 200, because verifyEmail refuses just the outcomes
  // 'wrong' and 'over'.
  expect([await verify('wrong'), await verify(code), await verify(code)]).toEqual([400, 200, 200]);
  expect((await service.call('GET /auth/check', { token })).body.email_verified).toBe(true);
  expect(service.letters()).toEqual([]);
});

test('a code is over after five wrong tries', async () => {
  const { service, code, verify } = await signedUp();
  const statuses = [];
  // The fifth wrong try already answers 410 instead of 400, and the right code as the sixth no
  // longer helps.
  for (const typed of ['1', '2', '3', '4', '5', code]) statuses.push(await verify(typed));
  expect(statuses).toEqual([400, 400, 400, 400, 410, 410]);
  expect(service.letters()).toEqual([]);
});

test('a code is over after a day, and a new one can be asked for', async () => {
  const { clock, service, code, verify, statusOf } = await signedUp();
  await clock.advance(DAY);
  expect(service.letters()).toEqual([]);
  expect(await verify(code)).toBe(410);
  await statusOf('resend-verification', { email });
  expect(await verify(service.secretFor(email, 'verify'))).toBe(200);
});

test('a code that is asked for shortly before the account would be forgotten still verifies it', async () => {
  const { clock, service, verify, statusOf } = await signedUp();
  // The new code is used 12 hours after it was asked for, 7 days, 11 hours and 59 minutes after
  // sign-up. So asking for it must also prolong the account's life.
  await clock.advance(7 * DAY - MINUTE);
  await statusOf('resend-verification', { email });
  await clock.advance(DAY / 2);
  expect(await verify(service.secretFor(email, 'verify'))).toBe(200);
});

test.each(['resend-verification', 'request-password-reset'])(
  '%s: one a minute, five an hour, and no hint of who has an account',
  async (path) => {
    const { clock, service, statusOf } = await signedUp();
    const statuses = [];
    // The second request is stopped by the minute limit before the hourly one is taken. The hour
    // therefore counts 1 + 4 = 5 letters, and the last request, though a minute later, is the
    // sixth.
    for (const pause of [0, 0, MINUTE, MINUTE, MINUTE, MINUTE, MINUTE]) {
      await clock.advance(pause);
      const status = await statusOf(path, { email });
      expect(await statusOf(path, { email: 'nobody@example.org' })).toBe(status);
      statuses.push(status);
    }
    expect(statuses).toEqual([200, 429, 200, 200, 200, 200, 429]);
    expect(service.printed).toHaveLength(1 + 5);
  },
);

test('a reset sets the password once, ends all sessions, and lifts the lock of the wrong guesses before it', async () => {
  const { service, token, reset, askForReset, statusOf } = await signedUp();
  // Ten wrong guesses lock the sign-in. Unless the reset forgives them, the logins at the end
  // would get 429.
  for (let n = 0; n < 10; n++) await statusOf('login', { email, password: 'forgotten' });
  const resetToken = await askForReset();
  expect(service.letters().join()).toContain(`ostrel://reset?token=${resetToken}\n`);

  // A refused password must not spend the token, as the next step uses the same one.
  expect(await reset(resetToken, 'short')).toBe(400);
  // Both calls can pass the first token check while the hash is computed; the second check lets
  // one through. Sorting is needed because either may win.
  expect((await Promise.all([reset(resetToken), reset(resetToken)])).sort()).toEqual([200, 400]);

  expect(service.letters().join()).not.toContain(resetToken);
  expect(await service.knows(token)).toBe(false);
  expect(await statusOf('login', ADA)).toBe(401);
  expect(await statusOf('login', { email, password: NEW_PASSWORD })).toBe(200);
});

test('no password is reset by a verify code, a replaced token, an old one, or one from before a change', async () => {
  const { clock, service, token, code, reset, askForReset } = await signedUp();
  expect(await reset(code)).toBe(400);

  const replaced = await askForReset();
  // Without this minute the second request would be refused and there would be no newer token to
  // replace the first.
  await clock.advance(MINUTE);
  const aged = await askForReset();
  expect(await reset(replaced)).toBe(400);
  await clock.advance(DAY);
  expect(await reset(aged)).toBe(400);

  const overtaken = await askForReset();
  const body = { current_password: ADA.password, new_password: 'changed in the meantime' };
  await service.call('POST /auth/change-password', { token, body });
  expect(await reset(overtaken)).toBe(400);
});
