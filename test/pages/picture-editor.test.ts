/*
 * Draws, frames, turns and blurs pictures in the editor's lightbox with real pointer and key
 * input, then compares what the document holds. editPictures opens an editor with the given steps
 * and the lightbox on step 1. Drawing alone does not show up in the document: it gets there when
 * the lightbox is left by another way than Cancel, or through flush, so the tests do one of these
 * before they read marks. Marks are measured in percent of the picture, while crop_hint and blur
 * boxes use fractions of one.
 */
import type { Locator } from 'playwright-core';
import { expect, test } from 'vitest';
import { checkMarks, type Mark } from '../../src/shared/marks.ts';
import { failure } from '../../src/shared/reply.ts';
import type { StepView } from '../../src/shared/sop-view.ts';
import { boxOf, lightboxOn, type Place } from '../support/lightbox.ts';
import { press } from '../support/locators.ts';
import { ACME, blurView } from '../support/pages/blur-view.ts';
import { pngPicture } from '../support/sop-package.ts';
import { openEditor } from './editor-window.ts';

const photo = (width: number, height: number) => ({
  image_data: `data:image/png;base64,${pngPicture(width, height).toString('base64')}`,
});
const [WIDE, PORTRAIT] = [photo(160, 90), photo(90, 160)];
/**
 * Covers 10 to 30 in both directions, so [20, 20] is its middle and [30, 30] its lower right
 * corner.
 */
const BOX: Mark = { id: 'm1', type: 'rect', x: 10, y: 10, w: 20, h: 20 };
/**
 * With a precision of 0 each number may be off by less than half a percent of the picture, which
 * leaves room for pointer positions in pixels.
 */
const near = (values: Record<string, number>) =>
  Object.fromEntries(Object.entries(values).map(([key, value]) => [key, expect.closeTo(value, 0)]));
/**
 * A PNG starts with 8 bytes of signature, then 4 of length and 4 of chunk type, so the width
 * stands at byte 16 and the height at byte 20. Without a picture the read throws and gives no
 * size.
 */
const sizeOf = (dataUrl?: string | null) => {
  const png = Buffer.from(dataUrl?.split(',')[1] ?? '', 'base64');
  return [png.readUInt32BE(16), png.readUInt32BE(20)];
};

async function editPictures(...steps: Partial<StepView>[]) {
  const editor = await openEditor({ steps });
  const box = lightboxOn(editor.page);
  await box.open(1);
  return {
    ...editor,
    box,
    marks: (index: number) => editor.file.doc.steps[index]?.annotations,
    /** A save that leaves the editor open: the window was about to close, and stayed. */
    async flush() {
      // Counts the earlier answers first, so that flush can be called several times in a test and
      // waits for its own answer each time.
      const asked = editor.main.calls('quit-unsaved-decision').length;
      editor.main.emit('confirm-quit-unsaved');
      await expect.poll(() => editor.main.calls('quit-unsaved-decision')).toHaveLength(asked + 1);
    },
  };
}

