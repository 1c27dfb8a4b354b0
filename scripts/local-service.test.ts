/*
 * Starts the local service while another service holds its usual port, then sends requests through
 * the accounts part of the program to see which of the two answers. The holder has to run first,
 * so that its port is taken when `startBeside` tries it. The environment that `startLocalService`
 * returns is what leads the program to its own service.
 */
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { tempFolder } from '../test/support/temp-folder.ts';
import { accountsComputer } from '../test/support/test-accounts.ts';
import { ADA, startTestService, type TestService } from '../test/support/test-service.ts';
import { startLocalService } from './local-service.ts';

/** A start while `holder` has the usual port, up to the program's accounts room. */
async function startBeside(holder: TestService, dataDir: string) {
  const printed: string[] = [];
  const usualPort = Number(new URL(holder.url).port);
  const { env, close } = await startLocalService({ dataDir, usualPort, print: (line) => printed.push(line) });
  onTestFinished(close);
  return { printed, ...accountsComputer('').start(fetch, env) };
}

test('no password goes to whoever else holds the usual port, not even to an Ostrel service', async () => {
  const anotherUsers = await startTestService();
  const { ask } = await startBeside(anotherUsers, tempFolder());
  expect(await ask('auth-signup', ADA)).toMatchObject({ ok: true });
  // The sign-up succeeded, so some service took it; the holder's empty log shows that it wasn't
  // this one.
  expect(anotherUsers.logged).toEqual([]);
});

test('the first account is verified at once, and the program shows the letter of a later one', async () => {
  const stranger = await startTestService();
  const { ask } = await startBeside(stranger, tempFolder());
  const bo = { ...ADA, email: 'bo@example.org' };
  // The space and the capitals differ from the address in `bo`, and the letter must be found all
  // the same.
  const letter = () => ask('auth-waiting-letter', { email: ' BO@example.org', kind: 'verify' });
  await ask('auth-signup', ADA);
  expect(await ask('auth-check')).toMatchObject({ email: ADA.email, email_verified: true });
  expect(await letter()).toEqual({ ok: true, letter: null });

  await ask('auth-signup', bo);
  expect(await ask('auth-check')).toMatchObject({ email: bo.email, email_verified: false });
  expect(await letter()).toEqual({ ok: true, letter: expect.stringMatching(/^\d{6}$/m) });
  const atTeams = accountsComputer(stranger.url).start(fetch, { OSTREL_SERVICE_URL: stranger.url, OSTREL_OUTBOX: '/' });
  expect(await atTeams.ask('auth-waiting-letter', bo)).toMatchObject({ ok: false });
});

test('a second start knows the accounts of the first, also when that one has ended', async () => {
  const first = await startTestService();
  const { ask } = await startBeside(first, first.dataDir);
  // The sign-up comes after the second service has started, so accounts read once at its start
  // would not be enough.
  await first.signUp();
  await first.stop();
  expect(await ask('auth-login', ADA)).toMatchObject({ ok: true });
});

test('when the service cannot start, that is said, and the program calls nobody in its place', async () => {
  const stranger = await startTestService();
  // The data folder is itself a plain file here, so nothing can be stored in it.
  const { ask, printed, accounts } = await startBeside(stranger, path.join(tempFolder({ file: '' }), 'file'));
  expect(printed).toEqual([expect.stringContaining('couldn’t start')]);
  // Port 0 comes from `NO_PORT`; falling back to the usual port would reach the stranger.
  expect(accounts.workerBase()).toBe('http://127.0.0.1:0');
  expect(await ask('auth-login', ADA)).toEqual({ ok: false, error: 'Network error — check your connection' });
});
