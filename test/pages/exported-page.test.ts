/*
 * Builds a four-step SOP as a quadrant page, opens it in an installed browser and checks the
 * layout twice: by measuring the cards on screen, and by reading the text back from a printed PDF.
 */
import { chromium } from 'playwright-core';
import { expect, test } from 'vitest';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import { readBranding } from '../../src/main/export/branding.ts';
import { toExportSop } from '../../src/main/export/export-sop.ts';
import { sopHtml } from '../../src/main/export/html/sop-html.ts';
import { readPdf } from '../support/exported-files.ts';
import { pngPicture } from '../support/sop-package.ts';

/**
 * Runs inside the page, so it can use nothing from this module and returns plain values only.
 */
const cardsIn = () =>
  [...document.querySelectorAll('.quad-cell')].map((card) => {
    const picture = card.querySelector('img')?.getBoundingClientRect();
    const parts = [card, ...card.querySelectorAll('div')];
    // Both heights are whole numbers, so one pixel of difference may be mere rounding and does not
    // count as cut.
    const isCut = parts.some((part) => part.scrollHeight > part.clientHeight + 1);
    return { isCut, pictureAt: picture && Math.round(picture.top) };
  });

test('no quadrant card cuts its text, on a screen or on paper, and the pictures of a pair line up', async () => {
  // The line counts set a short text beside a long one in each pair: 1 with 20, and 150 with 2.
  const instructions = [1, 20, 150, 2].map((lines) =>
    Array.from({ length: lines }, (_, at) => `${at + 1}. Open valve ${at + 1} slowly.`).join('\n'),
  );
  const steps = instructions.map((instruction, at) => ({ step_number: at + 1, heading: 'Valves', instruction }));
  const contents = { lang: 'en', translatedFrom: null, hints: true, includeChangelog: true };
  const sop = toExportSop({ title: 'Valves', steps }, Array(4).fill(pngPicture(160, 90)), contents);
  const html = await sopHtml(sop, await readBranding({}, Promise.reject), 'quadrant');

  await using browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  const page = await browser.newPage();
  await page.setContent(String(Buffer.from(html)));
  const cards = await page.evaluate(cardsIn);
  expect(cards.map(({ isCut }) => isCut)).toEqual([false, false, false, false]);
  expect([cards[0]?.pictureAt, cards[2]?.pictureAt]).toEqual([cards[1]?.pictureAt, cards[3]?.pictureAt]);

  const { pages } = await readPdf(await page.pdf({ format: 'Letter' }));
  // Printing breaks lines wherever they fill up, so runs of white space become one space before
  // the search.
  const printed = pages.join(' ').replace(/\s+/g, ' ');
  const lost = instructions.flatMap((text) => text.split('\n')).filter((line) => !printed.includes(line));
  expect(lost).toEqual([]);
});