// Marks on a turned picture are compared in the final position. A quarter turn to the right takes
// (x, y) to (100 − y, x). The first arrow's tip at (20, 10) goes through three more turns: (90,
// 20), (80, 90), (10, 80). The last one is not turned again and stays at (20, 10).
test('marks land under the pointer: zoomed, framed, on a portrait picture, at each turn and off the edge', async () => {
  const framed = { ...WIDE, crop_hint: { x: 0.3, y: 0.3, width: 1 / 3 } };
  const { page, box, marks, saves } = await editPictures(framed, PORTRAIT, WIDE);
  expect(await box.zoom()).toBe('300%');
  await box.draw('Arrow', [35, 40], [50, 55]);
  // The stored frame shows 30 to 63 percent of the picture. The next box reaches to 80, so the
  // whole picture has to be in view first.
  await box.control('Fit').click();
  // Drawn from the lower right to the upper left. It must be stored with its upper left corner and
  // positive sizes: x 60, y 20, w 20, h 50.
  await box.draw('Box', [80, 70], [60, 20]);
  await page.mouse.move(...(await box.onScreen([50, 50])));
  await page.mouse.down();
  await page.mouse.move(0, 839);
  await page.mouse.up();

  await press(page, 'ArrowRight');
  await box.shows(2);
  await box.draw('Ellipse', [10, 5], [90, 25]);
  // The pointer goes to twice the picture's width, but the mark ends at 110: it may reach a little
  // over the edge and no further.
  await box.draw('Line', [50, 90], [200, 90]);

  await press(page, 'ArrowRight');
  await box.shows(3);
  for (let turn = 0; turn < 4; turn++) {
    await box.rotate();
    await box.draw('Arrow', [50, 50], [20, 10]);
  }
  await box.control('Done').click();

  const tip = (x2: number, y2: number) => near({ x1: 50, y1: 50, x2, y2 });
  await expect.poll(() => marks(2)).toMatchObject([tip(10, 80), tip(80, 90), tip(90, 20), tip(20, 10)]);
  expect(marks(0)).toMatchObject([
    near({ x1: 35, y1: 40, x2: 50, y2: 55 }),
    near({ x: 60, y: 20, w: 20, h: 50 }),
    { y: expect.closeTo(50, 0) },
  ]);
  expect(marks(1)).toMatchObject([near({ x: 10, y: 5, w: 80, h: 20 }), near({ x1: 50, y1: 90, x2: 110 })]);
  expect([0, 1, 2].map((index) => checkMarks(marks(index)))).toEqual([null, null, null]);
  // Four quarter turns end where they began, so the save must not carry the photo of step 3.
  expect(saves().at(-1)?.data.steps[2]?.image_data).toBeUndefined();
});

test('an arrow’s tip is at one place of the frame on the sheet, in the editor and in the lightbox', async () => {
  const arrow: Mark = { type: 'arrow', x1: 42, y1: 42, x2: 55, y2: 50 };
  const widths = [1, 0.5, 0.25];
  // Where the frame begins, across and down. The tip at (0.55, 0.5) in a frame of width 0.5 is
  // therefore expected at (0.15 / 0.5, 0.1 / 0.5) = (0.3, 0.2), and at (0.6, 0.4) in one of 0.25.
  const corner = (width: number) => (width === 1 ? 0 : 0.4);
  const steps = widths.map((width) => ({
    ...WIDE,
    annotations: [arrow],
    crop_hint: { x: corner(width), y: corner(width), width },
  }));
  const { page, box, step, button } = await editPictures(...steps);

  async function expectTip(frame: Locator, width: number) {
    // The first point of the arrow's head is its tip. The matrix turns it into screen pixels, the
    // same measure that boxOf gives, and a plain object carries the numbers out of the browser.
    const tip = await frame.locator('polygon').evaluate((head: SVGPolygonElement) => {
      const { x, y } = head.points.getItem(0).matrixTransform(head.getScreenCTM() ?? undefined);
      return { x, y };
    });
    const { x, y, width: across, height: down } = await boxOf(frame);
    const wanted = (at: number) => expect.closeTo((at - corner(width)) / width, 2);
    expect([(tip.x - x) / across, (tip.y - y) / down]).toEqual([wanted(0.55), wanted(0.5)]);
  }
  // Must start with the lightbox on step 1. It ends with Escape on the third picture, which closes
  // the lightbox, so it has to be opened again before the next walk.
  async function walk() {
    for (const [index, width] of widths.entries()) {
      await box.shows(index + 1);
      await expectTip(box.frame, width);
      await press(page, index === 2 ? 'Escape' : 'ArrowRight');
    }
  }

  await walk();
  await page.setViewportSize({ width: 900, height: 600 });
  await box.open(1);
  await walk();
  await button('Done').click();
  await button('Edit').waitFor();
  // Out of editing now: first the sheet, then the lightbox once more, against the same expected
  // places.
  for (const [index, width] of widths.entries()) await expectTip(step(index + 1).locator('.step-image'), width);
  await box.open(1);
  await walk();
});

