// Pictures in the real program: opening an SOP of added photos, and drawing, zooming and turning in the picture editor,
// each beside a bare page that does the least that would look the same.

import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { ensureBuilt } from '../scripts/build-pages.ts';
import type { Mark } from '../src/shared/marks.ts';
import { acceptAgreement, signIn } from '../test/roads/first-steps.ts';
import { screenOf } from '../test/roads/screen.ts';
import { boxOf, lightboxOn } from '../test/support/lightbox.ts';
import { item } from '../test/support/locators.ts';
import { pngPicture, writeSop } from '../test/support/sop-package.ts';
import { startTestService } from '../test/support/test-service.ts';
import { registerLibrary } from '../test/support/test-team.ts';
import { type Line, median } from './line.ts';
import { eventToScreenMs, heapMegabytes } from './support/in-page.ts';
import { openStage } from './support/subjects.ts';

/**
 * Fills a library with pictures, starts the real program and a bare page side by side, and
 * measures opening, pointer work, turning and memory in that order. The steps depend on each
 * other: the bare page is copied from the open picture editor, and the turns later use the image
 * in that copy. Each photo has 4 MB of added bytes, and each round has an SOP of its own, so no
 * timed opening meets one that was opened before.
 */
const PHOTOS = { count: 25, bytes: 4_000_000, rounds: [1, 2, 3, 4, 5] };
/**
 * 200 pictures with each tenth one turned gives 20 turns.
 */
const WALK = { pictures: 200, turnEvery: 10 };
const MOVES = 90;
const MOVE_GAP_MS = 25;
const NOTICEABLE_MS = 50;
const SAMPLE = path.join(import.meta.dirname, '../src/pages/screens/account/sample/portal-list.png');

/** 199 marks, so that one more can be drawn: 50 strokes of 1,000 points, and boxes. */
function manyMarks(): Mark[] {
  // One stroke as a flat list of x and y in turn, 2,000 numbers for 1,000 points. Row 3 waves
  // between 5 and 7 while x runs from 0 to 99.9.
  const wave = (row: number) => Array.from({ length: 1000 }, (_, at) => [at / 10, row * 2 + Math.sin(at / 3)]).flat();
  return [
    ...Array.from({ length: 50 }, (_, row): Mark => ({ type: 'pen', points: wave(row) })),
    ...Array.from({ length: 149 }, (_, n): Mark => ({ type: 'rect', x: (n % 15) * 6, y: n / 2, w: 9, h: 9 })),
  ];
}

async function fill(library: string, screenshot: Buffer) {
  const write = (title: string, draft: Parameters<typeof writeSop>[1]) =>
    writeSop(path.join(library, `${title}.ostrel`), draft);
  // The random bytes follow the end of the PNG. They make the file large, while the picture that
  // has to be decoded stays small.
  const photos = Array.from({ length: PHOTOS.count }, () => ({
    picture: Buffer.concat([pngPicture(1280, 720), randomBytes(PHOTOS.bytes)]),
  }));
  // The same pictures again. The edited path is the one thing in which these steps differ from the
  // captured ones.
  const added = photos.map((step, index) => ({ ...step, edited_path: `frames/shot_${index + 1}.png` }));
  for (const round of PHOTOS.rounds) {
    await write(`captured ${round}`, { steps: photos });
    await write(`added ${round}`, { steps: added });
  }
  // The first step has the marks for the pointer work. The second has the same screenshot without
  // them, for the turns.
  await write('marks', { steps: [{ picture: screenshot, annotations: manyMarks() }, { picture: screenshot }] });
  // `fill` puts the same object in each place, so 200 steps need one buffer in memory here.
  await write('walk', { steps: Array(WALK.pictures).fill({ picture: await sharp(SAMPLE).toBuffer() }) });
}

async function openingLine(page: Page): Promise<Line> {
  const { step, back } = screenOf(page);
  const times: Record<'added' | 'captured', number[]> = { added: [], captured: [] };
  for (const round of PHOTOS.rounds) {
    // Whichever goes first pays for what the other leaves warm.
    for (const [kind, taken] of round % 2 ? Object.entries(times) : Object.entries(times).reverse()) {
      const start = performance.now();
      await item(page, `${kind} ${round}`).click();
      // `decode` settles when the image is ready to be drawn, so the time ends with a picture and
      // not with an empty frame.
      await step(1)
        .locator('img')
        .evaluate((image: HTMLImageElement) => image.decode());
      taken.push(performance.now() - start);
      await back();
    }
  }
  const [ours, limit] = [median(times.added), median(times.captured)];
  return { name: `opening an SOP of ${PHOTOS.count} added photos`, ours, limit, against: 'captured frames', aim: 1.2 };
}

