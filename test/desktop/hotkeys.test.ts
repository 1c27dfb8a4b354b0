/*
 * Checks global hotkeys on a virtual X11 screen, with two independent sets of them standing for
 * two programs. A key that one set holds is refused to the other until it is released; then real
 * key presses show what is heard.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createX11Hotkeys } from '../../src/desktop/hotkeys/x11-keys.ts';
import { canMakeScreen, startScreen } from './virtual-screen.ts';

test.runIf(canMakeScreen)(
  'a key is held by one program at a time, counts once while it repeats, and works with CapsLock',
  async () => {
    const screen = await startScreen();
    const [ours, theirs] = [createX11Hotkeys(screen.display), createX11Hotkeys(screen.display)];
    onTestFinished(() => {
      for (const hotkeys of [ours, theirs]) hotkeys.releaseAll();
      screen.stop();
    });
    const heard: string[] = [];
    const register = (accelerator: string) => ours.register(accelerator, () => heard.push(accelerator));

    await theirs.register('Ctrl+D', () => {});
    // "Control+D" and "Ctrl+D" name the same keys, so this is refused while the other program
    // holds them.
    expect(await register('Control+D')).toBe(false);
    await theirs.release('Ctrl+D');
    expect([await register('Control+D'), await register('Alt+-'), await register('F9')]).toEqual([true, true, true]);

    // Holding the keys for 1.2 seconds lets them repeat, yet they may be heard once.
    await screen.run('xdotool', ...'keydown ctrl+d sleep 1.2 keyup d keyup ctrl key alt+minus Caps_Lock F9'.split(' '));
    await expect.poll(() => heard).toEqual(['Control+D', 'Alt+-', 'F9']);
  },
);
