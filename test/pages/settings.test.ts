// The panels and the waits: what they do with slow, failed and locked answers.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import type { OrgLibraryRow } from '../../src/shared/requests/organisations.ts';
import { button, item, press, textField, waitForFocus } from '../support/locators.ts';
import type { FakeMain } from '../support/pages/fake-main.ts';
import { openEditor } from './editor-window.ts';
import { openWindow } from './window.ts';

const ACME = { orgId: 'acme', name: 'Acme', role: 'owner', personal: false, active: true } as const;

/**
 * Makes a managed library of an owner, with nothing suggested, locked or linked. The tests vary
 * its state, which decides how the picker treats it.
 */
function library(libraryId: string, name: string, state: OrgLibraryRow['state']): OrgLibraryRow {
  return { libraryId, name, state, mode: 'managed', role: 'owner', suggested: false, pathLocked: false, linked: false };
}

/**
 * This can run before the window opens or on an open one. The second use replaces a failing list,
 * so that Try again finds a good one.
 */
function answerSettings(main: FakeMain) {
  // 'Plant' and 'plant ' differ only in case and a space at the end. To tell them apart the picker
  // shows the start of the id, so the third reads "plant cccccccc".
  const libraries = [
    library('aaaaaaaa-1', 'Plant', 'active'),
    library('bbbbbbbb-2', 'Lab', 'not-here'),
    library('cccccccc-3', 'plant ', 'syncing'),
  ];
  const current = { libraryId: 'aaaaaaaa-1', registration: 'registered', inThisOrg: true } as const;
  main.answer('orgs-list', () => ({ status: 'ok', orgs: [ACME], selectedOrgId: 'acme', activeOrgId: 'acme' }));
  main.answer('org-libraries-list', () => ({
    ok: true,
    orgId: 'acme',
    canAdd: true,
    addBlocked: null,
    libraries,
    current,
  }));
  main.answer('get-app-version', () => ({ ok: true, version: '1.8.0' }));
}

async function openSettings(prepare?: (main: FakeMain) => unknown) {
  // The array runs both in order. A test's own prepare comes second, so its answer to the same
  // request wins over the common one.
  const opened = await openWindow({ prepare: (main) => [answerSettings(main), prepare?.(main)] });
  await button(opened.page, 'Settings').click();
  return opened;
}

/**
 * The words match as part of a text and without regard to case. Hidden copies are passed over, and
 * the first of several is taken, since waiting on more than one match would throw.
 */
const says = (page: Page, words: string) => page.getByText(words).filter({ visible: true }).first().waitFor();
/**
 * Without exact, any combobox with "library" somewhere in its name would match too.
 */
const picker = (page: Page) => page.getByRole('combobox', { name: 'Library', exact: true });

async function pick(page: Page, entry: string) {
  await picker(page).click();
  await page.getByRole('option', { name: entry }).click();
}

test('the screen under the panel gets no keys, and a click beside a dialog closes only that', async () => {
  const { page, main, field, step } = await openEditor();
  answerSettings(main);
  // The added step gives Control+z something to undo. It still counts 1 at the end, so the key did
  // not get through the panel to the editor.
  await button(page, '+ Text').last().click();
  await button(page, 'Settings').click();
  await button(page, 'Sign out').click();
  // This point lies outside both the question and the panel. The click may close just the
  // question, and focus returns to the button that opened it, still inside the panel.
  await page.mouse.click(20, 400);
  await waitForFocus(button(page, 'Sign out'));
  await press(page, 'Control+z', 'Escape');
  await waitForFocus(button(page, 'Settings'));
  expect([await field('Title').isVisible(), await step(3).count()]).toEqual([true, 1]);
});

