/*
 * Closes the window while an export or a library move is under way, and checks what the user's
 * answer leads to. `quitWithUnsaved` is started without waiting for it, so that the test can
 * answer the question that it puts.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { exportChoicesOf } from '../rules/export-choices.ts';
import { exportSop } from './export.ts';
import { quitWithUnsaved } from './leave.ts';

const VAT = { id: 'vat', versionId: null, language: 'de' };
const AS_PDF = exportChoicesOf({ exportFormat: 'pdf' }, 'de');

test('who closes the window during an export is asked, and the export goes on when it stays open', async () => {
  const { app, main, answer, toasts } = await editing();
  const unsaved = () => main.calls('unsaved-state').at(-1);
  // Keeps the export unfinished until the test resolves it, so that the question surely comes in
  // the middle of it.
  const written = Promise.withResolvers<void>();
  main.answer('export-pdf', () => written.promise.then(() => ({ ok: true, path: 'file' })));
  const exported = exportSop(app, VAT, AS_PDF);
  await expect.poll(() => main.calls('export-pdf').length).toBe(1);
  expect(unsaved()).toEqual([true]);
  await Promise.all([quitWithUnsaved(app), answer('cancel')]);
  written.resolve();
  await exported;
  expect([main.calls('quit-unsaved-decision'), unsaved(), toasts]).toEqual([
    [['cancel']],
    [false],
    ['Exported to file'],
  ]);
});

test('who closes the window while the library moves calls the move off, and what is copied goes first', async () => {
  const { app, main, answer } = await editing();
  const decisions = () => main.calls('quit-unsaved-decision');
  app.stores.overlays.setLibraryMove({ phase: 'copying', done: 1, total: 9, share: 0.1 });
  const closing = quitWithUnsaved(app);
  await answer('confirm');
  // The cancel request is out, but the decision waits until the store no longer shows a move that
  // is running.
  expect([main.calls('library-move-cancel').length, decisions()]).toEqual([1, []]);
  app.stores.overlays.setLibraryMove(null);
  await closing;
  expect(decisions()).toEqual([['discard']]);
});
