// How the window looks: theme, marker colour, contrast, motion.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openWindow } from './window.ts';

/**
 * The whole attribute is compared, so "polish" also proves that "dark" has gone.
 */
const bodyClasses = (page: Page) => expect.poll(() => page.locator('body').getAttribute('class'));

test('the theme follows the system until the settings choose one, before signing in too', async () => {
  const { page, main } = await openWindow({
    colorScheme: 'dark',
    prepare: ({ device }) => Object.assign(device, { signedIn: false }),
  });
  await bodyClasses(page).toBe('polish dark');
  await page.emulateMedia({ colorScheme: 'light' });
  await bodyClasses(page).toBe('polish');
  // The system still says light at this point, so the dark seen after the reload can only come
  // from the preference.
  main.device.prefs.appearance = 'dark';
  await page.reload();
  await bodyClasses(page).toBe('polish dark');
});

/** Text colour on ground colour, as the blocks use them. "a+b" is b laid over a. */
const READABLE = [
  ...['ink', 'ink-2', 'ink-3', 'danger', 'warn', 'proc', 'hl-text'].flatMap((text) =>
    ['canvas', 'chrome', 'paper'].map((ground) => [text, ground]),
  ),
  ['on-ink', 'ink'],
  ['on-danger', 'danger'],
  ['hl-ink', 'hl'],
  ['hl-text', 'hl-soft'],
  ['ink', 'hl-selected'],
  ['ink-2', 'paper+hover+press'],
  ['warn', 'warn-soft'],
  ['ink-3', 'paper+hover'],
  ['ink-3', 'chrome+hover'],
];

/**
 * This is sent into the page by `page.evaluate`, so it may use only its argument and browser
 * globals. A helper or constant from the test module would be undefined there, which is why
 * `luminance` is nested.
 */
function faintPairs(pairs: string[][]): string[][] {
  const canvas = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const probe = document.body.appendChild(document.createElement('i'));
  function luminance(layers: string) {
    if (!canvas) throw new Error('No canvas');
    // Layers are painted in order on the same pixel, so a translucent one blends with what lies
    // below. For "paper+hover" that is paper first, then hover. The first layer must be opaque, or
    // the colour measured before it shines through.
    for (const token of layers.split('+')) {
      // A canvas cannot resolve `var()`, so the probe element turns the token into a computed
      // colour first.
      probe.style.color = `var(--${token})`;
      canvas.fillStyle = getComputedStyle(probe).color;
      canvas.fillRect(0, 0, 1, 1);
    }
    const linear = (byte: number) => (byte <= 10 ? byte / 3294.6 : ((byte / 255 + 0.055) / 1.055) ** 2.4);
    const [red = 0, green = 0, blue = 0] = [...canvas.getImageData(0, 0, 1, 1).data].map(linear);
    // The 0.05 of the contrast formula is added here, so the caller only divides: white gives
    // 1.05, black 0.05, and their ratio is 21. A pair below 4.5 is returned as too faint.
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue + 0.05;
  }
  return pairs.filter((pair) => Math.max(...pair.map(luminance)) / Math.min(...pair.map(luminance)) < 4.5);
}

test('text can be read in both themes, whatever marker the user picks', async () => {
  const { page, main } = await openWindow();
  const marker = () => page.evaluate(() => getComputedStyle(document.body).getPropertyValue('--hl'));
  for (const appearance of ['light', 'dark'] as const) {
    for (const highlightColor of ['#5ecba1', '#ffe600', '#101040']) {
      main.device.prefs = { appearance, documentBranding: { highlightColor } };
      main.emit('managed-settings-changed');
      // The list ends on another colour than it starts with, so the value awaited differs from the
      // one of the round before, even when the theme changes. Without the wait the old colours
      // could be measured.
      await expect.poll(marker).toBe(highlightColor);
      expect(await page.evaluate(faintPairs, READABLE), `${appearance} ${highlightColor}`).toEqual([]);
    }
  }
});

test('the ring stands still for those who asked for less motion', async () => {
  // Holding the sign-in check keeps the start screen, and its moving ring, in place for as long as
  // the test needs it.
  const { page } = await openWindow({ prepare: (main) => main.hold('auth-check') });
  const moving = () => page.evaluate(() => document.getAnimations().length);
  await page.getByText('Starting Ostrel…').waitFor();
  expect(await moving()).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await expect.poll(moving).toBe(0);
});
