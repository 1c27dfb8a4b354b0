/*
 * Checks on a virtual X screen that windows which were made to refuse the keyboard for a
 * screenshot accept it again afterwards. The windows named Ostrel match `own` in the scene, and
 * xprop reads from WM_HINTS whether the main one takes keys.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { openX11Source } from '../../src/main/capture/grabber/x11-source.ts';
import { startOtherProgram } from './other-program.ts';
import { canMakeScreen, startScreen } from './virtual-screen.ts';

test.runIf(canMakeScreen)(
  'our windows take the keys again after a screenshot, also when one of them closes',
  async () => {
    const screen = await startScreen();
    onTestFinished(screen.stop);
    vi.stubEnv('DISPLAY', screen.display);
    const { open } = await startOtherProgram(screen);
    const place = { x: 0, y: 0, width: 100, height: 100 };
    const [overlay, main] = [await open('Ostrel', 'Pick', 0, place), await open('Ostrel', 'Library', 0, place)];
    const sheet = await open('Sheet', 'Orders', 0, place);
    const takesKeys = async () => (await screen.run('xprop', '-id', main, 'WM_HINTS')).includes('focus: True');

    const [source, scene] = [await openX11Source(), { displays: [], own: { name: 'Ostrel', pid: 1 } }];
    await source.refuseFocus?.(scene);
    expect(await takesKeys()).toBe(false);
    // Left pending on purpose, so that the overlay closes while the focus is being given back. The
    // main window has to recover all the same.
    const returning = source.giveFocusBack?.(scene, sheet);
    await screen.run('xdotool', 'windowclose', overlay);
    await returning;
    expect(await takesKeys()).toBe(true);
  },
);
