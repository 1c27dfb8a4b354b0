/*
 * Opens a window on a fake library and drives the picture viewer with real keys, wheel and mouse.
 * Where read is used, it puts one document in the library, opens it and hands back the page, the
 * fake main process, the file and the lightbox helpers. Points such as [30, 40] are percentages of
 * the picture, which onScreen turns into pixels at the current zoom. Much of the window's answer
 * comes late, so the tests wait or poll before they compare.
 */
import { expect, test } from 'vitest';
import { boxOf, lightboxOn } from '../support/lightbox.ts';
import { button, item, press, waitForFocus } from '../support/locators.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { pngPicture } from '../support/sop-package.ts';
import { openWindow } from './window.ts';

const [LIST, DETAIL] = [{ frame_path: '/frames/portal-list.png' }, { frame_path: '/frames/portal-detail.png' }];

async function read(facts: Parameters<typeof fakeSop>[2]) {
  const file = fakeSop('vat', 'Clean the vat', facts);
  const { page, main } = await openWindow({ prepare: (fake) => fake.library.sops.push(file) });
  await item(page, 'Clean the vat').click();
  return { page, main, file, box: lightboxOn(page) };
}

// The section header is not counted as a step and “Rinse.” has no picture, so the broken picture
// is step 3 of 4 and image 2 of 3.
test('the arrows walk through the pictures, past a broken one and a disabled button, and a reload keeps the step', async () => {
  const broken = { frame_path: '/frames/gone.png' };
  const { page, main, file, box } = await read({
    steps: [LIST, { is_section_header: true }, 'Rinse.', broken, DETAIL],
  });
  const says = (text: string) => box.dialog.getByText(text, { exact: true }).waitFor();
  await box.open(1);
  // ArrowLeft on the first picture must do nothing. If it wrapped round, ArrowRight would lead
  // back to image 1. The zoom from “+” must not carry over either, hence “100%”.
  await press(page, 'ArrowLeft', '+', 'ArrowRight');
  await Promise.all(['Step 3 of 4', '2 of 3 images', '100%', 'This picture could not be loaded.'].map(says));

  await box.control('Next step').focus();
  await press(page, 'Space');
  await says('3 of 3 images');
  await press(page, 'ArrowRight', 'ArrowLeft', 'ArrowLeft');
  await says('1 of 3 images');

  // Reversed, LIST is the last of the three pictures. “3 of 3 images” therefore shows that the
  // lightbox followed its picture and did not stay at position 1.
  file.doc = { ...file.doc, steps: file.doc.steps.toReversed() };
  main.emit('library-changed');
  await says('3 of 3 images');
  await press(page, 'Escape');
  await waitForFocus(button(page, 'View step 1 full size'));
});

test('wheel, pinch and double-click keep the point under the pointer, and the sheet behind stays still', async () => {
  const { page, box } = await read({ steps: Array(8).fill(LIST) });
  // The first click opens the lightbox. The second must not count as a double-click on the
  // picture, which would zoom to 200%.
  await button(page, 'View step 1 full size').dblclick({ delay: 150 });
  await box.shows(1);
  expect(await box.zoom()).toBe('100%');
  const [x, y] = (await box.onScreen([30, 40])).map(Math.round);
  await page.mouse.move(x ?? 0, y ?? 0);
  async function expectZoom(zoom: string) {
    await expect.poll(box.zoom).toBe(zoom);
    const [nowX, nowY] = await box.onScreen([30, 40]);
    expect(Math.hypot(nowX - (x ?? 0), nowY - (y ?? 0))).toBeLessThan(2);
  }

  // 120 units of wheel multiply the zoom by about 1.241, so two of them give 154%. With Control
  // held, as browsers report a touchpad pinch, 10 units already multiply by about 1.105, which
  // makes 170%.
  await page.mouse.wheel(0, -120);
  await expectZoom('124%');
  await page.keyboard.down('Control');
  await page.mouse.wheel(0, -120);
  await expectZoom('154%');
  await page.mouse.wheel(0, -10);
  await expectZoom('170%');
  await page.keyboard.up('Control');
  // Far more than is needed to get back, so this checks that zooming out stops at 100%.
  await page.mouse.wheel(0, 1200);
  await expectZoom('100%');
  await page.mouse.dblclick(x ?? 0, y ?? 0);
  await expectZoom('200%');

  const before = await boxOf(box.picture);
  await box.drag([30, 40], [25, 40]);
  // Five per cent of the picture's width to the left. A precision of -0.5 allows about 1.6 pixels
  // of difference.
  expect((await boxOf(box.picture)).x).toBeCloseTo(before.x - before.width * 0.05, -0.5);
  expect(await page.locator('.sop-desk').evaluate((desk) => [desk.scrollTop, visualViewport?.scale])).toEqual([0, 1]);
});

test('a click on the desk closes it, but not a drag that only ends there', async () => {
  const { page, box } = await read({ steps: [LIST] });
  await box.open(1);
  // -3 lies just left of the picture, on the desk. The later click at the same spot does close the
  // lightbox, so the difference is where the press began.
  await box.drag([50, 10], [-3, 10]);
  expect(await box.dialog.count()).toBe(1);
  await page.mouse.click(...(await box.onScreen([-3, 10])));
  await box.closed();
});

test('a tag of an SOP from outside the library searches the library', async () => {
  const outside = { ...fakeSop('loose', 'Loose', { tags: ['night'] }).doc, viewOnly: true as const };
  const { page, main } = await openWindow({ prepare: (fake) => fake.answer('document-open-path', () => outside) });
  await item(page, 'Hand over the night shift').waitFor();
  main.emit('deep-link', { action: 'open-path', params: { token: 'loose_1' } });
  await page.getByTitle('Show library items tagged "night"').click();
  // Waiting for the match first matters: a count of 0 would also hold before the list is drawn.
  await item(page, 'Hand over the night shift').waitFor();
  expect(await item(page, 'Receive a short delivery').count()).toBe(0);
});

test('an upright picture is there from top to bottom, unless somebody has framed it', async () => {
  const photo = { image_data: `data:image/png;base64,${pngPicture(90, 160).toString('base64')}` };
  const framed = { ...photo, crop_hint: { x: 0, y: 0, width: 1, height: 0.3, source: 'user' } };
  const { page, box } = await read({ steps: [photo, framed] });
  const heightInFrame = async () => (await boxOf(box.picture)).height / (await boxOf(box.frame)).height;
  const onSheet = button(page, 'View step 1 full size');
  await expect
    .poll(async () => (await boxOf(onSheet.locator('img'))).height / (await boxOf(onSheet)).height)
    .toBeCloseTo(1);
  await box.open(1);
  await expect.poll(heightInFrame).toBeCloseTo(1);
  await press(page, 'ArrowRight');
  await box.shows(2);
  // The frame is 16:9 and the picture 9:16. Filling the frame's width makes it 16/9 × 16/9 =
  // 256/81, about 3.16 frames high. The stored height of 0.3 does not decide this; it would give
  // 3.33.
  await expect.poll(heightInFrame).toBeCloseTo(256 / 81);
});
