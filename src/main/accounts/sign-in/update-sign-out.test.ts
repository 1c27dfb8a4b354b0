/*
 * Puts the one-time sign-out after an update to the test against a running test service. `updated`
 * signs Ada up in a first run, then hands back a `start` for later runs on the same computer,
 * whose network can lose the `/logout` calls. The tests judge by what those runs answer and by
 * whether the service still knows the old token.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { accountsComputer } from '../../../../test/support/test-accounts.ts';
import { ADA, startTestService } from '../../../../test/support/test-service.ts';

/** A computer on which Ada signed in under an older release. */
async function updated() {
  const service = await startTestService();
  const computer = accountsComputer(service.url);
  const before = computer.start();
  await before.ask('auth-signup', ADA);
  const line = { endsSessions: true };
  // `line` is read at each request, so a test can cut or restore it under a run that is already
  // going. Sign-in and checks still get through.
  const network: typeof fetch = (url, options) =>
    line.endsSessions || !`${url}`.endsWith('/logout') ? fetch(url, options) : Promise.reject(new Error('no answer'));
  const record = () =>
    JSON.parse(readFileSync(path.join(computer.userDataDir, 'library-proof', 'update-sign-out.json'), 'utf8'));
  return { service, line, record, old: before.token(), start: () => computer.start(network, undefined, true) };
}

test('whoever was signed in is signed out once, here and at the service', async () => {
  const { service, old, start } = await updated();
  const first = start();
  expect((await first.ask('auth-check')).state).toBe('signed_out');
  expect([await service.knows(old), first.events.map(([name]) => name)]).toEqual([
    false,
    expect.not.arrayContaining(['auth-required']),
  ]);
  // Without a record that the matter is done, the next start would sign this new session out too.
  await first.ask('auth-login', ADA);
  expect((await start().ask('auth-check')).state).toBe('verified');
});

test('without the service the sign-in is kept, and is ended later at a quiet moment', async () => {
  const { line, start } = await updated();
  line.endsSessions = false;
  const run = start();
  let isBusy = true;
  // While this holds, a retry gives up before it asks the service, so the sign-in outlasts the
  // return of the line.
  run.accounts.busyWhile(() => isBusy);
  await run.clock.advance(4000);
  line.endsSessions = true;
  expect([(await run.ask('auth-check')).state, run.accounts.signOutPending()]).toEqual(['verified', true]);

  isBusy = false;
  expect((await run.ask('auth-check')).state).toBe('signed_out');
  // This is no longer the first attempt, so the page has to be told; in the test above it was
  // still at its first check.
  expect(run.events).toContainEqual(['auth-required', {}]);
});

test('a new sign-in before that stays, and the old session is ended at a later start', async () => {
  const { service, line, record, old, start } = await updated();
  line.endsSessions = false;
  const first = start();
  await first.clock.advance(4000);
  await first.ask('auth-login', ADA);
  // The login does not wait for this record to be written, hence the poll.
  await expect.poll(record).toMatchObject({ done: false, replaced: true });

  line.endsSessions = true;
  expect((await start().ask('auth-check')).state).toBe('verified');
  expect([await service.knows(old), record().done]).toEqual([false, true]);
});
