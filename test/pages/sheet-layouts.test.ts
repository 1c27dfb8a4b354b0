// The sheet's layouts and branding, in the window that offers them.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { PageChrome } from '../../src/shared/page-chrome.ts';
import { boxOf } from '../support/lightbox.ts';
import { step } from '../support/locators.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import type { WindowOptions } from './browser.ts';
import { openWindow } from './window.ts';

/**
 * The instructions run from one to five sentences, so neighbouring cards differ in height: step 11
 * (index 10) has one sentence and step 12 has two. Indexes 6 and 13 have an empty frame path, so
 * steps 7 and 14 come without a picture.
 */
const steps = Array.from({ length: 20 }, (_, index) => ({
  instruction: 'Check the seal and sign the log. '.repeat(1 + (index % 5)),
  notes: 'Wear gloves.',
  frame_path: index % 7 === 6 ? '' : '/frames/portal-list.png',
}));
const { doc } = fakeSop('vat', 'Clean the vat', { steps, overview: 'After every shift.', warnings: ['Hot.'] });

async function popOut(chrome: PageChrome, look: WindowOptions = {}) {
  // This comes after the spread of look, so the answer with the document and the chrome wins over
  // a prepare that a caller might pass in.
  const prepare: WindowOptions['prepare'] = (main) =>
    main.answer('popout-get-doc', () => ({ ok: true, id: 'vat', doc, chrome }));
  const { page } = await openWindow({ ...look, prepare }, 'popout');
  await step(page, 1).waitFor();
  return page;
}

/**
 * The layout attribute alone is not enough. The second half of the selector also waits until no
 * element inside carries an inline view-transition style, so boxes are not measured in the middle
 * of a swap.
 */
const settledIn = (page: Page, layout: string) =>
  page.locator(`[data-layout="${layout}"]:not(:has([style*="view-transition"]))`).waitFor();

test.for(['no-preference', 'reduce'] as const)(
  'the card being read keeps its height through every swap, while pictures still load (motion: %s)',
  async (reducedMotion) => {
    const page = await popOut({}, { reducedMotion, viewport: { width: 760, height: 500 } });
    // A route handler that neither answers nor continues leaves the request pending, so pictures
    // requested from here on stay unloaded for the rest of the test.
    await page.route('**/*.png*', () => {});
    await step(page, 11).evaluate((card) => card.scrollIntoView());
    // Each layout is compared with this one starting position and not with the layout before it,
    // so small shifts cannot add up unnoticed.
    const top = (await boxOf(step(page, 11))).y;
    const radio = (name: string) => page.getByRole('radio', { name });
    const seen = [];
    for (const name of ['Two-Column', 'Quadrant', 'Standard']) {
      await radio(name).click();
      await settledIn(page, name.toLowerCase());
      const [card, next] = [await boxOf(step(page, 11)), await boxOf(step(page, 12))];
      expect(Math.abs(card.y - top)).toBeLessThan(2);
      seen.push({ across: card.y === next.y, tip: await step(page, 11).getByText('Wear gloves.').isVisible() });
    }
    expect(seen).toEqual([
      { across: false, tip: false },
      { across: true, tip: false },
      { across: false, tip: true },
    ]);

    // The three clicks happen inside one evaluate, with no wait for a layout between them. The
    // last one, index 2, has to win, and the wait below names it as quadrant.
    await page.getByRole('radio').evaluateAll((radios: HTMLElement[]) => {
      for (const index of [1, 0, 2]) radios[index]?.click();
    });
    await settledIn(page, 'quadrant');
  },
);

/**
 * innerText gives the text as it is rendered, after any change of case by the styles, which
 * matters for the banner.
 */
const looksOf = (page: Page) =>
  Promise.all([
    page
      .locator('.disc')
      .first()
      .evaluate((disc) => getComputedStyle(disc).backgroundColor),
    page.locator('.sheet-facts dd').nth(2).innerText(),
    page.locator('.sheet-brand, .sheet-heading').allInnerTexts(),
  ]);

test('a sheet wears its brand and language', async () => {
  const page = await popOut({
    brandColor: 'navy',
    brandText: '#102030',
    locale: 'de',
    bannerText: 'Anweisung',
    labels: { procedure: 'Ablauf' },
  });
  // Navy is rgb(0, 0, 128), and the German locale shapes the date. Only the procedure label was
  // given, so "Warnings" keeps its default wording despite the locale.
  expect(await looksOf(page)).toEqual(['rgb(0, 0, 128)', '4. September 2025', ['ANWEISUNG', 'Ablauf', 'Warnings']]);
  expect(await page.getByText('Ablauf').evaluate((title) => getComputedStyle(title).color)).toBe('rgb(16, 32, 48)');
});

test('a colour or locale that cannot be read falls back to the default', async () => {
  // With bannerCustom the text keeps its own case, while the banner in the test above comes out in
  // capitals.
  const page = await popOut({ brandColor: 'loud', locale: 'not a locale', bannerText: 'eLab', bannerCustom: true });
  expect(await looksOf(page)).toEqual(['rgb(94, 203, 161)', 'September 4, 2025', ['eLab', 'Procedure', 'Warnings']]);
});
