// Marking, framing and turning photos in the real program, and reading them on another computer.

import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { lightboxOn } from '../support/lightbox.ts';
import { item, press } from '../support/locators.ts';
import { pngPicture, readSop, writeSop } from '../support/sop-package.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Follows photos from an author's lightbox into the SOP file and on to a second person's computer.
 * The author draws, frames and turns, then quits with the lightbox still open, so the changes must
 * be saved on the way out. The file is checked after that, and then the same library is opened by
 * this second user.
 */
const BEN = { email: 'ben@example.com', password: 'another long password' };

/** Stored lying, red on the left; its tag stands it up, red on top. */
function phonePhoto(): Promise<Buffer> {
  // Half of 160 by 180 is widened to 320 by 180. Orientation 6 asks for a quarter turn clockwise,
  // so it is seen as 180 by 320.
  const half = sharp(pngPicture(160, 180, [255, 0, 0]));
  return half.extend({ right: 160, background: 'blue' }).withMetadata({ orientation: 6 }).jpeg().toBuffer();
}

test('what an author draws, frames and turns before closing the window is there for a colleague', async () => {
  const library = tempFolder();
  const file = path.join(library, 'vat.ostrel');
  await writeSop(file, { title: 'Clean the vat', steps: [{ picture: pngPicture(640, 360) }, 'Rinse.'] });
  const computer = await newComputer({ library });
  const author = await startSignedIn(computer);
  const { page } = author;
  const [screen, box] = [screenOf(page), lightboxOn(page)];
  await screen.edit('Clean the vat');
  const choosing = page.waitForEvent('filechooser');
  await screen.step(2).getByRole('button', { name: 'Add a photo to this step' }).click();
  await (await choosing).setFiles({ name: 'vat.jpg', mimeType: 'image/jpeg', buffer: await phonePhoto() });
  // Waits until the step shows an edited copy of the photo, as the lightbox goes to it later.
  await screen.step(2).locator('img[src*="edited_"]').waitFor();

  await box.open(1);
  await box.draw('Arrow', [10, 10], [40, 40]);
  await box.draw('Box', [40, 40], [60, 60]);
  await box.startLabel([40, 35], 'Pres');
  await press(page, 'Enter');
  // The double click opens the label again, and the typed rest turns "Pres" into "Press here".
  await box.dialog.getByText('Pres').dblclick();
  await page.keyboard.type('s here');
  await box.control('Frame').click();
  await page.mouse.move(...(await box.onScreen([50, 50])));
  await page.mouse.wheel(0, -360);
  await box.dialog.locator('.picture-plane[style*="scale"]').waitFor();
  // Moves on without Done, so the frame of the first picture must be kept by that alone.
  await press(page, 'ArrowRight');
  await box.shows(2);
  await box.draw('Arrow', [50, 20], [20, 10]);
  await box.rotate();
  // Undoes the turn and does it again, which leaves the photo turned once.
  await press(page, 'Control+z', 'Control+Shift+z');
  expect([await author.quit(), author.faults]).toEqual([0, []]);

  const { manifest, pictures } = await readSop(file);
  const [marked, turned] = manifest.steps;
  expect(marked).toMatchObject({
    annotations: [{ type: 'arrow' }, { type: 'rect' }, { text: 'Press here' }],
    crop_hint: { width: expect.closeTo(0.52), source: 'user' },
  });
  // A clockwise turn takes a point x, y to 100 − y, x. The arrow's tip at 20, 10 therefore ends at
  // 90, 20.
  expect(turned?.annotations).toMatchObject([{ x2: expect.closeTo(90, 0), y2: expect.closeTo(20, 0) }]);
  const photo = sharp(pictures.get(turned?.edited_path ?? ''));
  const { format, width, orientation } = await photo.metadata();
  // The turned photo is 320 by 180, so the tip at 90 and 20 percent is pixel 288, 36. The red half
  // was on top and now lies on the right, under the tip.
  const [redAtTheTip] = await photo.extract({ left: 288, top: 36, width: 1, height: 1 }).raw().toBuffer();
  // No orientation is left in the file: the pixels themselves were turned, and a viewer must not
  // turn them again.
  expect([pictures.size, format, width, orientation]).toEqual([2, 'jpeg', 320, undefined]);
  expect(redAtTheTip).toBeGreaterThan(240);

  const reader = await startSignedIn(await newComputer({ library, service: computer.service }), BEN);
  const view = lightboxOn(reader.page);
  await item(reader.page, 'Clean the vat').click();
  await screenOf(reader.page).step(1).getByText('Press here').waitFor();
  await view.open(2);
  await view.frame.dblclick();
  await press(reader.page, '+');
  await reader.page.mouse.wheel(0, -120);
  await expect.poll(view.zoom).toBe('310%');
  expect(reader.faults).toEqual([]);
});