async function repeatedMs(page: Page, type: string, act: (count: number) => Promise<void>): Promise<number> {
  const times = await eventToScreenMs(page, type, async () => {
    // The next move waits for both the action and the pause, so moves are at least 25 ms apart and
    // never pile up. 90 of them take 2.25 seconds or more.
    for (let count = 0; count < MOVES; count++) await Promise.all([act(count), sleep(MOVE_GAP_MS)]);
  });
  return median(times);
}

async function dragMs(page: Page, [x, y]: [number, number]): Promise<number> {
  await page.mouse.move(x, y);
  await page.mouse.down();
  // Each move goes two pixels right and one down, so the last one ends 178 and 89 pixels from the
  // start.
  const ms = await repeatedMs(page, 'pointermove', (count) => page.mouse.move(x + 2 * count, y + count));
  await page.mouse.up();
  return ms;
}

/**
 * Five steps in, then five out, so each ten end where they began and the zoom doesn't run off in
 * one direction.
 */
const wheelMs = (page: Page) => repeatedMs(page, 'wheel', (count) => page.mouse.wheel(0, count % 10 < 5 ? -120 : 120));

/** The editor's own picture and SVG, with one element that follows the pointer and one transform for the wheel. */
async function copyToBarePage(page: Page, bare: Page, screenshot: Buffer) {
  const { frame } = lightboxOn(page);
  const { x, y, width, height } = await boxOf(frame);
  // The bare page gets the same viewport, so the box measured above lies at the same place there
  // and the same pointer path crosses it.
  await bare.setViewportSize(await page.evaluate(() => ({ width: innerWidth, height: innerHeight })));
  await bare.setContent(`<style>img, svg, p { position: absolute; margin: 0; width: 100%; height: 100% }</style>
    <div style="position: absolute; left: ${x}px; top: ${y}px; width: ${width}px; height: ${height}px; overflow: clip">
    <p><img src="data:image/png;base64,${screenshot.toString('base64')}">
    ${await frame.locator('svg').evaluate((svg) => svg.outerHTML)}</p></div>`);
  // These listeners run in the bare page and do one change for each event, without any of the
  // program's own code.
  await bare.locator('p').evaluate((view: HTMLElement) => {
    let scale = 1;
    const moved = view.querySelector('rect');
    addEventListener('pointermove', ({ clientX }) => moved?.setAttribute('x', String(clientX)));
    const zoom = (event: WheelEvent) => {
      event.preventDefault();
      // One step of -120 multiplies the scale by about 1.24. Five of them reach about 2.94, and
      // the five steps back return it to 1.
      scale *= Math.exp(-event.deltaY * 0.0018);
      view.style.transform = `scale(${scale})`;
    };
    // Browsers treat wheel listeners on the window as passive by default, and `preventDefault`
    // would then have no effect.
    addEventListener('wheel', zoom, { passive: false });
  });
}

async function pointerLines(page: Page, bare: Page): Promise<Line[]> {
  const box = lightboxOn(page);
  const start = await box.onScreen([40, 40]);
  // Done before the pen is chosen, so this drag moves a mark. The same path with the pen then
  // draws the 200th.
  const moving = await dragMs(page, start);
  await box.control('Pen').click();
  const drawing = await dragMs(page, start);
  const zooming = await wheelMs(page);
  // One bare drag serves as the limit for both moving and drawing.
  const one = { limit: await dragMs(bare, start), against: 'moving one bare element', aim: 2 };
  return [
    { name: 'moving one of 200 marks', ours: moving, ...one },
    { name: 'drawing among 200 marks', ours: drawing, ...one },
    {
      name: 'zooming with 200 marks',
      ours: zooming,
      limit: await wheelMs(bare),
      against: 'one bare transform',
      aim: 1.5,
    },
  ];
}

/** From the click until the turned picture is in the page, and the longest time meanwhile in which no timer ran. */
function timeTurn(rotate: HTMLElement): Promise<{ ms: number; block: number }> {
  const shown = () => document.querySelector('.lightbox img')?.getAttribute('src');
  // The source must be read before the click, as a change in it is the sign that the turned
  // picture has arrived.
  const [before, start] = [shown(), performance.now()];
  let [last, block] = [start, 0];
  rotate.click();
  return new Promise((resolve) => {
    const timer = setInterval(() => {
      // The right side is worked out in full before anything is assigned, so `last` in it is still
      // the tick before. Ticks at 4, 70 and 75 ms give a block of 66. Since `last` begins at
      // `start`, the click's own handler counts too.
      [last, block] = [performance.now(), Math.max(block, performance.now() - last)];
      if (shown() === before) return;
      clearInterval(timer);
      resolve({ ms: last - start, block });
    });
  });
}

