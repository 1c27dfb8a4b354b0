/*
 * Runs a build in which one of two notes fails, then checks that the user is told and that the
 * next new draft starts with that note.
 */
import { expect, test } from 'vitest';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import { startNewSop } from '../draft.ts';
import { submitNewDraft } from './build.ts';
import { draftOfNotes, openDraft } from './staging.ts';

test('a note that could not be built is not lost with its draft', async () => {
  const { app, main } = await startedApp();
  const failed = { failedParts: 1, failedBecause: 'No network.', failedNotes: ['Two'] };
  main.answer('capture-build-mixed', () => ({ ok: true, id: 'new', slug: 'new', title: 'New', ...failed }));
  await openDraft(app, draftOfNotes(['One', 'Two']));
  await submitNewDraft(app);
  expect(app.stores.dialogs.get().toast.message).toContain('1 item could not be added. No network. What you typed');

  await startNewSop(app);
  // Array lengths must match too, so 'One' coming back as well would fail here.
  expect(app.stores.places.get().aiProcess).toMatchObject({ items: [{ text: 'Two' }], order: [{ t: 'item' }] });
});
