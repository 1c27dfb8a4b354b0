/*
 * Checks both directions: a key press becomes a shortcut's text or a reason why it can't, and a
 * text becomes key caps. The cases cover the differences between a Mac and other systems.
 */
import { expect, test } from 'vitest';
import { acceleratorKeys, keyToAccelerator } from './shortcut-keys.ts';

const NONE = { ctrlKey: false, altKey: false, shiftKey: false, metaKey: false };

// The last two presses are the same key, labelled Z on a layout where Y and Z are swapped: the
// letter counts elsewhere, the place on a Mac.
test.each([
  [{ key: 'Shift', code: 'ShiftLeft', shiftKey: true }, false, { pending: true }],
  [{ key: 'D', code: 'KeyD', shiftKey: true }, false, { error: expect.stringMatching(/^Hold Ctrl or Alt /) }],
  [{ key: 'F25', code: 'F25', ctrlKey: true }, false, { error: expect.stringContaining('can’t be used') }],
  [{ key: 'F5', code: 'F5', shiftKey: true }, false, { accel: 'Shift+F5' }],
  [{ key: 'Home', code: 'Numpad7', ctrlKey: true, altKey: true }, false, { accel: 'Control+Alt+num7' }],
  [{ key: 'z', code: 'KeyY', ctrlKey: true }, false, { accel: 'Control+Z' }],
  [{ key: 'z', code: 'KeyY', metaKey: true }, true, { accel: 'Meta+Y' }],
])('the press %j (on a Mac: %s)', (press, isMac, made) => {
  expect(keyToAccelerator({ ...NONE, ...press }, { isMac })).toEqual(made);
});

// Repeated modifiers are shown once, and a text that can't be parsed stays whole as a single cap.
test.each([
  ['CommandOrControl+Shift+Return', true, ['⇧', '⌘', '↩']],
  ['shift+cmdorctrl+ctrl+Return', false, ['Ctrl', 'Shift', 'Enter']],
  ['Control++', false, ['Ctrl', '+']],
  ['Alt+num7', false, ['Alt', 'Num 7']],
  ['Hyper+A', false, ['Hyper+A']],
])('%s is shown as caps', (accel, isMac, caps) => expect(acceleratorKeys(accel, { isMac })).toEqual(caps));