test('the Frame tool takes the wheel and the drag, and one Undo takes both back', async () => {
  const { page, box, file } = await editPictures(WIDE);
  await box.control('Frame').click();
  const spot: Place = [75, 25];
  await page.mouse.move(...(await box.onScreen(spot)));
  await page.mouse.wheel(0, -480);
  // The drag must start from the zoomed picture, since its percentages are turned into pixels at
  // the size of that moment.
  await expect.poll(async () => (await boxOf(box.picture)).width).toBeGreaterThan(2000);
  await box.drag(spot, [70, 30]);
  // While framing, the zoom belongs to the frame, so there is no percentage to show and the zoom
  // button is off.
  expect([await box.zoom(), await box.control('Zoom in').isDisabled()]).toEqual(['—', true]);

  // Wheel and drag count as one change. After a single undo the picture is as wide as the frame
  // again and nothing is left to undo.
  await press(page, 'Control+z');
  expect([(await boxOf(box.picture)).width, await box.control('Undo').isDisabled()]).toEqual([
    (await boxOf(box.frame)).width,
    true,
  ]);
  await press(page, 'Control+Shift+z');
  await box.control('Select').click();
  expect(await box.zoom()).toBe('237%');
  await press(page, 'Escape');
  // About 0.42, the inverse of the 237% above. The point at 0.75 keeps its place under the wheel,
  // so x is 0.75 × (1 − width), about 0.43. Dragging the picture 5 percent to the left and down
  // then adds 0.05 to x and takes 0.05 from y.
  const width = Math.exp(-480 * 0.0018);
  await expect
    .poll(() => file.doc.steps[0]?.crop_hint)
    .toMatchObject({
      x: expect.closeTo(0.75 * (1 - width) + 0.05, 2),
      y: expect.closeTo(0.25 * (1 - width) - 0.05, 2),
      width: expect.closeTo(width),
      source: 'user',
    });
});

test('each key has one effect, and a label can be typed again', async () => {
  const { page, box, marks, field, flush } = await editPictures({ ...WIDE, annotations: [BOX] }, WIDE);
  await box.startLabel([50, 50], 'a bc');
  // These keys belong to the text field: the caret goes before “c”, “c” is deleted, and ArrowRight
  // must not lead to the next step. “a b” is left.
  await press(page, 'ArrowLeft', 'Delete', 'ArrowRight');
  const input = await page.context().newCDPSession(page);
  // An input method is still composing. Key code 229 marks keys that it handles itself, so this
  // Enter and Escape must not finish or drop the label. The inserted text then replaces the
  // composition, and the real Enter ends the typing.
  await input.send('Input.imeSetComposition', { text: 'に', selectionStart: 1, selectionEnd: 1 });
  for (const key of ['Enter', 'Escape'])
    await input.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key, windowsVirtualKeyCode: 229 });
  await input.send('Input.insertText', { text: '日' });
  await press(page, 'Enter');

  await box.dialog.getByText('a b日').dblclick();
  // Escape drops the new words, so “Never” must not be stored, nor become a change that Undo would
  // have to step through.
  await field('Label').fill('Never');
  await press(page, 'Escape');
  await box.dialog.getByText('a b日').dblclick();
  await page.keyboard.type('!');
  await press(page, 'Enter');
  await box.dialog.getByRole('slider', { name: 'Text size' }).focus();
  // On the slider ArrowRight sets the size and must not change the step, and Delete must not
  // remove the label. Escape lets go of the mark, which is why “Remove mark” is then disabled.
  await press(page, 'ArrowRight', 'Delete', 'Space', 'Escape');
  expect(await box.control('Remove mark').isDisabled()).toBe(true);

  await page.mouse.click(...(await box.onScreen([20, 20])));
  await box.control('Delete').click();
  // BOX is gone and nothing is in hand, so this Delete must leave the label alone.
  await press(page, 'Escape', 'Delete');
  await flush();
  expect(marks(0)).toMatchObject([{ text: 'a b日!', size: 10 }]);

  // The last press empties Undo and so disables the button that has the focus.
  await box.control('Undo').focus();
  // Four undos take back the removal of BOX, the text size, the “!” and the label itself. The redo
  // brings back only the label, without “!”. The last two keys must work although the focused
  // button has been disabled.
  await press(page, 'Space', 'Space', 'Space', 'Space', 'Control+Shift+z', 'ArrowRight');
  await box.shows(2);
  await expect.poll(() => marks(0)).toMatchObject([BOX, { text: 'a b日' }]);
});

