// A new user's first day, from the first start to finding their procedure again.

import path from 'node:path';
import { expect, test } from 'vitest';
import { pngPicture, writeSop } from '../support/sop-package.ts';
import { signUp } from './first-steps.ts';
import { newComputer, type Program } from './program.ts';
import { screenOf } from './screen.ts';

/**
 * Takes one procedure from typing to reading, with the same reading done before and after a
 * restart. The steps and picture numbers here feed both the writing and `findAndRead`, so the two
 * can't drift apart.
 */
const STEPS = ['Stop the line.', 'Close valve 4.', 'Drain the vat.', 'Rinse twice.', 'Sign the log.'];
/**
 * Step numbers, counted from 1, not indexes into `STEPS`.
 */
const PICTURED = [2, 4];

async function findAndRead({ page, faults }: Program): Promise<void> {
  const { step, colourOf } = screenOf(page);
  const titles = page.getByRole('listbox').getByRole('option');
  await expect.poll(() => titles.count()).toBe(2);
  await page.getByPlaceholder('Search titles').fill('VAT');
  // Waits for the search to narrow the list, since a click on a locator that matches two options
  // throws.
  await expect.poll(() => titles.count()).toBe(1);
  await titles.click();
  for (const [index, text] of STEPS.entries())
    await step(index + 1)
      .getByText(text)
      .waitFor();
  // The number is the red part, so step 2 shows [2, 90, 200] and a swapped picture is noticed.
  for (const number of PICTURED) expect(await colourOf(number)).toEqual([number, 90, 200]);
  expect(faults).toEqual([]);
}

test('sign up, write five steps with two pictures, find them by search, and again after a restart', async () => {
  const computer = await newComputer();
  const program = await computer.start();
  await signUp(program, computer.service);
  const { button, says, startBlank, addPhoto, approve } = screenOf(program.page);
  await says('No documents yet');

  await startBlank('Clean the vat');
  for (const [index, text] of STEPS.entries()) {
    const number = index + 1;
    await button(PICTURED.includes(number) ? '+ Image' : '+ Text')
      .last()
      .click();
    // Goes to whatever has the focus, so a new step must take it by itself.
    await program.page.keyboard.type(text);
    if (PICTURED.includes(number)) await addPhoto(number, pngPicture(64, 36, [number, 90, 200]));
  }
  await approve();
  // Gives the search a second title to leave out.
  await writeSop(path.join(computer.library, 'labels.ostrel'), { title: 'Print a pallet label' });
  await findAndRead(program);

  expect(await program.quit()).toBe(0);
  // No sign-in this time: the session has to outlast the restart.
  await findAndRead(await computer.start());
});
