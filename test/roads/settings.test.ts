// The settings in the real program: a new user's first look around, and moving the library.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { pngPicture } from '../support/sop-package.ts';
import { ADA } from '../support/test-service.ts';
import { person, registerLibrary } from '../support/test-team.ts';
import { changeLocation } from './dialogs.ts';
import { acceptAgreement, libraryIsShown, signIn, startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { everyDraftIn, screenOf } from './screen.ts';

/**
 * Goes through the settings as a person would, then quits and starts the program again on the same
 * computer to see what was kept. The first test separates what belongs to an account from what
 * outlasts it, by changing things as Ada and looking again as Bo. The second moves the library
 * while an SOP is being typed, goes to an empty library and comes back, checking the folders on
 * disk along the way. After a restart everything must be reached through the new program's page,
 * since the earlier one is closed.
 */
const BO = person('bo');

test('a new user is walked through, makes the program their own, posts a request, and signs out and in', async () => {
  const computer = await newComputer({ walkthrough: true });
  const { service } = computer;
  // Bo needs his account from the start, because he signs in on this same computer later.
  for (const account of [ADA, BO]) await registerLibrary(computer, account);
  // A second session of Ada's, opened with the old password, to show which actions end it.
  const otherDevice = await service.logIn();
  let program = await computer.start();
  const { page } = program;
  const { button, says } = screenOf(page);
  await acceptAgreement(program);
  await page.getByLabel('Email').fill(ADA.email);
  await page.getByLabel('Password', { exact: true }).fill(ADA.password);
  await page.keyboard.press('Enter');

  // The frame is looked up anew at each use, so this also serves when the tour is opened a second
  // time from the settings.
  const story = page.frameLocator('iframe');
  await story.getByRole('heading', { name: 'Hover. Capture. Then click.' }).waitFor();
  await story.getByRole('button', { name: 'Play Share chapter' }).click();
  await story.getByRole('button', { name: 'Explore on my own' }).click();
  await button('Settings').click();
  await button('Tour').click();
  await story.getByRole('button', { name: 'Replay' }).click();
  await page.keyboard.press('Escape');
  // The frame must be gone before the screens beneath are used again.
  await page.locator('iframe').waitFor({ state: 'detached' });

  await button('Settings').click();
  await page.getByLabel('Display name').fill('Ada Lovelace');
  await page.keyboard.press('Enter');
  await says('Ada Lovelace');
  await page.getByLabel('Appearance').selectOption('Dark');
  await page.getByRole('switch', { name: 'Launch on system startup' }).click();
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'logo.png', mimeType: 'image/png', buffer: pngPicture(200, 50) });
  // An image that has not loaded reports a width of 0, hence the polling; 200 is the width of the
  // picture handed over.
  await expect
    .poll(() => page.getByAltText('Logo preview').evaluate((logo: HTMLImageElement) => logo.naturalWidth))
    .toBe(200);
  await button('Check for updates').click();
  await says('Auto-update runs only in a packaged build.');
  await button('Play').click();
  await says('Just for fun');
  await page.keyboard.press('Escape');

  await button('Feedback').click();
  await page.getByLabel('Your request').fill('Export a whole folder');
  await button('Submit request').click();
  await says('Thanks — your request is in.');
  // The id is taken from the service's own listing, as the first word of exactly eight hexadecimal
  // digits.
  const [id = ''] = /\b[0-9a-f]{8}\b/.exec(await service.administer('requests')) ?? [];
  await service.administer(`requests ${id} planned`);

  await button('Settings').click();
  await button('Change password').click();
  await page.getByLabel('Current password').fill(ADA.password);
  // Fills each field that matches the label. all() does not wait for fields to appear, which is
  // fine here because the fill above has already found the form open.
  for (const field of await page.getByLabel('New password').all()) await field.fill('another long password');
  await page.keyboard.press('Enter');
  await says('Password updated.');
  // A new password alone leaves the other session valid; it ends only with the sign-out of other
  // devices below.
  expect(await service.knows(otherDevice)).toBe(true);
  await button('Sign out').click();
  await page.getByRole('button', { name: 'Sign out other devices' }).click();
  await says('Your other devices are signed out.');
  expect(await service.knows(otherDevice)).toBe(false);
  await button('Sign out').click();
  await page.getByRole('button', { name: 'Just this device' }).click();
  // The service must have logged the sign-out before Bo signs in.
  await expect.poll(() => service.logged.join()).toContain('POST /auth/logout 200');
  await signIn(program, BO);
  await button('Feedback').click();
  await button('Upvote').click();
  // One vote in all: posting the request did not count as a vote by Ada.
  expect(await button('Remove your vote').textContent()).toBe('▲1');
  await button('Settings').click();
  // Empty, because the name that Ada entered belongs to her account.
  expect(await page.getByLabel('Display name').inputValue()).toBe('');
  expect(program.faults).toEqual([]);

  expect(await program.quit()).toBe(0);
  program = await computer.start();
  await screenOf(program.page).button('Settings').click();
  // The logo, the startup switch and the dark appearance were set by Ada, and outlast both the
  // change of user and the restart.
  await program.page.getByAltText('Logo preview').waitFor();
  await program.page.getByRole('switch', { name: 'Launch on system startup', checked: true }).waitFor();
  expect(await program.page.locator('body').getAttribute('class')).toContain('dark');
  await expect(service.logIn({ ...ADA, password: 'another long password' })).resolves.toBeTruthy();
});

