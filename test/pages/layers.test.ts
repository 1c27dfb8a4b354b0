// Dialogs, menus, gates and the toast against the page behind them, with real keys.

import type { Locator, Page } from 'playwright-core';
import { describe, expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import { button, waitForFocus } from '../support/locators.ts';
import { EMAIL, PASSWORD } from '../support/pages/fake-device.ts';
import { openWindow } from './window.ts';

const DELIVERY = 'Receive a short delivery';

const question = (page: Page, name?: string) => page.getByRole('alertdialog', { name });
const card = (page: Page) => page.getByRole('option', { name: DELIVERY });
const title = (page: Page) => page.getByRole('textbox', { name: 'Title' });

/**
 * Fails the test when the element has no box, so callers can calculate with the result without
 * checking for null.
 */
async function boxOf(locator: Locator) {
  return (await locator.boundingBox()) ?? expect.fail('It is not on screen');
}

async function openEditor() {
  const opened = await openWindow();
  await card(opened.page).click();
  await button(opened.page, 'Edit').click();
  await title(opened.page).waitFor();
  return opened;
}

/** In the editor, with a change that cannot be written until `mendSaving` is called. */
async function openUnsaved() {
  const opened = await openEditor();
  // `answer` returns a function that takes this failing reply away again, after which saves go
  // through.
  const mendSaving = opened.main.answer('document-save', () => failure('The file is in use.'));
  await title(opened.page).fill('Not saved yet');
  await opened.page.getByText('Couldn’t save', { exact: true }).waitFor();
  return { ...opened, mendSaving };
}

describe('exactly one layer has the keys', () => {
  test('a question keeps Tab, Escape, Enter and typing from the page, and gives the focus back', async () => {
    const { page, main } = await openEditor();
    // Marks the body as soon as a key bubbles up to the window. The mark must still be missing at
    // the end, after every key pressed while the question was open.
    await page.evaluate(() => addEventListener('keydown', ({ key }) => document.body.setAttribute('data-heard', key)));
    const opener = button(page, 'Delete this SOP');

    for (const closingKey of ['Escape', 'Enter']) {
      await opener.click();
      const cancel = question(page).getByRole('button', { name: 'Cancel' });
      await waitForFocus(cancel);
      // Two steps forward and two back end on Cancel again, whether or not the focus wraps on the
      // way. The 'x' and Control+z must neither type nor undo anything behind the question.
      for (const key of ['Tab', 'Tab', 'Shift+Tab', 'Shift+Tab', 'x', 'Control+z']) await page.keyboard.press(key);
      await waitForFocus(cancel);
      // With the focus nowhere, keys start at the body and not inside the dialog.
      await cancel.blur();
      // For Enter, Tab first has to bring the focus from the body back into the dialog, onto a
      // button that deletes nothing. For Escape, 'y' shows that a key pressed at the body is kept
      // from the page too.
      await page.keyboard.press(closingKey === 'Enter' ? 'Tab' : 'y');
      await page.keyboard.press(closingKey);
      await question(page).waitFor({ state: 'detached' });
      await waitForFocus(opener);
    }
    expect(await page.locator('body').getAttribute('data-heard')).toBeNull();
    expect(await title(page).inputValue()).toBe(DELIVERY);
    expect(main.calls('document-delete')).toEqual([]);
  });

  test('a double click on the opener leaves the question standing; a click beside it cancels', async () => {
    const { page } = await openEditor();
    // The question opens on the first half, so the second half lands on the question's own layer,
    // where a single click beside the box would cancel.
    await button(page, 'Delete this SOP').dblclick();
    expect(await question(page).count()).toBe(1);
    await page.mouse.click(5, 300);
    await question(page).waitFor({ state: 'detached' });
  });

  test('a menu stays inside the window, is walked by keys, and closes without a trace', async () => {
    const { page } = await openWindow({ viewport: { width: 900, height: 600 } });
    const menu = page.getByRole('menu');
    const { width } = await boxOf(card(page));
    const open = () => card(page).click({ button: 'right', position: { x: width - 5, y: 20 } });

    await open();
    // The click falls 5 pixels from the card's right edge, where the menu would run out of the
    // window. It is pushed back until 8 pixels are left: 900 - 8 = 892, give or take half a pixel.
    await expect.poll(async () => boxOf(menu).then((box) => box.x + box.width)).toBeCloseTo(900 - 8, 0);
    // The order matters: ArrowUp goes to the last entry, ArrowDown wraps from there to the first,
    // and a letter jumps to the entry that starts with it.
    for (const [key, item] of Object.entries({ ArrowUp: 'Delete', ArrowDown: 'Open', m: 'Move to…' })) {
      await page.keyboard.press(key);
      await waitForFocus(page.getByRole('menuitem', { name: item }));
    }
    await page.keyboard.press('Escape');
    await waitForFocus(card(page));

    // Two ways to lose the menu without choosing: a click elsewhere, and a window that changes its
    // size, here by one pixel.
    for (const dismiss of [() => page.mouse.click(400, 20), () => page.setViewportSize({ width: 901, height: 600 })]) {
      await open();
      await dismiss();
      await menu.waitFor({ state: 'detached' });
    }
  });

  test('a dialog stays in reach when a link opens an SOP over its screen', async () => {
    const { page, main } = await openWindow();
    await card(page).click({ button: 'right' });
    await page.getByRole('menuitem', { name: 'Move to…' }).click();
    main.emit('deep-link', { action: 'open-doc', params: { id: 'printer' } });
    await title(page).waitFor();
    await page.getByRole('dialog').getByRole('button', { name: 'Cancel' }).click();
    // Playwright clicks only what can receive the click, so this also proves that no leftover of
    // the dialog covers the SOP.
    await title(page).click();
  });

  test('coming back from an SOP finds its card in focus', async () => {
    const { page } = await openWindow();
    await card(page).press('Enter');
    await button(page, 'Edit').waitFor();
    await button(page, 'Library').click();
    await waitForFocus(card(page));
  });
});

describe('questions always answer', () => {
  test('the question on closing goes first, stays above a gate, and the other one comes back', async () => {
    const { page, main } = await openUnsaved();
    await button(page, 'Delete this SOP').click();
    await question(page, 'Delete Document').waitFor();
    // Three layers pile up from here: the question about deleting, the one about closing in front
    // of it, and the sign-in gate. The closing question must stay clickable above the gate, or the
    // window could never be answered.
    main.emit('confirm-quit-unsaved');
    await button(page, 'Keep Ostrel open').waitFor();
    main.emit('auth-required', {});
    await page.locator('[aria-label="Sign in"]').waitFor();

    await button(page, 'Keep Ostrel open').click();
    await expect.poll(() => main.calls('quit-unsaved-decision')).toEqual([['cancel']]);
    await question(page, 'Delete Document').waitFor();
    // Escape answers the older question, and the focus then belongs to the gate, not to the editor
    // behind it.
    await page.keyboard.press('Escape');
    await waitForFocus(page.getByLabel('Email'));
  });

  test('closing the window with a save that fails can be tried until it works', async () => {
    const { page, main, mendSaving } = await openUnsaved();
    main.emit('confirm-quit-unsaved');
    await question(page).waitFor();
    mendSaving();
    // The second try succeeds, so nothing unsaved is left and the window may close with the
    // decision 'discard'.
    await button(page, 'Try saving again').click();
    await expect.poll(() => main.calls('quit-unsaved-decision')).toEqual([['discard']]);
  });
});

describe('a gate that comes later keeps the work behind it', () => {
  test('updated terms', async () => {
    const { page, main } = await openUnsaved();
    Object.assign(main.device.account, { terms_accepted: false, current_terms_version: '2027-01-01' });
    main.emit('org-picker-changed');
    await page.getByRole('dialog', { name: "We've updated our terms" }).waitFor();
    // The editor is still there behind the gate with its text unsaved. These keys would end up in
    // the title if the gate let them through.
    await page.keyboard.type('lost keys');
    await page.keyboard.press('Escape');

    await button(page, 'Sign out').click();
    // Signing out would lose the unsaved title, so it is asked about first, and this answer must
    // stop the logout from being sent.
    await button(page, 'Keep editing').click();
    expect(main.calls('auth-logout')).toEqual([]);
    await button(page, 'I agree').click();
    await waitForFocus(title(page));
    expect(await title(page).inputValue()).toBe('Not saved yet');
  });

  test('a sign-in that ended', async () => {
    const { page, main, mendSaving } = await openUnsaved();
    main.emit('auth-required', {});
    expect(await page.getByLabel('Email').inputValue()).toBe(EMAIL);
    await page.getByLabel('Password').fill(PASSWORD);
    await page.keyboard.press('Enter');
    await waitForFocus(title(page));
    // Saving works again only now, so the title found in the library comes from the text that was
    // kept behind the gate.
    mendSaving();
    await button(page, 'Library').click();
    await page.getByRole('option', { name: 'Not saved yet' }).waitFor();
  });
});

test('a toast stays clear of the bottom bar, and above a gate that opens after it', async () => {
  const { page, main } = await openEditor();
  await title(page).fill('Something to undo');
  // Time in the page stands still from here, so the toast cannot run out while it is measured and
  // compared. This has to happen before the toast appears.
  await page.clock.install({ time: 0 });
  await page.clock.pauseAt(60_000);
  main.emit('auth-error', { code: 429 });
  const toast = page.getByText(/Slow down/);
  const [box, undo] = [await boxOf(toast), await boxOf(button(page, 'Undo'))];
  expect(box.y + box.height).toBeLessThan(undo.y);

  // It takes no clicks, so only its pixels can tell whether it is on top.
  const spot = { clip: { x: box.x + 6, y: box.y + 14, width: 4, height: 4 }, animations: 'disabled' } as const;
  // A picture of 4 by 4 pixels within the toast, taken before the gate opens. If the gate covered
  // or dimmed the toast, the same spot would look different; the poll gives the gate time to
  // settle.
  const seen = await page.screenshot(spot);
  main.emit('auth-required', {});
  await page.getByRole('dialog').waitFor();
  await expect.poll(async () => (await page.screenshot(spot)).equals(seen)).toBe(true);
});

test('a panel whose script is gone leaves the window and the open work as they are', async () => {
  const { page } = await openEditor();
  // The panel's script is requested only when Settings is opened, so a 404 set up at this point
  // still reaches it.
  await page.route('**/SettingsPanel*', (route) => route.fulfill({ status: 404 }));
  await title(page).fill('Receive a delivery');
  await button(page, 'Settings').click();
  await page.getByText('Close it and start it again').waitFor();
  await title(page).press('End');
  await page.keyboard.type(' today');
  expect(await title(page).inputValue()).toBe('Receive a delivery today');
});