test('a locked row says who fixed it and takes no change; what fails is put back and told', async () => {
  const locked = (value: unknown) => ({ key: '', locked: true, value, source: 'library' as const });
  const fields = {
    stepHintsGenerate: locked(true),
    working_language: locked('de'),
    'profile.department': locked('Laboratory'),
    'documentBranding.highlightColor': locked('#112233'),
  };
  // The saved values repeat the locked ones, except for the department, which is missing here. The
  // field has to show "Laboratory" from the lock.
  const data = {
    intro_seen: true,
    stepHintsGenerate: true,
    working_language: 'de',
    documentBranding: { highlightColor: '#112233' },
  };
  const { page, main } = await openSettings((fake) => {
    fake.answer('prefs-get', () => ({ ok: true, data, managed: { orgId: 'acme', orgName: 'Acme', fields } }));
    fake.answer('prefs-save', () => failure('The disk is full.'));
    fake.answer('set-login-item', () => failure('Ostrel can’t start at login.'));
    fake.answer('updates-set-channel', () => ({ ...failure('set_by_organization'), applied: true }));
  });
  // Four marks stand for five disabled controls, because the highlight color has a swatch and a
  // text field that share one mark.
  await expect.poll(() => page.getByRole('img', { name: 'Set by Acme for this library' }).count()).toBe(4);
  for (const name of [
    'Generate step hints',
    'Working language',
    'Department',
    'Highlight color',
    'Highlight color value',
  ]) {
    // The name is passed as the message, so a failure tells which of the five controls was still
    // open.
    expect(await page.getByLabel(name, { exact: true }).isDisabled(), name).toBe(true);
  }
  expect([await textField(page, 'Department').inputValue(), await button(page, 'Reset to default').count()]).toEqual([
    'Laboratory',
    0,
  ]);
  main.emit('library-download-progress', { state: 'downloading', done: 112, total: 148, keepDownloadedNote: false });
  await says(page, 'Downloading from your cloud — 112 of 148 files');

  await page.getByRole('switch', { name: 'Launch on system startup' }).click();
  await says(page, 'Ostrel can’t start at login.');
  // The switch had moved with the click. After the refusal it must be off again, so that it does
  // not claim a setting that was never made.
  await page.getByRole('switch', { name: 'Launch on system startup', checked: false }).waitFor();
  // The message carries the error of prefs-save, and the choice has to go back to stable, because
  // beta was not stored.
  await page.getByLabel('Release channel').selectOption('beta');
  await says(page, 'Your settings couldn’t be saved. The disk is full.');
  expect(await page.getByLabel('Release channel').inputValue()).toBe('stable');
});

test('neither a profile’s save nor a logo’s upload undoes what is typed meanwhile', async () => {
  const { page, main } = await openSettings((fake) => {
    fake.answer('auth-update-profile', () => ({ ok: true, display_name: 'Ines D.', department: null }));
    fake.answer('branding-set-logo', () => ({ ok: true, logoPath: '/branding/portal-list.png' }));
  });
  // Holding both requests opens the gap in which the test types on. Each answer given above is
  // used once its call is released.
  const [profile, logo] = [main.hold('auth-update-profile'), main.hold('branding-set-logo')];
  await textField(page, 'Display name').fill(' Ines D. ');
  await textField(page, 'Department').fill('Packi');
  // The department is typed before this reply arrives, and the reply says department: null. The
  // save was for the name alone, so "Packi" must stay in its field. The name is sent without the
  // spaces around it.
  const name = await profile.next();
  name.release();
  await says(page, 'Saved');
  expect([name.args, await textField(page, 'Department').inputValue()]).toEqual([
    [{ displayName: 'Ines D.' }],
    'Packi',
  ]);

  // The content is the same single letter each time, so what gets the first file refused is its
  // type.
  const upload = (mimeType: string) =>
    page.locator('.settings input[type=file]').setInputFiles({ name: 'logo', mimeType, buffer: Buffer.from('x') });
  await upload('image/gif');
  await says(page, 'Logo must be a PNG.');
  await upload('image/png');
  await textField(page, 'SOP export banner text').fill('Controlled copy');
  // The color is stored as hex with two digits for each part, so 1, 2 and 3 become #010203.
  await textField(page, 'Highlight color value').fill('rgb(1 2 3)');
  (await logo.next()).release();
  // The reply to the upload may add logoPath, but must not bring back the branding as it was when
  // the upload began. The banner text and color typed since then have to be stored beside it.
  await expect
    .poll(() => main.device.prefs.documentBranding)
    .toMatchObject({
      logoPath: '/branding/portal-list.png',
      sopBannerText: 'Controlled copy',
      highlightColor: '#010203',
    });
  await button(page, 'Color format').click({ clickCount: 2 });
  await says(page, 'HSL');
  // The second call holds the department alone, so each field is sent by itself and does not
  // repeat the others.
  expect((await profile.next()).args).toEqual([{ department: 'Packi' }]);
  await textField(page, 'Display name').fill('Ines');
  // Escape closes the panel right after the typing. The name must still be sent and not be lost
  // with its field.
  await press(page, 'Escape');
  expect((await profile.next()).args).toEqual([{ displayName: 'Ines' }]);
});

