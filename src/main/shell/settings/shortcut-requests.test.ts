import { mkdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { shellRig } from '../../../../test/support/shell-rig.ts';
import type { ReplaceShortcuts } from './shortcut-requests.ts';

const PAIR = { primary: 'F9', secondary: 'Alt+S' };
/**
 * `F1` as primary makes the registration throw, and `F2` as secondary makes it report a shortcut
 * that is taken; other pairs succeed.
 */
const replaceShortcuts: ReplaceShortcuts = async ({ primary, secondary }) => {
  if (primary === 'F1') throw new Error('raw words of the system');
  return secondary === 'F2' ? { ok: false, which: 'secondary' } : { ok: true };
};

test('a new pair is kept', async () => {
  const { ask } = shellRig({ replaceShortcuts }).launched();
  await ask('update-shortcuts', PAIR);
  expect(await ask('get-shortcuts')).toEqual({ ok: true, ...PAIR });
});

test.each([
  [{ primary: 'A', secondary: '' }, 'primary', 'Hold Ctrl'],
  [{ primary: 'F9' }, 'secondary', 'No shortcut was recorded.'],
  [{ primary: 'Alt+S', secondary: 'option+s' }, 'secondary', 'the same shortcut'],
  [{ ...PAIR, secondary: 'F2' }, 'secondary', 'already used by another app'],
  [{ ...PAIR, primary: 'F1' }, undefined, 'The shortcut couldn’t be changed.'],
])('%j leaves the old pair in place', async (pair, which, words) => {
  const { ask } = shellRig({ replaceShortcuts }).launched();
  expect(await ask('update-shortcuts', pair)).toEqual({ ok: false, error: expect.stringContaining(words), which });
  expect(await ask('get-shortcuts')).toEqual({ ok: true, primary: 'Control+D', secondary: 'Control+L' });
});

test('a pair that could not be saved is not reported as a success', async () => {
  const { launched, prefsFile } = shellRig({ replaceShortcuts });
  // A folder at the file's path makes the store's read throw, so the save fails after the pair was
  // already registered.
  mkdirSync(prefsFile);
  expect(await launched().ask('update-shortcuts', PAIR)).toEqual({
    ok: false,
    error: expect.stringContaining('couldn’t be saved'),
  });
});
