// The privacy review under a real mouse and keyboard, against the real review of the main process.

import type { Locator, Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { newJob } from '../../src/main/video/import/job/snapshot.ts';
import type { Rect } from '../../src/shared/rects.ts';
import { failure } from '../../src/shared/reply.ts';
import { boxOf } from '../support/lightbox.ts';
import { BADGE, lettersAt, type MadeScreen, startPrivacyReview } from '../support/privacy-review.ts';
import { openWindow } from './window.ts';

async function openReview(screens: MadeScreen[], said: string[] = []) {
  const { page, main } = await openWindow({ viewport: { width: 1280, height: 840 } });
  // The real review is attached to the fake main process before the progress event goes out, so
  // the page finds it answering when it opens.
  const review = await startPrivacyReview(screens, { said, main });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('New SOP').first().waitFor();
  main.emit('video-import-progress', {
    ...newJob('v1', 'orders.mp4', Date.now()),
    stage: 'judging',
    awaiting: 'privacy',
    go: { hint: '', privacy: 'manual', keepFaces: false },
    privacy: { frames: screens.length, rev: 0, blurs: 0, matching: 0 },
  });
  // The event alone does not open the review. The first button of the dock does, and the wait for
  // the picture means that callers can drag at once.
  await page.getByRole('complementary', { name: 'Video import' }).getByRole('button').first().click();
  const picture = page.getByRole('img', { name: /^Screen \d+, at/ });
  await picture.waitFor();
  const row = (text: string) =>
    page.getByRole('region', { name: 'Your blurs' }).getByRole('listitem').filter({ hasText: text });
  return { page, main, review, button, picture, row };
}

/** From corner to corner of a box that is given in pixels of a picture of this width. */
async function dragOver(picture: Locator, [x, y, w, h]: Rect, width = 320) {
  const { mouse } = picture.page();
  const shown = await boxOf(picture);
  // One factor serves both directions, as the picture keeps its proportions. Shown 640 wide, a
  // picture of 320 has a scale of 2, so the box [190, 100, 30, 20] is dragged from (380, 200) to
  // (440, 240).
  const scale = shown.width / width;
  await mouse.move(shown.x + x * scale, shown.y + y * scale);
  await mouse.down();
  await mouse.move(shown.x + (x + w) * scale, shown.y + (y + h) * scale, { steps: 3 });
  await mouse.up();
}

test('a box covers the same pixels when fitted, zoomed and moved, on a thumbnail, and on a cropped screen', async () => {
  // The second screen is the cropped one. Its width of 280 must be passed to dragOver, or the box
  // would land in the wrong place.
  const { page, main, review, button, picture } = await openReview([{}, { size: { w: 280, h: 180 } }, {}, {}]);
  const BOX: Rect = [190, 100, 30, 20];
  const boxes = async () => (await review.snapshot()).blurs.map(({ t, box }) => [t, box]);
  await dragOver(picture, BOX);

  for (let step = 0; step < 4; step++) await button('Zoom in').click();
  const middle = await boxOf(page.locator('.privacy-view'));
  // The pointer starts 40 pixels inside the lower right corner and ends 400 further left and 200
  // further up, which brings a lower right part of the enlarged picture into view. With Space held
  // the drag must move the picture. If it drew a box, the list of blurs below would have one too
  // many.
  await page.mouse.move(middle.x + middle.width - 40, middle.y + middle.height - 40);
  // The focus is on a button, which Space must not press.
  await button('Fit').focus();
  await page.keyboard.down('Space');
  await page.mouse.down();
  await page.mouse.move(middle.x + middle.width - 440, middle.y + middle.height - 240, { steps: 2 });
  await page.mouse.up();
  await page.keyboard.up('Space');
  await page.getByText('400%').waitFor();
  await dragOver(picture, BOX);
  await button('Fit').click();

  // From here on requests for a full frame fail and thumbnails still come from the real review.
  // Boxes on the later screens are thus drawn on a thumbnail, but must be stored in pixels of the
  // full screen.
  main.answer('video-import-privacy-frame', (frame) =>
    frame.thumb ? review.gate.ask('video-import-privacy-frame', frame) : { ok: false },
  );
  await page.keyboard.press('ArrowRight');
  await page.getByRole('img', { name: /^Screen 2, at/ }).waitFor();
  await dragOver(picture, BOX, 280);
  await page.getByRole('button', { name: /^Screen 4,/ }).click();
  await page.getByRole('img', { name: /^Screen 4, at/ }).waitFor();
  await dragOver(picture, BOX);
  // Screen 1 has two boxes, one drawn fitted and one zoomed, and screens 2 and 4 have one each.
  // Times count from zero, hence 0, 0, 1 and 3.
  await expect.poll(boxes).toEqual([0, 0, 1, 3].map((t) => [t, BOX]));

  // Two pixels wide is under the limit, although the height would do.
  await dragOver(picture, [20, 20, 2, 20]);
  await page.getByText('Too small to blur. Drag a bigger box.').waitFor();
});

test('a click shows one place, a removal can be undone, and a refused box holds Continue back', async () => {
  const { page, main, review, button, picture, row } = await openReview([
    { rows: ['smith'], badge: true },
    { rows: ['smith'] },
  ]);
  const NAME = lettersAt(0, 0, 5);
  await page.getByLabel('Text to blur wherever it appears').fill('smith');
  // Inside the text field the arrow key must move the caret and not change the screen. The row
  // awaited further down still speaks of screen 1.
  await page.keyboard.press('ArrowRight');
  await page.keyboard.press('Enter');
  await page.getByTitle('Click to show. Drag').click();
  await row('smith').getByText('2 screens · 1 shown').waitFor();
  await page.getByText('1 blur, blurring 1 spot · 1 spot left visible, sent as is').waitFor();
  // Undo must bring back the blur together with its one shown place, which the check at the end
  // relies on.
  await button('Remove this blur').click();
  await button('Undo').click();
  await row('smith').waitFor();

  // Adding a box is refused, while other operations still go to the real review.
  main.answer('video-import-privacy-op', (op) => (op.op === 'add-box' ? failure('Not now.') : review.op(op)));
  await dragOver(picture, BADGE);
  await row('Blur on screen 1, not added yet').waitFor();
  // The first Continue is held back and names the box that was refused. Clicking that box gives it
  // up, and the second Continue goes through.
  await button('Continue').click();
  await page.getByText(/^1 blur could not be added \(Not now\.\)/).waitFor();
  await page.getByTitle('Not added yet: Not now.').click();
  await button('Continue').click();
  // True means covered. On screen 1 the name was shown by a click and the badge's box was given
  // up, so both are visible. The name on screen 2 stays blurred.
  expect([(await review.sent(0))(NAME), (await review.sent(0))(BADGE), (await review.sent(1))(NAME)]).toEqual([
    false,
    false,
    true,
  ]);
});

/** Drags from one character of the transcript to another, each given as its segment and its offset. */
async function dragAcross(page: Page, ...ends: [number, number][]) {
  for (const [at, [seg, offset]] of ends.entries()) {
    const { x, y } = await page
      .locator('.privacy-transcript p > span')
      .nth(seg)
      .evaluate((words, offset) => {
        const range = new Range();
        // A range with no length still has a position, which gives the left edge of the character
        // at this offset. An empty segment has no text node, so the span itself serves instead.
        range.setStart(words.firstChild ?? words, offset);
        const { left, top, height } = range.getBoundingClientRect();
        return { x: left, y: top + height / 2 };
      }, offset);
    await page.mouse.move(x, y, { steps: 3 });
    // The first end presses the button and the next one releases it, so a call needs exactly two
    // ends.
    await (at === 0 ? page.mouse.down() : page.mouse.up());
  }
}

test('dragging over what is said selects whole words, also across segments, and blurs them everywhere', async () => {
  const { page, review, button, row } = await openReview(
    [{}],
    ['Please call Marta', 'Lindqvist about it', '<b>Marta Lindqvist</b> knows'],
  );
  // The drag starts after the "M" of "Marta" and stops six letters into the nine of "Lindqvist".
  // More than half of each word is covered, so both are taken whole.
  await dragAcross(page, [0, 13], [1, 6]);
  await button('Blur everywhere').click();
  await row('Marta Lindqvist').waitFor();
  // The name is split over the first two segments, which makes two places, and the third segment
  // holds it in one piece.
  await page.getByText(/^3 places blurred/).waitFor();

  // Less than half of a word is nothing.
  await dragAcross(page, [0, 0], [0, 2]);
  // Two of the six letters of "Please" were covered, so neither a selection nor the button may
  // remain.
  expect([await page.evaluate(() => String(getSelection())), await button('Blur everywhere').count()]).toEqual(['', 0]);
  // Showing the first place frees just the "Marta" of the first segment, as the outcome below
  // confirms. The tags in the third segment are plain text and survive around the redacted name.
  await page.getByTitle('Click to show', { exact: true }).first().click();
  await page.getByTitle('Click to blur').waitFor();
  await button('Continue').click();
  const { segments } = await review.outcome;
  expect(segments.map(({ text }) => text)).toEqual([
    'Please call Marta',
    '[redacted] about it',
    '<b>[redacted]</b> knows',
  ]);
});

test('a box that could not be added yet outlasts a visit to the library, and a review that does not open', async () => {
  const { page, main, review, button, picture } = await openReview([{}]);
  const mend = main.answer('video-import-privacy-op', () => failure('Not now.'));
  await dragOver(picture, [190, 100, 30, 20]);
  await page.getByText('Kept here, not added yet: Not now.').waitFor();
  await button('Library').click();
  await picture.waitFor({ state: 'detached' });
  // Adding works again from here, but the review itself is then made to fail on opening. The box
  // must outlast both, and it is added after "Try again" without being drawn anew.
  mend();
  const open = main.answer('video-import-privacy-review', () => failure('The disk is away.'));
  await page.getByRole('complementary', { name: 'Video import' }).getByRole('button').first().click();
  await page.getByText('The disk is away.').waitFor();
  open();
  await button('Try again').click();
  await expect.poll(async () => (await review.snapshot()).blurs.length).toBe(1);

  // One more, with the keys alone.
  await page.getByRole('application').press('Enter');
  // The first Enter puts up a box, the arrow keys adjust it, and the last Enter adds it. It is the
  // second blur, after the one that was kept, so it is read at index 1.
  for (const key of ['ArrowLeft', 'Shift+ArrowDown', 'Enter']) await page.keyboard.press(key);
  await expect.poll(async () => (await review.snapshot()).blurs[1]?.box).toEqual([125, 72, 64, 20]);
});
