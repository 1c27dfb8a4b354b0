import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeRun } from '../../../../test/support/fake-run.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { createMacPermissions } from '../../../desktop/system/mac-permissions.ts';
import { createPermissions } from './permissions.ts';

test.each([
  ['darwin', 'false', ['denied', false]],
  ['darwin', 'execution error', ['granted', true]],
  ['darwin', null, ['granted', true]],
  ['linux', 'false', ['granted', true]],
] as const)('on %s a probe that answers %s gives %j', (platform, answer, expected) => {
  const system = createMacPermissions(platform, () => answer);
  expect([system.screenRecording(), system.accessibilityTrusted(false)]).toEqual(expected);
});

test('a check does not make macOS ask for what was never asked for, but follows it from then on', async () => {
  const folder = tempFolder();
  const [osascript, asked] = [path.join(folder, 'osascript'), path.join(folder, 'asked')];
  const answerWith = (code: number) =>
    writeFileSync(osascript, `#!/bin/sh\n: > '${asked}'; exit ${code}`, { mode: 0o700 });
  const run = { ...fakeRun({ platform: 'darwin' }), macTools: { osascript, screencapture: '' } };
  const afterStart = () =>
    createPermissions(
      createMacPermissions('darwin', () => null),
      { userData: folder, temp: folder },
      run,
    );

  answerWith(1);
  expect([await afterStart().checkAppleEventsStatus(), existsSync(asked)]).toEqual(['not-determined', false]);
  expect(await afterStart().engageAppleEventsPermission()).toBe(false);
  answerWith(0);
  expect(await afterStart().checkAppleEventsStatus()).toBe('granted');
});
