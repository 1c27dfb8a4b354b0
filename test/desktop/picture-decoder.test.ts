/*
 * Decodes pictures in pages of the real browser and compares size and pixels with what was drawn.
 * Failures are checked by the sentence the user would read. Where timing or the use of profiles
 * matters, the clock or `openPage` is wrapped and the rest of the desktop is passed on as it is.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Page, PageRules, Profile } from '../../src/desktop/desktop.ts';
import { pictureSentence } from '../../src/main/pictures/pixels.ts';
import { createSandboxDecoder } from '../../src/main/pictures/sandbox-decoder.ts';
import { APP_SCHEME } from '../../src/main/shell/pages/app-scheme.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { plainPicture } from '../support/pictures.ts';
import { type Rig, startRig } from './rig.ts';

let rig: Rig;
beforeAll(async () => {
  rig = await startRig({}, { schemes: [APP_SCHEME] });
});
afterAll(() => rig.stop());

test('a picture comes back upright and with its own pixels; a broken, huge or hanging one costs only itself', async () => {
  let hangs = false;
  // Reads `hangs` at each call, so one decoder can be made to time out at once and then work
  // normally again.
  const clock = { ...systemClock, after: (ms: number, run: () => void) => systemClock.after(hangs ? 0 : ms, run) };
  const decode = createSandboxDecoder({ desktop: rig.desktop, clock });
  const sentenceFor = (decoding: Promise<unknown>) => decoding.catch((error) => pictureSentence('It', error));
  const png = await plainPicture({ width: 40, height: 10, color: '#102030' });

  // Keeps the PNG signature, which is 8 bytes long, so the data still looks like a picture until
  // it is read further.
  const broken = Buffer.concat([png.subarray(0, 12), Buffer.alloc(200, 7)]);
  expect(await sentenceFor(decode(broken))).toBe('It is damaged and can’t be read.');
  // The picture has 40 × 10 = 400 pixels, one over this limit; a limit of exactly 400 is accepted
  // below.
  expect(await sentenceFor(decode(png, { maxPixels: 399 }))).toBe('It is too large.');
  hangs = true;
  expect(await sentenceFor(decode(png))).toBe('It took too long to read.');
  hangs = false;

  const smaller = await decode(png, { longestSide: 20 });
  // Half the size is 20 × 5 = 100 pixels of four bytes each, hence 400.
  expect([smaller.width, smaller.height, smaller.data.length]).toEqual([20, 5, 400]);

  // Orientation 6 asks for a quarter turn, so 40 × 10 must come back as 10 × 40.
  const turned = await sharp(png).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const [plain, photo] = await Promise.all([decode(png, { maxPixels: 400 }), decode(turned)]);
  expect([plain.width, plain.height, ...plain.data.subarray(-4)]).toEqual([40, 10, 16, 32, 48, 255]);
  expect([photo.width, photo.height]).toEqual([10, 40]);
});

test('several pictures are decoded at once, and no two of them in the same profile', async () => {
  const { windows } = rig.desktop;
  const opened: { page: Page; profile?: Profile }[] = [];
  let mostAtOnce = 0;
  // Notes which profiles belong to pages still alive and fails if the new page would share one of
  // them.
  function openPage(rules: PageRules): Page {
    const working = opened.filter(({ page }) => !page.destroyed).map(({ profile }) => profile);
    expect(working).not.toContain(rules.profile);
    mostAtOnce = Math.max(mostAtOnce, working.length + 1);
    const page = windows.openPage(rules);
    opened.push({ page, profile: rules.profile });
    return page;
  }
  const desktop = { ...rig.desktop, windows: { ...windows, openPage } };
  const decode = createSandboxDecoder({ desktop, clock: systemClock });
  // Each picture has its own red, so results handed to the wrong caller would show.
  const reds = [10, 20, 30, 40, 50, 60];
  const pictures = await Promise.all(reds.map((red) => plainPicture({ color: `rgb(${red}, 0, 0)` })));
  const decoded = await Promise.all(pictures.map((picture) => decode(picture)));
  expect(decoded.map(({ data }) => data[0])).toEqual(reds);
  expect(mostAtOnce).toBeGreaterThan(1);
});

test('a picture that asks to be shown at half its size comes back whole', async () => {
  const decode = createSandboxDecoder({ desktop: rig.desktop, clock: systemClock });
  // 144 dots per inch is twice the usual 72, which a browser can take as a wish to be shown at
  // half size.
  const dense = await sharp(await plainPicture({ width: 40, height: 10 }))
    .jpeg()
    .withMetadata({ density: 144 })
    .toBuffer();
  // Finds the EXIF entry for the width (2) or height (3) by its little-endian tag and type. The
  // value follows 8 bytes after the start of the entry, and sides this small fit into its lowest
  // byte.
  const setSide = (tag: number, side: number) => dense.writeUInt8(side, dense.indexOf(Buffer.from([tag, 0xa0, 4])) + 8);
  setSide(2, 20);
  setSide(3, 5);
  const { width, height } = await decode(dense);
  expect([width, height]).toEqual([40, 10]);
});
