/*
 * Tables of texts fix which shortcuts are accepted, with which words the others are refused, and
 * when two spellings count as one shortcut.
 */
import { expect, test } from 'vitest';
import { checkAccelerator, sameAccelerator } from './shortcut-accelerator.ts';

test.each([
  'Control+D',
  'cmd+shift+9',
  'Control++',
  'Alt+\\',
  'Option+num5',
  'Meta+PageDown',
  'F13',
  'Shift+F5',
  'PrintScreen',
])('%s is a shortcut', (accel) => {
  expect(checkAccelerator(accel)).toEqual({ ok: true, accel });
});

// The second row is 16 × 4 + 1 = 65 characters, one over the limit. The last row parses as the
// plus key with nothing held, so it is refused for lacking a modifier and not as incomplete.
test.each([
  [null, 'No shortcut was recorded.'],
  [`${'Alt+'.repeat(16)}A`, 'No shortcut was recorded.'],
  ['Control+', 'isn’t complete'],
  ['Control++D', 'isn’t complete'],
  ['Control + D', 'That key combination can’t be used'],
  ['constructor+D', 'That key combination can’t be used'],
  ['Shift', 'needs a key as well'],
  ['Control+F25', 'That key can’t be used'],
  ['Control+é', 'That key can’t be used'],
  ['Shift+A', 'Hold Ctrl, Alt'],
  ['+', 'Hold Ctrl, Alt'],
])('%j is refused: %s', (accel, reason) => {
  expect(checkAccelerator(accel)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
});

test.each([
  ['Ctrl+Shift+D', 'shift+control+ctrl+d', true],
  ['Control++', 'Control+Plus', true],
  ['Control+D', 'CommandOrControl+D', false],
  ['Alt+Return', 'Alt+Enter', false],
])('%s and %s are the same: %s', (a, b, same) => {
  expect(sameAccelerator(a, b)).toBe(same);
});