test('the picker recovers from a failed list, passes over what is not here, and makes a new library', async () => {
  const { page, main } = await openSettings((fake) =>
    fake.answer('org-libraries-list', () => ({ ...failure('unknown-org'), libraries: [] })),
  );
  await button(page, 'Try again').waitFor();
  answerSettings(main);
  main.answer('org-libraries-open', () => failure('That library is still in your cloud.'));
  await button(page, 'Try again').click();
  await picker(page).focus();
  // Lab comes after Plant in the list but is not here, so the arrow keys pass over it and reach
  // the third library. The wait that follows makes sure that Enter meets this entry.
  await press(page, 'ArrowDown', 'ArrowDown');
  await item(page, 'plant cccccccc — in your cloud Managed').waitFor();
  await press(page, 'Enter');
  await says(page, 'That library is still in your cloud.');
  expect(main.calls('org-libraries-open')).toEqual([[{ orgId: 'acme', libraryId: 'cccccccc-3' }]]);

  const places = [
    { id: 'cloud:1', label: 'Dropbox', kind: 'cloud' as const },
    { id: 'docs:2', label: 'Documents', kind: 'local' as const },
  ];
  main.answer('library-new-places', () => ({ ok: true, orgName: 'Acme', places, defaultId: 'cloud:1' }));
  // The preview objects to the name "Plant" alone, so the same dialog shows a refused name first
  // and a good one after it.
  main.answer('library-new-preview', ({ name }) => ({
    ok: true,
    name,
    problem: name === 'Plant' ? 'That folder exists.' : null,
  }));
  main.answer('org-libraries-add', () => ({ ok: true, status: 'registered', libraryId: 'new' }));
  const creating = main.hold('org-libraries-add');
  await pick(page, 'New library…');
  await textField(page, 'Library name').fill('Plant');
  await says(page, 'That folder exists.');
  // With a problem showing, Enter must send nothing. The check at the end finds a single request,
  // the one for Office.
  await press(page, 'Enter');
  await textField(page, 'Library name').fill('Office');
  // The first place is the default, so docs:2 in the request proves that the choice was taken
  // over.
  await page.getByRole('radio', { name: 'Documents' }).check();
  await says(page, 'Documents › Office');
  await button(page, 'Create').click();
  const call = await creating.next();
  // Escape must not close the dialog while the library is being made. The button with "Creating…"
  // has to be there still.
  await press(page, 'Escape');
  await button(page, 'Creating…').waitFor();
  call.release();
  await says(page, 'Library created. You’re working in it now.');
  expect(main.calls('org-libraries-add')).toMatchObject([[{ orgId: 'acme', name: 'Office', placeId: 'docs:2' }]]);
});

