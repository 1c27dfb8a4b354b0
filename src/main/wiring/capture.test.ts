import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { teamComputer } from '../../../test/support/team-computer.ts';
import { startTestService } from '../../../test/support/test-service.ts';
import { person } from '../../../test/support/test-team.ts';

test('screenshots wait for the person who took them, and nobody else is shown them or loses them', async () => {
  const home = teamComputer(await startTestService());
  const shots = path.join(home.userData, 'captures');
  mkdirSync(shots);
  writeFileSync(path.join(shots, 'ostrel_capture_1.png'), '');
  const adas = { active: true, session_id: 'adas', frames: [{ image_path: path.join(shots, 'ostrel_capture_1.png') }] };
  writeFileSync(path.join(home.userData, 'capture_state.json'), JSON.stringify(adas));
  const first = await home.signedIn();
  await first.ask('auth-logout');
  await first.signIn(person('bo'));
  await first.stop();

  const { ask, signIn } = await home.start();
  expect(await ask('capture-status')).toMatchObject({ active: false, frames: [], recoverable: null });
  await ask('start-session', 'window');
  await ask('capture-discard');
  await ask('auth-logout');
  await signIn();
  expect(await ask('capture-status')).toMatchObject({ active: false, frame_count: 1 });
  expect(readdirSync(shots)).toEqual(['ostrel_capture_1.png']);
});
