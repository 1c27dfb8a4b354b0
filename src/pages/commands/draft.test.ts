/*
 * Checks that two waiting clicks on New SOP end with the kept draft: the first takes it out of its
 * place, and the second must stay with the open one instead of showing an empty draft.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../test/support/pages/editing.ts';
import { draftOfNotes } from './capture/staging.ts';
import { startNewSop } from './draft.ts';

test('two clicks on New SOP during a slow save open what was kept for it', async () => {
  const { app, main, clock, type } = await editing();
  app.stores.capture.setDraftAside(draftOfNotes(['Kept.']));
  const saves = main.hold('document-save');
  type('x');
  await clock.advance(700);
  const clicks = [startNewSop(app), startNewSop(app)];
  await saves.next();
  saves.end();
  await Promise.all(clicks);
  expect(app.stores.places.get().aiProcess?.items).toMatchObject([{ text: 'Kept.' }]);
});
