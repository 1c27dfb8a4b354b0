// A file is double-clicked while the window is busy with something else.

import { expect, test } from 'vitest';
import { button, textField } from '../support/locators.ts';
import { openWindow } from './window.ts';

// The first text is filled again last and the link follows at once, so the newest words must be
// stored by the act of leaving. The session in the main process is checked first, then the way
// back through “New SOP”, which must show both texts.
test('a new SOP that is being gathered makes way for a link, with the word that was just being typed', async () => {
  const { page, main } = await openWindow();
  await button(page, 'New SOP').first().click();
  await button(page, 'Screenshot').click();
  await textField(page, 'New 1 text').fill('Check the seal.');
  await button(page, 'Note').click();
  await textField(page, 'New 2 text').fill('Wear gloves.');
  await textField(page, 'New 1 text').fill('Check both seals.');
  main.emit('deep-link', { action: 'open-doc', params: { id: 'printer' } });
  await textField(page, 'Title').waitFor();
  await page.getByText('Your new SOP is kept. “New SOP” goes on with it.').waitFor();
  await expect.poll(() => main.capture.session.frames[0]?.annotation).toBe('Check both seals.');

  await button(page, 'Library').click();
  await button(page, 'New SOP').first().click();
  await expect.poll(() => textField(page, 'New 2 text').inputValue()).toBe('Wear gloves.');
  expect(await textField(page, 'New 1 text').inputValue()).toBe('Check both seals.');
});

// Nothing is opened here. The main process sends only the reason, and the window has to turn
// “symlink” into advice that the user can follow.
test('whoever opens a link to an SOP in place of the file hears what to open', async () => {
  const { page, main } = await openWindow();
  main.emit('deep-link', { action: 'open-refused', params: { reason: 'symlink' } });
  await page.getByText('Open the file that it leads to.').waitFor();
});
