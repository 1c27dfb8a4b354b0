/*
 * Follows one HTML export from its first message to its cancellation. The export's reply is a
 * promise the test keeps open, so progress comes only from the events it emits, and the cancel
 * channel is what settles that promise.
 */
import { expect, test } from 'vitest';
import type { ExportResult } from '../../src/shared/export.ts';
import { button, item } from '../support/locators.ts';
import { fakeSop } from '../support/pages/sample-library.ts';
import { openWindow } from './window.ts';

test('an export tells how far it is, goes on behind a closed dialog, and ends when it is called off', async () => {
  const { page, main } = await openWindow({
    prepare: (main) => void main.library.sops.push(fakeSop('vat', 'Clean the vat')),
  });
  const reply = Promise.withResolvers<ExportResult>();
  main.answer('document-export-html', () => reply.promise);
  main.answer('export-cancel', () => {
    reply.resolve({ ok: false, canceled: true });
    return { ok: true };
  });
  await item(page, 'Clean the vat').click();
  await button(page, 'Export').click();
  await button(page, 'Export HTML').press('Enter');
  await page.getByText('Getting ready…').waitFor();
  main.emit('image-prep-progress', { done: 1, total: 12 });
  await page.getByText('Preparing images: 1 of 12').waitFor();
  main.emit('export-progress', { kind: 'process', stage: 'writing' });
  // The event before this one belongs to a process, so an SOP's export has to ignore it. Here 3 of
  // 12 makes the 25 checked below.
  main.emit('export-progress', { kind: 'sop', stage: 'pictures', done: 3, total: 12 });
  await page.getByText('Pictures: 3 of 12').waitFor();
  expect(await page.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('25');

  await button(page, 'Continue working').click();
  // Wherever the user goes meanwhile.
  await button(page, 'Library').click();
  // The button carries the progress while the dialog is closed, and opens it again at the same
  // count.
  await button(page, 'Exporting… 25%').click();
  await page.getByText('Pictures: 3 of 12').waitFor();
  await button(page, 'Cancel export').click();
  await item(page, 'Clean the vat').click();
  await button(page, 'Export').click();
  await button(page, 'Export HTML').waitFor();
  expect(main.calls('export-cancel')).toEqual([['sop']]);
});