test('removing a library wants the exact word, and explains anew when somebody else turns out to use it', async () => {
  const info = {
    libraryId: 'bbbbbbbb-2',
    shortId: 'bbbbbbbb',
    name: 'Lab',
    orgName: null,
    lastFolder: '~/Lab',
    hasLink: true,
    orgFolder: false,
  };
  const { page, main } = await openSettings((fake) => {
    fake.answer('org-libraries-remove-info', () => ({ ok: true, ...info, kind: 'remove', confirmWord: 'Remove' }));
    fake.answer('org-libraries-remove', () => ({ ...failure('In use.'), status: 'in-use' }));
    fake.answer('org-libraries-forget', () => ({ ok: true, unlinked: 1, libraryId: info.libraryId }));
  });
  await pick(page, 'Remove library…');
  await page.getByRole('button', { name: 'Lab bbbbbbbb' }).click();
  await waitForFocus(textField(page, 'Type Remove to confirm'));
  // The line break presses Enter. The word differs from "Remove" only in its first letter, and
  // that has to be enough to send nothing.
  await page.keyboard.type('remove\n');
  // This is set before the right word goes in. The removal is then refused as in-use, the dialog
  // asks for the info again, and this reply makes it explain the new case and offer to forget the
  // library.
  main.answer('org-libraries-remove-info', () => ({ ok: true, ...info, kind: 'in-use', canForget: true }));
  await textField(page, 'Type Remove to confirm').fill('Remove');
  await press(page, 'Enter');
  await says(page, 'Other people work in this library');
  await button(page, 'Remove from this computer').click();
  await says(page, 'Removed from this computer.');
  expect(main.calls('org-libraries-remove')).toEqual([[{ libraryId: info.libraryId, confirm: 'Remove' }]]);
});

test('an organisation whose libraries are all elsewhere says how to open one', async () => {
  // The open library belongs to no organisation shown here, and the one listed is on another
  // computer. The picker has nothing it could open, so it has to say so.
  const current = { libraryId: 'other', registration: 'registered', inThisOrg: false } as const;
  const { page } = await openSettings((fake) =>
    fake.answer('org-libraries-list', () => ({
      ok: true,
      orgId: 'acme',
      canAdd: false,
      addBlocked: null,
      current,
      libraries: [library('aaaaaaaa-1', 'Plant', 'not-here')],
    })),
  );
  await says(page, 'None of these is on this computer yet.');
});

test('a personal library can be removed while a team’s is open', async () => {
  const { page, main } = await openSettings((fake) => {
    const own = { orgId: 'own', name: 'Personal', role: 'owner', personal: true, active: false } as const;
    fake.answer('orgs-list', () => ({
      status: 'ok',
      orgs: [own, ACME],
      selectedOrgId: 'acme',
      activeOrgId: 'acme',
    }));
    const listed = { ok: true, canAdd: true, addBlocked: null } as const;
    const current = { libraryId: 'aaaaaaaa-1', registration: 'registered', inThisOrg: true } as const;
    // The reply depends on the organisation asked about. The list to remove from joins both, so
    // the personal library is offered although Acme is the active one.
    fake.answer('org-libraries-list', ({ orgId }) => ({
      ...listed,
      orgId: `${orgId}`,
      current,
      libraries: [orgId === 'own' ? library('dddddddd-4', 'Ostrel', 'here') : library('aaaaaaaa-1', 'Plant', 'active')],
    }));
  });
  await pick(page, 'Remove library…');
  await says(page, 'Choose one of Acme’s libraries, or one of your own.');
  await page.getByRole('button', { name: 'Ostrel dddddddd · on this computer · your own' }).click();
  await expect.poll(() => main.calls('org-libraries-remove-info')).toEqual([[{ libraryId: 'dddddddd-4' }]]);
});

