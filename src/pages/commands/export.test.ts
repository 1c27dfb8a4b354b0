/*
 * Checks what an export or a pop-out sends to the main process while an SOP is being edited or has
 * just been left. Each test starts an editing session, replaces the replies it needs, and then
 * looks at recorded calls, their order or the toasts. Together they follow an export through its
 * stages: the edit is saved, the version gets its change text, the file is requested, and the
 * outcome is told.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { silenceConsole } from '../../../test/support/silence-console.ts';
import { failure } from '../../shared/reply.ts';
import { exportChoicesOf } from '../rules/export-choices.ts';
import { doneEditing } from './edit.ts';
import { exportSop, openPopout, requestExport } from './export.ts';
import { changeTop } from './leave.ts';

/**
 * A null version means the current one, and the id is that of the SOP in the editor, so exports of
 * it go through the save first.
 */
const VAT = { id: 'vat', versionId: null, language: 'de' };
const AS_PDF = exportChoicesOf({ exportFormat: 'pdf' }, 'de');

test('what an editor still holds is in the file before it is exported, also while the status says saved', async () => {
  const { app, main, type, saves, state, toasts } = await editing();
  // Stands for a field that hands over its text only when flushed. Calling `done` inside takes the
  // flush off again, so it types once.
  const done = app.stores.openSop.registerFlush(() => {
    type(' Blurred.');
    done();
  });
  // The path is built when the export is requested, so its number proves that the save came
  // before.
  main.answer('export-pdf', () => ({ ok: true, path: `after ${saves().length} save` }));
  expect(state().docStatus).toBe('saved');
  await exportSop(app, VAT, AS_PDF);
  expect(toasts).toEqual(['Exported to after 1 save']);
  expect(main.calls('export-pdf')).toMatchObject([[{ slug: 'vat', lang: 'de', version_id: null }]]);
});

test('when the save fails the SOP is not exported, but an earlier version of it is', async () => {
  const { app, main, type, answer } = await editing();
  main.answer('document-save', () => failure('Busy.'));
  main.answer('export-pdf', () => ({ ok: true, path: 'file' }));
  type('x');
  // The export waits for the question that the failed save raises, so both must run together;
  // awaiting the export first would hang.
  await Promise.all([exportSop(app, VAT, AS_PDF), answer('cancel')]);
  // An earlier version does not depend on the editor's text and skips the save, so this is the one
  // call recorded.
  await exportSop(app, { ...VAT, versionId: 'older' }, AS_PDF);
  expect(main.calls('export-pdf')).toMatchObject([[{ version_id: 'older' }]]);
});

test('an export asked for while Done is still writing waits for it, and goes by the copy that the edit went into', async () => {
  const { app, main, type, toasts } = await editing();
  // Holds the save open, so that Done is still settling when the export starts.
  const written = Promise.withResolvers<void>();
  const copy = { id: 'copy', slug: 'copy', forkNotice: 'A copy.', forked: true as const };
  main.answer('document-save', () =>
    written.promise.then(() => ({ ok: true, ...copy, step_count: 2, savedUpdatedAt: 'later' })),
  );
  // Echoes the slug, so the toast shows which SOP was exported: asked for as 'vat', it follows the
  // edit to 'copy'.
  main.answer('export-pdf', ({ slug }) => ({ ok: true, path: slug }));
  type('x');
  const done = doneEditing(app);
  const exported = exportSop(app, VAT, AS_PDF);
  written.resolve();
  await Promise.all([done, exported]);
  expect(toasts.at(-1)).toBe('Exported to copy');
});

test.each(['an export', 'a pop-out'])(
  '%s shows what the edit has changed, but only in a version edited here',
  async (what) => {
    const { app, main, type, file } = await editing({ version_pending: true });
    const leaves = () =>
      what === 'an export' ? exportSop(app, VAT, AS_PDF) : openPopout(app, 'vat', Object(file), null, false);
    const order: string[] = [];
    main.answer('document-finalize-version', () => {
      order.push('finished');
      return { ok: true, finalized: order.length === 1, changelog: true };
    });
    // `push` returns the new length, which lets one expression both record the call and build the
    // reply.
    main.answer('export-pdf', () => ({ ok: true, path: `${order.push('left')}` }));
    main.answer('popout-open', () => ({ ok: Boolean(order.push('left')) }) as never);
    type('x');
    await doneEditing(app);
    await leaves();
    expect(order).toEqual(['finished', 'left']);

    // Without the promoted mark no change text is requested, so this second leave adds just
    // 'left'.
    changeTop(app, { promoted: false });
    await leaves();
    expect(order).toEqual(['finished', 'left', 'left']);
  },
);

test('an export does not wait for long until a model has worded what the edit has changed', async () => {
  const { app, main, clock, type, toasts } = await editing({ version_pending: true });
  // The request for a model's wording never settles; only the plain one, sent when patience runs
  // out, gets a reply.
  main.answer('document-finalize-version', ({ aiChangelog }) =>
    aiChangelog ? new Promise(() => {}) : { ok: true, finalized: true, changelog: true },
  );
  main.answer('export-pdf', () => ({ ok: true, path: 'file' }));
  type('x');
  await doneEditing(app);
  // Awaited only after the clock has moved, since nothing else would end the wait.
  const exported = exportSop(app, VAT, AS_PDF);
  await clock.advance(15_000);
  await exported;
  expect(toasts.at(-1)).toBe('Exported to file');
});

test('a dismissed dialog says nothing, a failure says one sentence, and Export can be pressed again', async () => {
  silenceConsole('error');
  const { app, main, toasts } = await editing();
  // Four replies give three toasts, because the cancelled one adds none. The rejected one is
  // caught and logged, which is why the console is silenced.
  const replies = [
    () => ({ ok: false, canceled: true }) as const,
    () => failure('No room.'),
    () => failure(''),
    () => Promise.reject(new Error('gone')),
  ];
  for (const reply of replies) {
    main.answer('export-docx', reply);
    await exportSop(app, VAT, { ...AS_PDF, exportFormat: 'docx' });
  }
  // The undefined entry shows that the progress mark is cleared after failures too, so Export is
  // free again.
  expect([toasts, app.stores.overlays.get().exporting.sop]).toEqual([
    ['No room.', 'Word export failed', 'Export failed'],
    undefined,
  ]);

  // Whoever is still in the dialog reads it there, beside the choices.
  requestExport(app, 'vat', null, 'de');
  // The dialog is open now, so the refusal goes into its target and the toast count stays at 3.
  main.answer('export-pdf', () => failure('Translating needs an AI key.'));
  await exportSop(app, VAT, AS_PDF);
  const { overlay, exportTarget } = app.stores.overlays.get();
  expect([overlay, exportTarget?.refusal, toasts.length]).toEqual(['export', 'Translating needs an AI key.', 3]);
});
