/*
 * Tests the hall where drafts wait for review, in a window whose main process is faked. Both tests
 * answer arrivals-list before they open Review, act on the cards, and read main.calls to see what
 * was asked. The second changes its items array in place and emits arrivals-changed, so the same
 * answer then gives the new state.
 */
import { expect, test } from 'vitest';
import { failure } from '../../src/shared/reply.ts';
import { dialogs } from '../support/locators.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { waitingSop } from '../support/pages/waiting.ts';
import { openWindow } from './window.ts';

test('a hall of 200 cards asks only for the pictures near the view, and Enter on a button does not open its card', async () => {
  const { page, main } = await openWindow();
  const items = Array.from({ length: 200 }, (_, n) => waitingSop(`draft-${n}`, { thumbs: ['one', 'two'] }));
  main.answer('arrivals-list', () => ({ ok: true, items, processes: [] }));
  await page.getByRole('button', { name: /^Review/ }).click();
  const asked = () => main.calls('arrivals-thumb').map(([{ id }]) => id);
  await expect.poll(asked).toContain('draft-0');

  const last = page.getByRole('article', { name: 'draft-199,' });
  // Pressing a key focuses the button, which scrolls the last card into view. Enter may open the
  // question but must not reach the card, which would load the document.
  await last.getByRole('button', { name: 'Discard' }).press('Enter');
  await dialogs(page).getByText('Discard this SOP?').waitFor();
  await expect.poll(asked).toContain('draft-199');
  // The set is as large as the list, so no card's picture was asked for twice.
  expect([asked().includes('draft-100'), new Set(asked()).size, main.calls('document-load')]).toEqual([
    false,
    asked().length,
    [],
  ]);
});

test('a draft that its maker changes after it was read is no longer called reviewed, and not approved unread', async () => {
  const sop = fakeSop('vat', 'Clean the vat');
  const { page, main } = await openWindow();
  const items = [waitingSop('vat', { title: 'Clean the vat' }), waitingSop('other')];
  main.answer('arrivals-list', () => ({ ok: true, items, processes: [] }));
  // The document carries the same time as its card, so what is read counts as the listed version.
  main.answer('document-load', () => ({ ...sop.doc, held: true, updated_at: `${items[0]?.updatedAt}` }));
  await page.getByRole('button', { name: /^Review/ }).click();
  const card = page.getByRole('article', { name: 'Clean the vat,' });
  await card.click();
  await page.getByRole('region', { name: 'Clean the vat, read' }).getByRole('button', { name: 'Back' }).click();
  await card.getByText('Reviewed').waitFor();

  items[0] = waitingSop('vat', { title: 'Clean the vat', updatedAt: '2026-03-06T10:00:00' });
  main.emit('arrivals-changed');
  await card.getByText('Changed since you read it').waitFor();
  main.answer('arrivals-admit', () => failure('Review it again.'));
  await card.getByRole('button', { name: 'Approve' }).click();
  await page.getByText('Review it again.').waitFor();
  // The request names the version that was read, not the newer one on the card, so main can refuse
  // it.
  expect(main.calls('arrivals-admit')).toEqual([[{ id: 'vat', expectUpdatedAt: waitingSop('vat').updatedAt }]]);
});