test('Space pans after a tool was clicked, and handles reshape a mark', async () => {
  const { page, box, marks } = await editPictures({ ...WIDE, annotations: [BOX], crop_hint: { width: 0.5 } });
  await box.control('Pen').click();
  const { x } = await boxOf(box.picture);
  // The focus is on the Pen button, where Space would normally press it. Here it must pan, and the
  // drag must not leave a pen stroke: one mark is expected at the end.
  await page.keyboard.down('Space');
  await box.drag([40, 40], [35, 40]);
  await page.keyboard.up('Space');
  expect((await boxOf(box.picture)).x).toBeLessThan(x - 100);

  // Moves BOX by 2 and 5, to x 12 and y 15, which puts its lower right corner at (32, 35). The
  // next drag takes that corner to (40, 45), so the size becomes 28 by 30.
  await box.draw('Select', [20, 20], [22, 25]);
  await box.drag([32, 35], [40, 45]);
  await box.control('Close').click();
  await expect.poll(() => marks(0)).toMatchObject([near({ x: 12, y: 15, w: 28, h: 30 })]);
});

test('only Cancel drops what was drawn, and a picture that was only looked at writes nothing', async () => {
  const { page, main, box, marks, saves, button } = await editPictures(WIDE, WIDE);
  await press(page, 'ArrowRight');
  await box.shows(2);
  await box.draw('Arrow', [10, 10], [50, 50]);
  await box.control('Cancel').click();
  expect([saves(), await button('Undo').isDisabled()]).toEqual([[], true]);
  // Clean at first, unsaved once the arrow is drawn, and clean again after Cancel.
  expect(main.calls('unsaved-state').flat()).toEqual([false, true, false]);

  await box.open(1);
  // The label is still being typed when the lightbox closes, once by its button and once because a
  // link opens another document. Neither way may lose the text.
  await box.startLabel([20, 20], 'Closed');
  await box.control('Close').click();
  await box.open(2);
  await box.startLabel([20, 20], 'Linked');
  main.emit('deep-link', { action: 'open-doc', params: { id: 'shift' } });
  await box.closed();
  expect([marks(0), marks(1)]).toMatchObject([[{ text: 'Closed' }], [{ text: 'Linked' }]]);
});

test('a save in the middle of turning turns the photo once, and the document’s Undo takes each turn back whole', async () => {
  const { box, file, flush, button, saves } = await editPictures({ ...WIDE, annotations: [BOX] });
  const stored = () => [sizeOf(file.doc.steps[0]?.image_data), file.doc.steps[0]?.annotations[0]];
  await box.rotate();
  await flush();
  await flush();
  // The second flush finds nothing new: one save, and the photo turned once, from 160 × 90 to 90 ×
  // 160. BOX goes with it: its new x is 100 − (10 + 20) = 70 and its y is the old x, 10.
  expect([saves().length, ...stored()]).toEqual([1, [90, 160], { ...BOX, x: 70 }]);

  await box.shows(1);
  // Faster than any picture turns.
  await box.dialog.evaluate((dialog) => {
    const named = (name: string) => [...dialog.querySelectorAll('button')].find((one) => one.textContent === name);
    for (const name of ['Rotate', 'Done']) named(name)?.click();
  });
  await box.closed();
  await expect.poll(stored).toEqual([[160, 90], { ...BOX, x: 70, y: 70 }]);
  // One undo takes back photo and marks together, and only the second turn; the first was stored
  // as a change of its own.
  await button('Undo').click();
  await expect.poll(stored).toEqual([[90, 160], { ...BOX, x: 70 }]);
});

test('under a question the keys are the question’s', async () => {
  const { page, main, box } = await editPictures({ ...WIDE, annotations: [BOX] });
  // The failing save makes the window ask before it closes, which puts a question over the
  // lightbox.
  main.answer('document-save', () => failure('Busy.'));
  await box.drag([20, 20], [30, 30]);
  main.emit('confirm-quit-unsaved');
  await page.getByRole('alertdialog').waitFor();
  await press(page, 'Delete', 'Control+z', 'Escape');
  // Can be clicked only if Delete did not reach the mark. The Control+z below then restores the
  // mark, and Undo must still hold the earlier move. Had the question let Control+z through, that
  // move would be gone and Undo disabled.
  await box.control('Remove mark').click();
  await press(page, 'Control+z');
  expect(await box.control('Undo').isEnabled()).toBe(true);
});