async function timeBareTurn(image: HTMLImageElement): Promise<number> {
  const [start, canvas] = [performance.now(), document.createElement('canvas')];
  // Width and height change places: 3840 by 2160 becomes 2160 by 3840.
  [canvas.width, canvas.height] = [image.naturalHeight, image.naturalWidth];
  // Sends a point (x, y) to (width - y, x), a quarter turn clockwise. The top left corner lands at
  // the top right, and the shift by the width keeps the picture inside the canvas.
  canvas.getContext('2d')?.setTransform(0, 1, -1, 0, canvas.width, 0);
  canvas.getContext('2d')?.drawImage(image, 0, 0);
  // Encoding is part of the limit: the clock stops when the blob is there.
  await new Promise((resolve) => canvas.toBlob(resolve));
  return performance.now() - start;
}

async function turnLines(page: Page, bare: Page): Promise<Line[]> {
  const turns = [];
  for (let turn = 1; turn <= 3; turn++) {
    // Gives what the last turn left running half a second to settle before the next one is timed.
    await sleep(500);
    const ours = await lightboxOn(page).control('Rotate').evaluate(timeTurn);
    turns.push({ ...ours, bareMs: await bare.locator('img').evaluate(timeBareTurn) });
  }
  const [ours, limit] = [median(turns.map(({ ms }) => ms)), median(turns.map(({ bareMs }) => bareMs))];
  // The worst of the three turns, not the median, since one long pause is enough to be noticed.
  const block = Math.max(...turns.map((turn) => turn.block));
  return [
    { name: 'one turn of a 4K screenshot', ours, limit, against: 'a bare draw and toBlob', aim: 1.5 },
    {
      name: 'longest block during a turn',
      ours: block,
      limit: NOTICEABLE_MS,
      against: 'what a person notices',
      aim: 1,
    },
  ];
}

async function memoryLine(page: Page): Promise<Line> {
  const [{ edit, saved }, box] = [screenOf(page), lightboxOn(page)];
  await edit('walk');
  await box.open(1);
  // Read with the first picture open, and so is the second reading at the end, so both see the
  // same view.
  const limit = await heapMegabytes(page);
  for (let number = 1; number <= WALK.pictures; number++) {
    // Without this wait the keys could run ahead of pictures that have not appeared yet.
    await box.picture.waitFor();
    if (number % WALK.turnEvery === 0) await box.rotate();
    // The last picture has no next one, so Escape closes the lightbox there.
    await page.keyboard.press(number < WALK.pictures ? 'ArrowRight' : 'Escape');
  }
  // Waits for the save before the last reading, so that work still under way is not counted as
  // memory that was kept.
  await saved();
  await box.open(1);
  const name = `page memory after ${WALK.pictures} pictures, ${WALK.pictures / WALK.turnEvery} turned`;
  return { name, ours: await heapMegabytes(page), limit, against: 'before', unit: 'MB', aim: 1.2 };
}

export async function measure(): Promise<Line[]> {
  await ensureBuilt();
  await using cleanUp = new AsyncDisposableStack();
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-pictures-'));
  cleanUp.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const screenshot = await sharp(SAMPLE).resize(3840, 2160).png().toBuffer();
  // The library is complete before the program starts, so writing it doesn't disturb any
  // measurement.
  await fill(path.join(folder, 'Ostrel'), screenshot);

  const service = cleanUp.adopt(await startTestService({ dataDir: path.join(folder, 'service') }), (it) => it.stop());
  await registerLibrary({ service, library: path.join(folder, 'Ostrel') });
  // A screen for each, or one window would cover the other and stop its painting.
  const ourStage = cleanUp.adopt(await openStage(), (opened) => opened.close());
  const bareStage = cleanUp.adopt(await openStage(), (opened) => opened.close());
  const program = await ourStage.start('program', { OSTREL_SERVICE_URL: service.url, OSTREL_DOCUMENTS: folder });
  cleanUp.defer(program.stop);
  const bare = cleanUp.adopt(await bareStage.start('bare'), (started) => started.stop());
  await acceptAgreement(program);
  await signIn(program);

  const { page } = program;
  const [{ edit, back }, box] = [screenOf(page), lightboxOn(page)];
  const lines = [await openingLine(page)];
  await edit('marks');
  await box.open(1);
  // Must come while the editor is open on the marked step, because it copies the frame's place and
  // its SVG from there.
  await copyToBarePage(page, bare.page, screenshot);
  lines.push(...(await pointerLines(page, bare.page)));
  await box.control('Cancel').click();
  // The second step shows the same screenshot that the bare page still holds, so both sides turn
  // the same picture.
  await box.open(2);
  lines.push(...(await turnLines(page, bare.page)));
  await box.control('Cancel').click();
  await back();
  return [...lines, await memoryLine(page)];
}
