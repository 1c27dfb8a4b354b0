/*
 * Puts a folder in the place of the settings file, so that reading it fails, and expects both
 * reading and saving to report that.
 */
import { mkdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { shellRig } from '../../../../test/support/shell-rig.ts';

test('settings that cannot be read are not passed off as the defaults', async () => {
  const { launched, prefsFile } = shellRig();
  mkdirSync(prefsFile);
  expect(await launched().ask('prefs-get')).toMatchObject({ ok: false });
  expect(await launched().ask('prefs-save', { intro_seen: true })).toMatchObject({ ok: false });
});
