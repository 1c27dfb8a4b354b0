/*
 * Drives the shortcuts with a plain event emitter in place of the native hook, so key presses can
 * be made up. The order matters: shortcuts are registered first, then pressed, and one is released
 * before its last press.
 */
import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import { createHookedKeys } from './hooked-keys.ts';

test('a shortcut runs once for each press of exactly its keys, until it is released', async () => {
  const uIOhook = Object.assign(new EventEmitter(), { start() {}, stop() {} });
  const { hotkeys, lastPointer } = createHookedKeys(true, async () => ({
    uIOhook,
    UiohookKey: { E: 18, Numpad7: 71 },
  }));
  const ran: string[] = [];
  const register = (accelerator: string) => hotkeys.register(accelerator, () => ran.push(accelerator));
  function press(keycode: number, held: object) {
    const event = { keycode, ctrlKey: false, altKey: false, shiftKey: false, metaKey: false, ...held };
    // The second keydown plays the repeat of a held key and must not run the shortcut again.
    for (const name of ['keydown', 'keydown', 'keyup']) uIOhook.emit(name, event);
  }

  // On a Mac the third means the same chord as the first, and Q is missing from the hook's keys,
  // so both are refused.
  expect([
    await register('CommandOrControl+E'),
    await register('Alt+num7'),
    await register('Cmd+E'),
    await register('Alt+Q'),
  ]).toEqual([true, true, false, false]);
  press(18, { metaKey: true });
  press(18, { metaKey: true, shiftKey: true });
  press(71, { altKey: true });
  await hotkeys.release('Alt+num7');
  press(71, { altKey: true });
  uIOhook.emit('mousemove', { x: 3, y: 4 });
  expect([ran, lastPointer()]).toEqual([['CommandOrControl+E', 'Alt+num7'], { x: 3, y: 4 }]);
});