test('a request that was typed outlasts a click beside the panel and a refusal, until it is sent', async () => {
  const { page, main } = await openWindow();
  main.answer('board-submit', () => ({ ok: false, status: 429, data: null, error: 'Too many.' }));
  await button(page, 'Feedback').click();
  await textField(page, 'Your request').fill('Export a folder');
  // This click closes the panel with the text unsent. The text is not typed again below, so both
  // requests can hold it only if the panel kept it.
  await page.mouse.click(20, 400);
  await button(page, 'Feedback').click();
  await button(page, 'Submit request').click();
  await says(page, "You've sent a few already");
  main.answer('board-submit', () => ({ ok: true, status: 200, data: { outcome: 'merged' }, error: null }));
  await button(page, 'Submit request').click();
  await says(page, 'we added your vote');
  // Two equal calls show that the refusal left the text alone. The field is emptied after the
  // request that succeeded.
  expect([main.calls('board-submit').flat(), await textField(page, 'Your request').inputValue()]).toEqual([
    Array(2).fill({ text: 'Export a folder' }),
    '',
  ]);
});

test('the cards draw no frames at rest and take a click; a dialog above them gets the keys', async () => {
  const { page, main } = await openWindow({ reducedMotion: 'reduce', prepare: answerSettings });
  await button(page, 'Settings').click();
  await button(page, 'Play').click();
  const card = page.locator('.toy-card').first();
  await card.dispatchEvent('pointerdown', { pointerId: 1 });
  await card.dispatchEvent('pointermove', { pointerId: 1, clientX: 90 });
  await card.dispatchEvent('pointerup', { pointerId: 1, clientX: 90 });
  await card.evaluate((element) => {
    // Both events go out in one call inside the page, at the same spot, so this is a click and not
    // a drag like the one before it.
    for (const type of ['pointerdown', 'pointerup']) element.dispatchEvent(new PointerEvent(type, { pointerId: 1 }));
  });
  expect(await card.getAttribute('data-color')).toBe('1');
  const framesAsked = await page.evaluate(async () => {
    // The original function is kept, so the frames awaited here are not counted. One frame passes
    // first to let earlier requests run out, then three are watched. As ++asked is never 0, the
    // wrapper goes on to the real function and returns its handle.
    const ask = requestAnimationFrame;
    const nextFrame = () => new Promise((resolve) => ask(resolve));
    await nextFrame();
    let asked = 0;
    window.requestAnimationFrame = (draw) => ++asked && ask(draw);
    for (let frame = 0; frame < 3; frame++) await nextFrame();
    return asked;
  });
  expect(framesAsked).toBe(0);

  main.emit('library-marker-download', { active: true });
  await says(page, 'Your library is on its way.');
  // Two presses must lead to one cancel request, and the second must not slip through to the
  // Settings panel below. That panel is still open for the last Escape of this test.
  await press(page, 'Escape', 'Escape');
  await says(page, 'Cancel requested');
  expect(main.calls('library-marker-download-cancel')).toHaveLength(1);
  main.emit('library-marker-download', { active: false });
  await page.getByText('Your library is on its way.').waitFor({ state: 'detached' });

  main.emit('library-move-progress', { phase: 'waiting', done: 0, total: 0, share: 0 });
  await says(page, 'Your library is still in use');
  // The share is a figure of its own and not the part of the files: 1200 of 4000 would be 0.3, not
  // 0.15. The text counts files.
  main.emit('library-move-progress', { phase: 'copying', done: 1200, total: 4000, share: 0.15 });
  await says(page, 'Copied 1200 of 4000 files');
  await button(page, 'Cancel').click();
  await says(page, 'Canceling…');
  expect(main.calls('library-move-cancel')).toHaveLength(1);
  // Cancel alone leaves the dialog open with "Canceling…". It goes away when main reports null,
  // the sign that no move is running.
  main.emit('library-move-progress', null);
  await page.getByText('Moving your library').waitFor({ state: 'detached' });
  await press(page, 'Escape');
  await waitForFocus(button(page, 'Settings'));
});

test('a walkthrough whose page does not come up can be closed', async () => {
  // Without intro_seen the walkthrough starts. Closing it has to store true even though its page
  // never came up, or it would start again next time.
  const { page, main } = await openWindow({ prepare: (fake) => delete fake.device.prefs.intro_seen });
  await button(page, 'Close').click();
  await expect.poll(() => main.device.prefs.intro_seen).toBe(true);
});
