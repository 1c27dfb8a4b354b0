// What stands around every screen: the top bar, and the guard against a screen that cannot be drawn.

import { expect, test } from 'vitest';
import { openWindow } from './window.ts';

// Three clicks, two kinds of target: a folder deeper in, then two folders back up. The second
// click up is made while an SOP stands open, so a crumb must leave the SOP as well as change the
// folder.
test('the crumbs lead up through the folders, also out of an open SOP', async () => {
  const { page } = await openWindow();
  const crumbs = page.getByRole('navigation', { name: 'Current folder' }).getByRole('button');
  await page.getByRole('button', { name: 'Calibration' }).click();
  await expect.poll(() => crumbs.allTextContents()).toEqual(['Tarn Valley SOPs', 'Laboratory', 'Calibration']);
  expect(await crumbs.last().isDisabled()).toBe(true);

  await page.getByRole('option', { name: 'Calibrate the bench pH meter' }).click();
  await page.getByRole('button', { name: 'Edit', exact: true }).waitFor();
  // Index 1 is Laboratory in the three crumbs read above; index 0 is the root, where no crumb is
  // left to show.
  await crumbs.nth(1).click();
  await page.getByRole('option', { name: 'Log an incoming raw-milk sample' }).waitFor();
  await crumbs.first().click();
  await expect.poll(() => crumbs.count()).toBe(0);
});

test('the bar says whether the open SOP is saved, or only to be viewed', async () => {
  const { page, main } = await openWindow();
  // One poll serves all four checks, because each matcher called on it reads the banner anew until
  // it fits or time runs out.
  const bar = expect.poll(() => page.getByRole('banner').textContent());
  // With the save held, "Edited" stays up until `saves.end()`. A quick reply could otherwise turn
  // it back to "Saved" before the poll looks.
  const saves = main.hold('document-save');
  main.emit('deep-link', { action: 'open-doc', params: { id: 'printer' } });
  await bar.toContain('Saved');
  await page.getByRole('textbox', { name: 'Title' }).fill('Set up a printer');
  await bar.toContain('Edited');
  saves.end();
  await bar.toContain('Saved');
  main.emit('deep-link', { action: 'open-path', params: { token: 'loose_1' } });
  await bar.toContain('View only');
});

test('an SOP that cannot be drawn does not take the window with it', async () => {
  const { page } = await openWindow({
    // The damage is done before the page loads, and to one SOP only, so the second one opened
    // below shows that the rest of the window still works.
    prepare: ({ library }) => Object.assign(library.sops[0]?.doc ?? {}, { warnings: null }),
  });
  await page.getByRole('option', { name: 'Release a finished batch' }).click();
  await page.getByRole('button', { name: 'Back to your library' }).click();
  await page.getByRole('option', { name: 'Receive a short delivery' }).click();
  await page.getByText('Sign the log.').waitFor();
});
