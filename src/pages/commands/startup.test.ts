/*
 * Starts the app against a fake main process, prepared to succeed, fail or hold an answer, and
 * checks which gate shows and whether the library was loaded. The later cases take the same road
 * again, by the retry timer or after a sign-in.
 */
import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import { createFakeMain, type FakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import { silenceConsole } from '../../../test/support/silence-console.ts';
import { failure } from '../../shared/reply.ts';
import type { Gate } from '../rules/gates.ts';
import { postSignInLoad, retryConnection } from './startup.ts';

const noReply = () => Promise.reject(new Error('No reply'));

test.each<[string, (main: FakeMain) => unknown, Gate | null, boolean]>([
  ['all is well', () => {}, null, true],
  ['an older agreement', ({ device }) => Object.assign(device, { acceptance: { version: '0.9' } }), 'agreement', true],
  ['an agreement that cannot be read', (main) => main.answer('eula-get-acceptance', noReply), 'agreement', true],
  ['signed out', ({ device }) => Object.assign(device, { signedIn: false }), 'sign-in', false],
  ['an unconfirmed address', ({ device }) => Object.assign(device.account, { email_verified: false }), 'verify', false],
  ['an account check that fails', (main) => main.answer('auth-check', noReply), null, true],
  ['settings that cannot be read', (main) => main.answer('prefs-get', () => failure('Unreadable')), null, true],
])('starting with %s', async (_name, prepare, expectedGate, isListed) => {
  const main = createFakeMain();
  prepare(main);
  const { app, gate } = await startedApp(main);
  expect(gate()).toBe(expectedGate);
  expect(app.stores.library.get().listing !== null).toBe(isListed);
  expect(app.stores.library.get().rights.create).toBe(isListed);
});

test('a start that fails tries again by itself, on one timer however often the user asks too', async () => {
  silenceConsole('error');
  const main = createFakeMain();
  const mend = main.answer('api-health', noReply);
  const { app, clock, gate } = await startedApp(main);
  await retryConnection(app);
  await retryConnection(app);
  await clock.advance(3000);
  expect(gate()).toBe('connection');
  // One call at the start, one for each of the two retries, and one from the timer. Each attempt
  // left a timer, but those of the first two are no longer the latest and do nothing when they
  // fire.
  expect(main.calls('api-health')).toHaveLength(4);

  mend();
  await clock.advance(30_000);
  expect(gate()).toBeNull();
  // The timer left by the fourth call makes the fifth, which succeeds and sets no other, however
  // far the clock still runs.
  expect(main.calls('api-health')).toHaveLength(5);
});

test('a sign-in that the check after it does not find leads back to the form', async () => {
  const main = createFakeMain();
  main.device.signedIn = false;
  const { app, gate } = await startedApp(main);
  // The device is still signed out, so the attempt ends at the account check and never asks for
  // the library.
  await postSignInLoad(app);
  expect(gate()).toBe('sign-in');
  expect(main.calls('library-list')).toEqual([]);
});

test('rights that are pushed win over an older answer that comes late', async () => {
  const main = createFakeMain();
  const fetches = main.hold('library-capabilities-get');
  const { app, settle } = await startedApp(main);
  main.emit('library-capabilities-changed', capabilitiesOf('reader'));
  // The answer that was asked for first arrives last, and must not replace the pushed `reader`.
  (await fetches.next()).release();
  await settle();
  expect(app.stores.library.get().rights.position).toBe('reader');
});

test('a file opened before signing in opens afterwards', async () => {
  const main = createFakeMain();
  main.device.signedIn = false;
  const { app, settle } = await startedApp(main);
  main.emit('deep-link', { action: 'open-doc', params: { id: 'printer' } });
  await settle();
  // While signed out the link is only kept, so no document is asked for yet.
  expect(main.calls('document-load')).toEqual([]);

  main.device.signedIn = true;
  await postSignInLoad(app);
  await settle();
  expect(app.stillOpen('printer')).toBe(true);
});
