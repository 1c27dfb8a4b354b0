/*
 * Takes one import through two sign-outs on a test computer and reads the job's state through the
 * same request the page uses. The maker comes back first and still finds the job; then another
 * person signs in and finds it idle.
 */
import { mkdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { recording } from '../../../test/support/recordings.ts';
import { teamComputer } from '../../../test/support/team-computer.ts';
import { startTestService } from '../../../test/support/test-service.ts';
import { person } from '../../../test/support/test-team.ts';

test('an import waits for its maker to sign in again, and is gone for everybody else', async () => {
  const computer = await teamComputer(await startTestService()).signedIn();
  const stateOf = async () => (await computer.ask('video-import-status')).job.state;
  mkdirSync(computer.desktop.life.folder('temp'), { recursive: true });
  expect(await computer.ask('video-import-start', { path: recording('silent.mp4') })).toMatchObject({ ok: true });

  await computer.ask('auth-logout');
  await computer.signIn();
  // Only "not idle" is asked, since the job may have moved on meanwhile.
  expect(await stateOf()).not.toBe('idle');
  await computer.ask('auth-logout');
  await computer.signIn(person('bo'));
  expect(await stateOf()).toBe('idle');
});
