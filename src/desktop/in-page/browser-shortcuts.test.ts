/*
 * Checks which key presses count as the browser's own shortcuts and which must reach the page.
 * Rows give both the typed character and the physical key, because layouts make them differ: the
 * German undo types "z" on KeyY.
 */
import { expect, test } from 'vitest';
import { isBrowserShortcut } from './browser-shortcuts.ts';

test.each([
  ['paste on a Russian keyboard', 'м', 'KeyV', 'ctrl', false, false],
  ['reload on a Russian keyboard', 'к', 'KeyR', 'ctrl', false, true],
  ['undo on a German keyboard', 'z', 'KeyY', 'ctrl', false, false],
  ['an @ typed with AltGr on Windows', '@', 'KeyQ', 'ctrl alt', false, false],
  ['selecting by words', 'ArrowLeft', 'ArrowLeft', 'ctrl shift', false, false],
  ['the element inspector', 'C', 'KeyC', 'ctrl shift', false, true],
  ['the task manager', 'Escape', 'Escape', 'shift', false, true],
  ['a plain Escape', 'Escape', 'Escape', '', false, false],
  ['moving by words on a Mac', 'ArrowLeft', 'ArrowLeft', 'alt', true, false],
  ['the line above on a Mac', 'p', 'KeyP', 'ctrl', true, false],
  ['printing on a Mac', 'p', 'KeyP', 'meta', true, true],
])('%s', (_name, key, code, held, mac, swallowed) => {
  // Turns the row's words into flags in the order of the names; an empty string leaves all four
  // false.
  const [ctrlKey = false, metaKey = false, altKey = false, shiftKey = false] = ['ctrl', 'meta', 'alt', 'shift'].map(
    (it) => held.includes(it),
  );
  expect(isBrowserShortcut({ key, code, ctrlKey, metaKey, altKey, shiftKey }, false, mac)).toBe(swallowed);
});