test('a picture that is too large to turn says so and stays as it is', async () => {
  const { page, box, saves } = await editPictures(photo(70_000, 2));
  await box.control('Rotate').click();
  await box.dialog.getByText('This picture could not be turned.').waitFor();
  await press(page, 'Escape');
  await box.closed();
  // A turn that failed must not count as a change, so leaving the lightbox writes nothing.
  expect(saves()).toEqual([]);
});

test('with the keyboard alone a mark, a label and a blur are placed, moved and sized, and a picture framed', async () => {
  const { page, main, file, box, marks, button } = await editPictures(WIDE, WIDE);
  const picture = (name: RegExp) => box.dialog.getByRole('application', { name });
  const keys = /adds a mark/;

  await box.control('Box').press('Enter');
  await press(page, 'Enter', 'Enter');
  // The box starts as 20 by 20 at (40, 40). The arrows move it by 1, and with Shift they change
  // its size by 1, which gives x 41, y 41, w 21, h 20.
  await press(page, 'ArrowRight', 'ArrowDown', 'Shift+ArrowRight');
  await box.control('Text').press('Enter');
  await picture(keys).press('Enter');
  await page.keyboard.type('Here');
  await press(page, 'Enter', 'ArrowLeft');
  // With no mark in hand the arrows lead to the next step, as ever.
  await press(page, 'Escape', 'ArrowRight');
  await box.shows(2);
  expect(marks(0)).toMatchObject([
    { type: 'rect', ...near({ x: 41, y: 41, w: 21, h: 20 }) },
    { type: 'text', text: 'Here', ...near({ x: 39, y: 50 }) },
  ]);

  await box.control('Done').click();
  // Set before the editor is entered again, so that its blur requests succeed from the start.
  for (const channel of ['step-blur-open', 'step-blur-photos', 'step-blur-op'] as const) {
    main.answer(channel, () => ({ ok: true }));
  }
  await button('Done').click();
  await button('Edit').click();
  await box.open(1);
  await box.control('Blur').press('Enter');
  await picture(/blur box/).press('Enter');
  // From 0.4 the box goes up to 0.39, and its height grows from 0.1 to 0.11. One box is expected
  // in total, so moving and sizing must not send any of their own before Enter.
  await press(page, 'ArrowUp', 'Shift+ArrowDown', 'Enter');
  const boxes = () => main.calls('step-blur-op').flatMap(([op]) => (op.op === 'box' ? [op.box] : []));
  await expect.poll(boxes).toEqual([[0.4, expect.closeTo(0.39), 0.2, expect.closeTo(0.11)]]);

  await box.control('Frame').press('Enter');
  await picture(/Frame the picture/).press('+');
  await press(page, 'ArrowLeft');
  await box.control('Done').press('Enter');
  const framing = () => file.doc.steps[0]?.crop_hint;
  // “+” makes the frame 1/1.1 wide, about 0.909, and keeps it centred, so x and y are about 0.045.
  // ArrowLeft then has to push x above that, hence the limit of 0.046.
  await expect.poll(framing).toMatchObject({ source: 'user', width: expect.closeTo(1 / 1.1), y: expect.closeTo(0.05) });
  expect(framing()?.x).toBeGreaterThan(0.046);
});

test('a blur that is refused says why', async () => {
  const { box } = await editPictures(WIDE);
  await box.draw('Blur', [30, 30], [60, 60]);
  await box.dialog.getByRole('status').getByText('That blur could not be changed.').waitFor();
});