test('the library moves with an SOP being typed, a new one is started, and the first is found again', async () => {
  const computer = await newComputer();
  let program = await startSignedIn(computer);
  const { button, says, startBlank, approve } = screenOf(program.page);
  // Neither folder exists yet, so the first move and the new library each begin with an unused
  // place.
  const [moved, fresh] = [path.join(computer.home, 'Plant', 'SOPs'), path.join(computer.home, 'Plant', 'Trial')];
  await program.bridge('folderCreate', '', 'Line 2');
  await program.bridge('favoritesAdd', 'Line 2');
  await startBlank('Clean the vat');
  await button('+ Text').last().click();
  // There is no wait for a save here: the move itself has to bring the sentence along.
  await program.page.keyboard.type('Stop the line.');

  await button('Settings').click();
  await changeLocation(program, moved, 'Move the library here');
  await says('Every file was checked, and the old folder was moved to the Trash.');
  // The SOP was never approved, so it has to turn up among the drafts of the new place.
  expect(await everyDraftIn(moved)).toEqual([['Stop the line.']]);
  expect(existsSync(computer.library)).toBe(false);
  const trash = path.join(computer.home, '.local/share/Trash/files');
  // The test's home folder is its own, so the first entry in its Trash is the old library. Its
  // copy holds the sentence too, so that was saved before the folder was moved.
  expect(await everyDraftIn(path.join(trash, readdirSync(trash)[0] ?? ''))).toEqual([['Stop the line.']]);
  await program.page.getByRole('button', { name: /^Review/ }).click();
  // Turns the draft into an SOP of the moved library, which the search after the restart relies
  // on.
  await approve();
  await button('Settings').click();

  await changeLocation(program, fresh, 'Create a new library here');
  await says('Started a new, empty library here.');
  await says('No documents yet');
  // This folder already holds a library, so the choice is to switch to it, not to move or create
  // one.
  await changeLocation(program, moved, 'Switch to that library');
  await says('Now using the SOP library already in this folder.');
  expect(program.faults).toEqual([]);

  expect(await program.quit()).toBe(0);
  program = await computer.start();
  await libraryIsShown(program);
  await program.page.getByRole('option', { name: 'Clean the vat' }).waitFor();
  expect((await program.bridge('favoritesList')).favorites).toEqual([{ rel: 'Line 2', name: 'Line 2' }]);
  const { id } = JSON.parse(readFileSync(path.join(moved, '.ostrel_library/library.json'), 'utf8'));
  // The id in the folder's own file shows that the program came back to this very library and not
  // to the trial one.
  expect(await program.bridge('libraryIdentityGet')).toMatchObject({ id });
});
