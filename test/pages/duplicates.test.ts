// The Duplicates screen in the browser. The real requests answer it, on a real library.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { GovernedPosition } from '../../src/shared/capabilities.ts';
import { startDuplicatesRoom } from '../support/duplicates-room.ts';
import { button, dialogs, item, press, waitForFocus } from '../support/locators.ts';
import { openWindow } from './window.ts';

/**
 * Requests on these channels go to the real code in the room; the others are left to the fake main
 * process.
 */
const REAL = [
  ...(['library-list', 'document-load', 'document-delete', 'lineage-history'] as const),
  ...([
    'dup-find',
    'dup-audit',
    'dup-flagged',
    'dup-explain',
    'dup-keep-separate',
    'dup-related',
    'dup-unlink',
  ] as const),
];

const rowOf = (page: Page, title: string) => page.locator('.dups-pair', { hasText: title });
const sides = (page: Page) => page.locator('.dup-side > b').allTextContents();

/** The pairs Vat and Tank (98 %), and Badge and Card (87 %). */
async function openLibrary(position: GovernedPosition = 'editor') {
  const room = await startDuplicatesRoom();
  // The distance between the numbers sets how alike two SOPs are: 0 and 10 make the 98 % pair, 180
  // and 210 the 87 % pair.
  const [tank, vat] = [await room.put('Tank', 0), await room.put('Vat', 10)];
  await room.put('Badge', 180);
  await room.put('Card', 210);
  await room.sweep();
  room.set.model = async ({ messages }) => {
    // The answer names Document A as found in the prompt, so "About Tank." on the screen shows
    // which pair the explanation was asked for.
    const text = `About ${/DOCUMENT A.*"(\w+)"/.exec(String(messages[0]?.content))?.[1]}.`;
    return { content: JSON.stringify({ text }), stop_reason: null, usage: {} };
  };
  const { page, main } = await openWindow({
    prepare(fake) {
      fake.device.position = position;
      for (const channel of REAL) fake.answer(channel, (...args) => room.ask(channel, ...args));
    },
  });
  // The count is part of the button's name, so opening the screen also proves that both pairs were
  // found.
  const open = () => button(page, 'Duplicates — 2 pairs pending review').click();
  return { page, main, room, tank, vat, open };
}

test('with slow replies, steps, explanation and Delete belong to the selected pair', async () => {
  const { page, main, room, open } = await openLibrary();
  const [loads, explains] = [main.hold('document-load'), main.hold('dup-explain')];
  await open();
  // The first pair asks for two documents and one explanation. All three calls are kept unanswered
  // until another pair has been selected.
  const late = [await loads.next(), await loads.next(), await explains.next()];

  await rowOf(page, 'Badge').click();
  // The replies for Badge and Card go out first and the late ones for Tank and Vat last. A screen
  // that took whatever arrives last would now show the wrong pair.
  for (const call of [await loads.next(), await loads.next(), await explains.next(), ...late]) call.release();
  await page.getByText('About Badge.').waitFor();
  expect(await sides(page)).toEqual(['Badge', 'Card']);
  // From here on loads are answered at once, which the next pair needs after the deletion.
  loads.end();

  await page.getByLabel('Keep “Card” as the primary').check();
  await button(page, 'Delete').click();
  await page.getByText('Delete "Card" (Document B)?').waitFor();
  await dialogs(page).getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => sides(page)).toEqual(['Tank', 'Vat']);
  expect(room.trashed).toEqual(['library/Card.ostrel']);
  // The side chosen for the pair before does not carry over to this one.
  expect(await page.getByLabel('Keep “Tank” as the primary').isChecked()).toBe(true);
});

test('Duplicates is reached from Review too, and a toast leaves its buttons free', async () => {
  const { page, main, open } = await openLibrary();
  await page.getByRole('button', { name: /^Review/ }).click();
  await page.locator('.hall').waitFor();
  await open();
  await button(page, 'Delete').waitFor();
  main.emit('image-prep-progress', { done: 1, total: 2 });
  // A missing footer would count as 0 below, which a visible toast cannot lie above, so the check
  // fails instead of passing unseen.
  const footer = await page.locator('.dup-footer').boundingBox();
  const toastBottom = () =>
    page.getByText('Preparing images').evaluate((toast) => toast.getBoundingClientRect().bottom);
  await expect.poll(toastBottom).toBeLessThan(footer?.y ?? 0);

  const tab = (name: string) => page.getByRole('tab', { name });
  await tab('To review').focus();
  // Focus starts on "To review". With two tabs the second press must wrap round to the first, and
  // the third shows that it goes on from there.
  for (const name of ['Activity', 'To review', 'Activity']) {
    await press(page, 'ArrowRight');
    await waitForFocus(tab(name));
  }
});

test('a refused Separate says why and keeps the pair; a failed explanation can be asked again', async () => {
  const { page, main, room, open } = await openLibrary();
  // `restore` takes this refusal away again, so the second try reaches the answer given by the
  // room.
  const restore = main.answer('dup-explain', () => ({ ok: false, reason: 'blocked' }));
  await open();
  await button(page, 'Try again').waitFor();
  restore();
  await button(page, 'Try again').click();
  await page.getByText('About Tank.').waitFor();

  // Only the room learns of the new role. The window still offers Separate, and the refusal has to
  // come from the request.
  room.set.role = 'reader';
  await button(page, 'Separate').click();
  // The `\w` at the end demands that a reason follows the fixed sentence.
  await page.getByText(/^Could not keep these two separate\. \w/).waitFor();
  expect(await sides(page)).toEqual(['Tank', 'Vat']);

  // 90 lies between the two pairs, so the one at 87 % drops out and the one at 98 % stays.
  await page.getByLabel('Similarity threshold for this page').fill('90');
  await page.getByText('1 to review').waitFor();
});

test('a reader compares, and is offered nothing to decide', async () => {
  const { page, open } = await openLibrary('reader');
  await open();
  await expect.poll(() => sides(page)).toEqual(['Tank', 'Vat']);
  const pane = page.getByRole('region', { name: 'Duplicate pair' });
  expect(await pane.locator('button, input').count()).toBe(0);
});

test('a related SOP stands in the rail until it is unlinked, and is then a possible duplicate again', async () => {
  const { page, room, tank, vat } = await openLibrary();
  // The link is made in the room directly, before Tank is opened, so the rail has to read it from
  // the library.
  await room.ask('dup-cross-reference', { id: tank.id, otherId: vat.id, why: 'Same line', by: 'Bo' });
  await item(page, 'Tank').click();
  await page.getByText('Same line · linked by Bo').waitFor();
  await button(page, 'Remove link to Vat').click();
  await button(page, 'Unlink').click();
  await page.getByText('1 possible duplicate found').waitFor();
  await page.getByText('Related SOPs').waitFor({ state: 'detached' });
});