test('a drawn box covers until its blur has arrived', async () => {
  const { main, box, button, step } = await editPictures(WIDE);
  await box.control('Done').click();
  await button('Done').click();
  for (const channel of ['step-blur-open', 'step-blur-photos', 'step-blur-op'] as const) {
    main.answer(channel, () => ({ ok: true }));
  }
  // Holds back the reply to the drawn box, so the time before the blur arrives lasts until end is
  // called. It has to be in place before the drawing.
  const drawn = main.hold('step-blur-op');
  await button('Edit').click();
  await box.open(1);
  await box.draw('Blur', [30, 30], [60, 60]);
  const [cover, onSheet] = [box.dialog.locator('.blur-cover'), step(1).locator('.blur-cover')];
  await cover.waitFor();
  await box.control('Select').click();
  // Changing the tool must not uncover the picture while the reply is still out. After Done the
  // sheet has to show a cover too.
  expect(await cover.count()).toBe(1);
  await box.control('Done').click();
  await onSheet.waitFor();
  drawn.end();
  // The session of this test knows of no cover.
  await onSheet.waitFor({ state: 'detached' });
});

test('a drawn blur is undone in its turn, even before it has arrived, and Cancel takes it back', async () => {
  const { page, main, box, button } = await editPictures(WIDE);
  await box.control('Done').click();
  await button('Done').click();
  for (const channel of ['step-blur-open', 'step-blur-photos'] as const) main.answer(channel, () => ({ ok: true }));
  main.answer('step-blur-op', () => ({ ok: true, id: 'b1' }));
  await button('Edit').click();
  await box.open(1);
  // Leaves out the “need” requests, so that the lists below hold just the changes to blurs in the
  // order they were sent.
  const ops = () => main.calls('step-blur-op').flatMap(([{ op }]) => (op === 'need' ? [] : [op]));
  await box.draw('Arrow', [10, 10], [20, 20]);
  const replies = main.hold('step-blur-op');
  await box.draw('Blur', [30, 30], [60, 60]);
  // The box has no reply yet, but it is the latest change, so it is undone and not the arrow. Undo
  // stays enabled because the arrow is still there to take back.
  await press(page, 'Control+z');
  expect(await box.control('Undo').isEnabled()).toBe(true);
  replies.end();
  await expect.poll(ops).toEqual(['box', 'remove']);
  await press(page, 'Control+y');
  // Redo brings the same blur back and does not draw a second box. Cancel then has to remove it
  // once more, as the blur was already sent.
  await expect.poll(ops).toEqual(['box', 'remove', 'unremove']);
  await box.control('Cancel').click();
  await expect.poll(ops).toEqual(['box', 'remove', 'unremove', 'remove']);
});

test('Done shows how far the reading is, and offers a way on when it stands still or was in vain', async () => {
  const { page, main, button } = await openEditor();
  await button('Done').click();
  const view = blurView({ loading: true, load: { done: 3, of: 8 }, rows: [{ ...ACME, matching: true }] });
  for (const channel of ['step-blur-open', 'step-blur-photos', 'step-blur-bake'] as const) {
    main.answer(channel, () => ({ ok: true }));
  }
  // Spreads view anew for each request, so the later Object.assign changes what the window hears
  // next.
  main.answer('step-blur-state', () => ({ ok: true, ...view }));
  const dialog = page.getByRole('dialog');
  const asksFor = (...names: string[]) =>
    expect.poll(() => dialog.getByRole('button').allTextContents()).toEqual(names);

  await button('Edit').click();
  await page.getByText('Finding matches').waitFor();
  // The page's clock is taken over before Done is pressed, so the waiting that Done starts can be
  // moved on by hand.
  await page.clock.install();
  await button('Done').click();
  await asksFor('Cancel');
  // The count stays at 3 of 8 for 31 seconds. That is long enough to count as standing still, and
  // the dialog must offer a way on.
  await page.clock.fastForward(31_000);
  await asksFor('Keep editing', 'Go on anyway');
  // The reading has now ended but left step 2 out, so reading again becomes a third choice.
  Object.assign(view, { load: { done: 8, of: 8 }, loading: false, rows: [ACME], unread: ['step-2'] });
  await page.clock.fastForward(1000);
  await asksFor('Keep editing', 'Read again', 'Go on anyway');
  await dialog.getByText('Step 2 wasn’t read').waitFor();
  await dialog.getByRole('button', { name: 'Go on anyway' }).click();
  await button('Edit').waitFor();
  // Going on in spite of the unread step has to be passed along as anyway, in a single request.
  expect(main.calls('step-blur-bake')).toMatchObject([[{ anyway: true }]]);
});
