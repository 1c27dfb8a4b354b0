/*
 * Drives the account requests the way the page does, through `ask`, against a running test
 * service. `signedUp` gives most tests a fresh service and a computer on which Ada has just signed
 * up; the last one starts two runs on one computer instead. Where an answer alone would not prove
 * the change, a test asks the service itself, or asks again.
 */
import { expect, test } from 'vitest';
import { accountsComputer } from '../../../../test/support/test-accounts.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';
import { TERMS_VERSION } from '../../../shared/terms.ts';

const { email } = ADA;
const newPassword = 'a brand new password';
/**
 * Matches a piece of the message, so the words around it may change. `ok` must be exactly false,
 * and under `toEqual` an extra field such as `expired` fails the match.
 */
const refusedWith = (words: string) => ({ ok: false, error: expect.stringContaining(words) });

/**
 * A test may pass its own `network` to watch the calls on their way out.
 */
async function signedUp(network = fetch) {
  const service = await startTestService();
  const { ask } = accountsComputer(service.url).start(network);
  await ask('auth-signup', ADA);
  return { service, ask };
}

test('verifying the address and agreeing to the terms open both gates', async () => {
  const { service, ask } = await signedUp();
  const wrongCode = () => ask('auth-verify-email', { email, code: 'wrong' });
  for (let n = 0; n < 4; n++) expect(await wrongCode()).toEqual(refusedWith('isn’t right'));
  // The fifth wrong code is answered as expired, where the four before it were only wrong.
  expect(await wrongCode()).toEqual({ ...refusedWith('hit Resend'), expired: true });
  expect(await ask('auth-resend-verification', { email })).toEqual({ ok: true });
  // Asking again too soon still counts as ok, with a flag; the code read from the service
  // afterwards must work.
  expect(await ask('auth-resend-verification', { email })).toEqual({ ok: true, rateLimited: true });
  expect(await ask('auth-verify-email', { email, code: service.secretFor(email, 'verify') })).toEqual({ ok: true });

  expect(await ask('terms-accept')).toMatchObject({ ok: true, accepted_terms_version: TERMS_VERSION });
  expect(await ask('auth-check')).toMatchObject({ email_verified: true, terms_accepted: true });
});

test('a forgotten password is reset by its letter alone, without the stored token', async () => {
  const bearers: (string | null)[] = [];
  const { service, ask } = await signedUp((url, options) => {
    // The sign-up goes through here too, so its call is the first one noted.
    if (`${url}`.includes('/auth/')) bearers.push(new Headers(options?.headers).get('authorization'));
    return fetch(url, options);
  });
  expect(await ask('auth-request-password-reset', { email })).toEqual({ ok: true });
  // The page could not tell if the service held this one back, since a 429 is also answered with a
  // plain ok.
  expect(await ask('auth-request-password-reset', { email })).toEqual({ ok: true });
  const reset = { token: service.secretFor(email, 'reset'), newPassword };
  expect(await ask('auth-reset-password', reset)).toEqual({ ok: true });
  // The first reset used the token up, so the same one is now refused as expired.
  expect(await ask('auth-reset-password', reset)).toEqual({ ...refusedWith('reset link is invalid'), expired: true });
  expect((await ask('auth-login', { email, password: newPassword })).ok).toBe(true);
  // Six requests were asked: the sign-up, two for a letter, two resets and the login. None may
  // carry a token, though the sign-up left this computer signed in.
  expect(bearers.slice(0, 6)).toEqual(Array(6).fill(null));
});

test('changing the password takes the current one, and other devices stay in until they are signed out', async () => {
  const { service, ask } = await signedUp();
  const laptop = await service.logIn();
  const change = (currentPassword: string) => ask('auth-change-password', { currentPassword, newPassword });
  expect(await change('a guess')).toEqual(refusedWith('current password'));
  expect(await change(ADA.password)).toEqual({ ok: true });
  expect(await service.knows(laptop)).toBe(true);
  // The one session revoked is the laptop's; the password change by itself had left it alone.
  expect(await ask('auth-sign-out-others')).toEqual({ ok: true, revoked: 1 });
  expect(await service.knows(await service.logIn({ email, password: newPassword }))).toBe(true);
});

test('a profile field that is left out stays, and null clears it', async () => {
  const { ask } = await signedUp();
  // The name comes back as "Ada L.": the direction mark and the zero-width space are gone, the
  // line break has become a space and the ends are trimmed.
  await ask('auth-update-profile', { displayName: ' \u202eAda\nL\u200b. ', department: 'Lab' });
  expect(await ask('auth-update-profile', { department: null })).toEqual({
    ok: true,
    display_name: 'Ada L.',
    department: null,
  });
  // 81 characters is one over the limit. The check below shows that the refused name replaced
  // nothing.
  expect(await ask('auth-update-profile', { displayName: 'x'.repeat(81) })).toEqual(refusedWith('80 characters'));
  expect(await ask('auth-check')).toMatchObject({ display_name: 'Ada L.', department: null });
});

test('without the service, or without a sign-in, a change is refused and not reported as made', async () => {
  const { service, ask } = await signedUp();
  await service.stop();
  expect(await ask('terms-accept')).toEqual({ ok: false, error: 'Network error' });
  expect(await ask('auth-request-password-reset', { email })).toEqual(refusedWith('check your connection'));
  // Logging out works with the service down, so the next request is refused for want of a token
  // and not for want of a network.
  await ask('auth-logout');
  expect(await ask('terms-accept')).toEqual({ ok: false, error: 'Not authenticated' });
});

test('the name for kept copies follows the profile, and goes with the sign-in', async () => {
  const computer = accountsComputer((await startTestService()).url);
  const first = computer.start();
  await first.ask('auth-signup', ADA);
  await first.ask('auth-update-profile', { displayName: 'Ada' });
  // A second run on the same computer has to know the name from what the first one left behind.
  const next = computer.start();
  await next.ask('auth-check');
  expect([first.accounts.displayName(), next.accounts.displayName()]).toEqual(['Ada', 'Ada']);
  // Another account takes over the computer, and Ada's name must not be put on Bo's copies.
  await next.ask('auth-signup', { ...ADA, email: 'bo@example.org' });
  await next.ask('auth-check');
  expect(next.accounts.displayName()).toBeNull();
});
