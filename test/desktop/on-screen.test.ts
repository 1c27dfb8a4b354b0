// Windows on a screen, under a window manager, with real keys and clicks.

import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { DeskWindow } from '../../src/desktop/desktop.ts';
import { next, type Rig, startRig } from './rig.ts';
import { HOME_PAGE, openWindow } from './site.ts';
import { canMakeScreen, startScreen, type VirtualScreen } from './virtual-screen.ts';

/**
 * The text area stops key events with Ctrl from bubbling, so a shortcut blocked by a listener
 * further up the page would get through.
 */
const PAGE = `<title>Ostrel</title><body style="margin: 0">
  <textarea autofocus style="width: 400px; height: 300px" onkeydown="event.ctrlKey && event.stopPropagation()"></textarea>`;

/**
 * The picture keeps the page from finishing its load, while the script already notes the last key
 * pressed.
 */
const SLOW_PAGE = `<script>addEventListener('keydown', ({ key }) => { globalThis.heard = key; })</script>
  <img src="slow.svg">`;

// These tests share one window and build on each other: the text "ab" typed early is cut and
// pasted by later ones, and the last test ends the program. Their order matters.
describe.runIf(canMakeScreen)('on a screen', () => {
  let screen: VirtualScreen;
  let rig: Rig;
  let window: DeskWindow;
  let picturesAsked = 0;
  // Holds back the answer for the slow picture until a test resolves it.
  const picture = Promise.withResolvers<void>();
  const keys = (...names: string[]) => screen.run('xdotool', 'key', ...names);
  const text = () => window.page.run('document.querySelector("textarea").value');
  // The window manager keeps this list of the windows it manages on the root window.
  const windowIds = async () => (await screen.run('xprop', '-root', '_NET_CLIENT_LIST')).match(/0x\w+/g) ?? [];
  const property = async (...asked: string[]) => screen.run('xprop', '-id', (await windowIds())[0] ?? '', ...asked);
  // Menus are drawn inside the page as an overlay, so the page itself can tell when one is open.
  const menuShown = () => vi.waitUntil(() => window.page.run('!!document.querySelector("desktop-overlay")'));
  const focused = () => vi.waitUntil(() => window.page.run('document.hasFocus()'));

  beforeAll(async () => {
    screen = await startScreen();
    const slowPicture = async () => {
      picturesAsked++;
      await picture.promise;
      return new Response(null, { status: 404 });
    };
    const pages = { '/index.html': PAGE, '/slow.html': SLOW_PAGE, '/slow.svg': slowPicture };
    rig = await startRig(pages, { env: { DISPLAY: screen.display } });
    window = await openWindow(rig.desktop, { scheme: 'site', minSize: { width: 700, height: 500 } });
    // Keys from xdotool go to the window that has the focus, so none may be sent before this.
    await focused();
  });
  afterAll(async () => {
    // The browser draws on the virtual screen, so it is stopped first.
    await rig.stop();
    screen.stop();
  });

  test('the window is bare and centred, with our name and icon', async () => {
    await expect.poll(() => window.page.run('[innerWidth, innerHeight]')).toEqual([900, 600]);
    // Centred on a screen of 1600 × 1000: (1600 − 900) / 2 = 350 and (1000 − 600) / 2 = 200.
    expect(window.bounds).toEqual({ x: 350, y: 200, width: 900, height: 600 });
    await expect.poll(() => property('_NET_WM_NAME', 'WM_CLASS')).toMatch(/= "Ostrel"\n.*, "Ostrel"$/);
    const pixels = async () => (await property('-f', '_NET_WM_ICON', '32c', '_NET_WM_ICON')).split(',').map(Number);
    // Takes green from bits 8 to 15 and red from bits 16 to 23. Parts of the output that are not
    // numbers shift to 0 and so are not mint.
    const isMint = (pixel: number) => ((pixel >> 8) & 255) - ((pixel >> 16) & 255) > 60;
    await expect.poll(async () => (await pixels()).some(isMint)).toBe(true);
  });

  test('displays and the pointer are in the same space as the window', async () => {
    const { screens } = rig.desktop;
    await screen.run('xdotool', 'mousemove', 412, 345);
    expect(await screens.pointer()).toEqual({ x: 412, y: 345 });
    // The point lies left of the screen, and the nearest display still answers.
    expect(screens.nearest({ x: -50, y: 10 }).bounds).toEqual({ x: 0, y: 0, width: 1600, height: 1000 });
  });

  test('the browser’s shortcuts do nothing, even where the page stops the event', async () => {
    // The shortcuts stand between "a" and "b": a reload would have lost the "a", and a new tab or
    // window would have taken the "b".
    await keys('a', 'ctrl+t', 'ctrl+n', 'ctrl+r', 'F5', 'ctrl+p', 'ctrl+f', 'ctrl+shift+i', 'F12', 'alt+Left', 'b');
    await expect.poll(text).toBe('ab');
    expect(await windowIds()).toHaveLength(1);
  });

  test('the text menu cuts and pastes', async () => {
    await keys('ctrl+a', 'Menu');
    await menuShown();
    await keys('Down', 'Return');
    await expect.poll(text).toBe('');

    await screen.run('xdotool', 'mousemove', 450, 400, 'click', 3);
    await menuShown();
    // The height is 400 + 5 + 56 + 14 = 475: past two rows of 28 and into the middle of the third,
    // which pastes.
    await screen.run('xdotool', 'mousemove', 480, 400 + 5 + 2 * 28 + 14, 'click', 1);
    await expect.poll(text).toBe('ab');
  });

  test('Alt calls the menu bar, whose entries run', async () => {
    const walkthrough = vi.fn();
    rig.desktop.menu.install([
      { label: 'View', entries: [{ role: 'actualSize' }, 'separator', { role: 'zoomIn' }] },
      { label: 'Help', entries: [{ label: 'Show Walkthrough', run: walkthrough }] },
    ]);
    const pick = async (...path: string[]) => {
      await keys('alt');
      await menuShown();
      await keys(...path, 'Return');
    };
    // Right goes from View to Help, and Down to its one entry.
    await pick('Right', 'Down');
    await expect.poll(() => walkthrough.mock.calls).toEqual([[]]);
    // The second Down passes over the separator and lands on zooming in.
    await pick('Down', 'Down');
    await expect.poll(() => window.page.run('devicePixelRatio')).toBeCloseTo(1.1);
    await pick('Down');
    await expect.poll(() => window.page.run('devicePixelRatio')).toBe(1);
    // Calling and walking the menu bar must not have typed into the page.
    expect(await text()).toBe('ab');

    // Shift+F10 calls the text menu and nothing else, whichever key is let go first.
    await keys('ctrl+a');
    await screen.run('xdotool', 'keydown', 'shift', 'keydown', 'F10', 'keyup', 'shift', 'keyup', 'F10');
    await menuShown();
    await keys('Down', 'Return');
    await expect.poll(text).toBe('');
    await keys('ctrl+v');
    await expect.poll(text).toBe('ab');
  });

  test('it hides, shows, notices being minimised, and keeps its smallest size', async () => {
    const [id = ''] = await windowIds();
    window.hide();
    await expect.poll(() => property('WM_STATE')).toContain('Iconic');
    // A hidden window is "Iconic" to the window manager as well, so that state alone must not
    // count as minimised.
    expect([window.visible, window.minimised]).toEqual([false, false]);
    window.show();
    await expect.poll(() => property('WM_STATE')).toContain('Normal');
    await focused();

    await screen.run('xdotool', 'windowminimize', id);
    await expect.poll(() => window.minimised).toBe(true);
    window.restore();
    await expect.poll(() => property('WM_STATE')).toContain('Normal');

    await screen.run('xdotool', 'windowsize', id, 600, 550);
    // The width asked for, 600, is raised to the minimum of 700; the height of 550 is above its
    // minimum of 500 and stays.
    await expect.poll(() => window.page.run('[innerWidth, innerHeight]')).toEqual([700, 550]);
  });

  test('Escape does not stop a page that is still loading', async () => {
    const loaded = window.page.load('site://app/slow.html');
    // Once the picture has been asked for, the page is in the middle of loading.
    await expect.poll(() => picturesAsked).toBe(1);
    await focused();
    await keys('Escape');
    // The page hears it once it is painted; before that, it begins anew.
    const isOver = async () => picturesAsked === 2 || window.page.run('globalThis.heard === "Escape"');
    await expect.poll(isOver).toBe(true);
    // Released only after Escape has had its effect; until then `loaded` cannot settle.
    picture.resolve();
    await loaded;
    await window.page.load(HOME_PAGE);
  });

  test('a close by the user can be stopped, again and again, also in a page that nobody has touched', async () => {
    // The reload gives a fresh page that has had no click or key.
    const loaded = next((run) => window.page.on('loaded', run));
    window.page.reload();
    await loaded;
    window.focus();
    await focused();
    let asks = 0;
    // Stops the first two closes. At the third, `3 < 3` is false, so the window goes and, being
    // the last, ends the program.
    window.on('closeAsked', (ask) => ++asks < 3 && ask.stop());

    for (const [count, key] of [
      [1, 'alt+F4'],
      [2, 'ctrl+w'],
    ] as const) {
      await keys(key);
      await expect.poll(() => asks).toBe(count);
      expect(await window.page.run('probe.ask("echo", "running")')).toBe('running');
      await focused();
    }
    await keys('alt+F4');
    expect(await rig.exitCode).toBe(0);
  });
});
