import { expect, test } from 'vitest';
import { dialogs } from '../support/locators.ts';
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
  await last.getByRole('button', { name: 'Discard' }).press('Enter');
  await dialogs(page).getByText('Discard this SOP?').waitFor();
  await expect.poll(asked).toContain('draft-199');
  expect([asked().includes('draft-100'), new Set(asked()).size, main.calls('document-load')]).toEqual([
    false,
    asked().length,
    [],
  ]);
});
