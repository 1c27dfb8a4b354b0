// Names are drawn as screens show them, blurred by typing them, and looked for letter by letter on what comes out.

import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { chromium, type Page } from 'playwright-core';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../../src/desktop/find-browser.ts';
import type { Rect } from '../../src/shared/rects.ts';
import { asDataUrl, startBlurs } from '../support/blur-rig.ts';
import { LONG } from '../support/patience.ts';
import { startReader } from '../support/reading.ts';

/** Each way is named by its class. */
const WAYS = `
  <p class="tiny">Checked by {} this morning.</p>
  <p class="small">Checked by {} this morning.</p>
  <p class="text">Please ask {} first.</p>
  <h1 class="heading">{}</h1>
  <p class="bold"><b>{}</b>, line manager</p>
  <p class="italic"><i>{}</i> was here</p>
  <p class="struck">Not <s>{}</s> any more</p>
  <p class="mono">4711;{};120.00;open</p>
  <p class="label">Name:{}</p>
  <p class="button"><span>{}</span></p>
  <table><tr><td>4711<td class="cell">{}<td>120.00<tr><td>4712<td>Bo Lindt<td>88.10</table>
  <div class="card narrow">{}</div>
  <div class="chat narrow">Ask {} about it</div>
  <p class="log">10:22:31 INFO request accepted from the gateway, operator {}, session kept for nine hundred seconds</p>`;

const fontFile = createRequire(import.meta.url).resolve('inter-ui/variable/InterVariable.woff2');
/**
 * The font travels inside the style as a data URL, because a page filled by `setContent` has no
 * server to fetch it from.
 */
const STYLE = `
  @font-face { font-family: Inter; src: url(data:font/woff2;base64,${readFileSync(fontFile, 'base64')}) }
  body { font: 14px Inter; margin: 16px; width: 760px } p, h1, div { margin: 0 0 14px } td { padding: 4px 12px }
  .tiny { font-size: 11px } .small { font-size: 12px } .heading { font-size: 30px } .mono { font-family: monospace }
  .button span { background: #1b5fc1; color: #fff; padding: 8px 14px; border-radius: 6px } .log { font-size: 12px }
  .narrow { width: min-content; background: #8883; padding: 10px }`;

/**
 * One page serves all names in turn; `draw` replaces its whole content each time.
 */
let page: Page;
beforeAll(async () => {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  page = await browser.newPage({ viewport: { width: 800, height: 600 } });
  return () => browser.close();
});

/**
 * Puts the name into every way of drawing it, then returns a picture of the full page along with
 * one box for each visible letter. The page is neither scrolled nor scaled, so the boxes, in CSS
 * pixels, are also pixel positions in the picture.
 */
async function draw(name: string, colours: string) {
  await page.setContent(
    `<style>${STYLE} body { ${colours} }</style>${WAYS.replaceAll('{}', `<span data-name>${name}</span>`)}`,
  );
  const letters = await page.evaluate(async () => {
    // Boxes measured before the font has loaded would belong to a fallback font and miss the
    // letters in the screenshot.
    await document.fonts.ready;
    return [...document.querySelectorAll('[data-name]')].flatMap((span) => {
      const [text, way] = [span.firstChild as Text, span.closest('[class]')?.className ?? ''];
      // The spread counts whole characters while a `Range` counts UTF-16 units. The two agree for
      // the names below; a name with an emoji would shift the boxes after it.
      return [...text.data].flatMap((letter, at) => {
        const range = new Range();
        range.setStart(text, at);
        range.setEnd(text, at + 1);
        const { x, y, width, height } = range.getBoundingClientRect();
        // Spaces are left out, since there is nothing of them to find.
        return letter.trim() ? [{ letter, way, box: [x, y, width, height] as Rect }] : [];
      });
    });
  });
  return { png: await page.screenshot({ fullPage: true }), letters };
}

/** Under a cover there are two colours; a letter has many. */
async function lettersLeft(covered: Buffer, letters: Awaited<ReturnType<typeof draw>>['letters']): Promise<string[]> {
  // Without alpha a pixel takes three bytes, which the `3 * at` below relies on.
  const { data, info } = await sharp(covered).removeAlpha().raw().toBuffer({ resolveWithObject: true });
  return letters.flatMap(({ letter, way, box }) => {
    const [x, y, w, h] = box.map(Math.round) as Rect;
    const colours = new Set<string>();
    for (let row = y; row < y + h; row++) {
      // `at` counts pixels from the top left of the picture. In one 800 wide, row 2 and column 10
      // give pixel 1610, whose colour is in bytes 4830 to 4832.
      for (let at = row * info.width + x; at < row * info.width + x + w; at++)
        colours.add(data.subarray(3 * at, 3 * at + 3).join());
    }
    // The limit of 8 leaves room for a few mixed shades at the edge of a cover, while the smoothed
    // outline of a letter brings many more.
    return colours.size > 8 ? [`${way}: ${letter}`] : [];
  });
}

test.for([
  ['Gwendolyn Archer', 'background: #fff; color: #222'],
  ['Jürgen Weißhaupt', 'background: #16181d; color: #dcdfe6'],
  ['Łukasz Żółkiewski', 'background: #fff; color: #222'],
  ['Trần Thị Hương', 'background: #16181d; color: #dcdfe6'],
])('no letter of %s is left, however it is drawn', async ([name = '', colours = '']) => {
  const { png, letters } = await draw(name, colours);
  // A check on the measure itself: before blurring, more than half of the letters must be found.
  // Otherwise an empty list at the end would prove nothing.
  expect((await lettersLeft(png, letters)).length).toBeGreaterThan(letters.length / 2);
  const { sop } = startBlurs(undefined, () => startReader());
  await sop.open();
  await sop.give([{ key: 's', src: asDataUrl(png) }]);
  await sop.op({ op: 'text', text: name });
  // Baking waits until the one picture has been read, because the typed name has to be found in it
  // first.
  await expect.poll(sop.view, LONG).toMatchObject({ reading: false, read: 1 });
  const reply = await sop.bake();
  const covered = (reply.ok && reply.images?.s) || '';
  // The part after the comma of the data URL is the picture itself. The boxes come from the
  // uncovered drawing, so the baked picture must keep its size for them to fit.
  expect(await lettersLeft(Buffer.from(covered.split(',')[1] ?? '', 'base64'), letters)).toEqual([]);
});
