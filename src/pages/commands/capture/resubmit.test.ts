import { expect, test } from 'vitest';
import { editing } from '../../../../test/support/pages/editing.ts';
import { MOVED_ON } from '../../../shared/requests/authoring.ts';
import { cancelAiDraft, holdsUnbuiltWork } from './ending.ts';
import { followCapture } from './follow.ts';
import { reprocessSop, startAddWithAi, submitResubmitDraft } from './resubmit.ts';
import { addDraftNote, setDraftInsertIdx, setDraftNoteText, toggleDraftDeletedStep } from './staging.ts';

/** The user has typed a letter, opened Capture Mode, staged a note before the second step and removed the first. */
async function staged() {
  const rig = await editing();
  const { app, main } = rig;
  // These watchers bring the shots of a running session into the store and keep the draft's order
  // in step with them.
  followCapture(app);
  rig.type('!');
  await startAddWithAi(app);
  const draft = () => app.stores.places.get().aiProcess;
  // Set before the note is added, because the note takes its anchor from the insert place current
  // at that moment, here 1.
  setDraftInsertIdx(app, 1);
  addDraftNote(app);
  setDraftNoteText(app, draft()?.items[0]?.id ?? '', 'Wait.');
  toggleDraftDeletedStep(app, 0);
  return { ...rig, draft, merges: () => main.calls('document-merge-content').map(([request]) => request) };
}

test('what was typed is saved first, and afterwards the editor stands on the new file', async () => {
  const { app, main, file, draft, merges, saves, state, toasts, stack } = await staged();
  // Read after the typed letter was saved, so this is the version that the draft stands on and the
  // merge must name.
  const basedOn = file.doc.updated_at;
  expect(draft()?.referenceSteps[0]?.instruction).toBe('Drain.!');
  main.answer('document-merge-content', () => {
    // Only the file loses its step, so 'Rinse.' alone can show in the editor only if the document
    // was loaded again.
    file.doc.steps.shift();
    return { ok: true, id: 'vat', slug: 'vat' };
  });
  // Submitted twice at once, yet one merge request and one toast are expected below.
  await Promise.all([submitResubmitDraft(app), submitResubmitDraft(app)]);

  const sources = [{ source: { kind: 'text', text: 'Wait.' }, anchor: 1 }];
  expect(merges()).toMatchObject([{ targetId: 'vat', basedOn, sources, delete_indices: [0], versionMode: 'edit' }]);
  expect(state().activeDoc?.steps.map(({ instruction }) => instruction)).toEqual(['Rinse.']);
  expect([draft(), main.capture.session.active, saves().length]).toEqual([null, false, 1]);
  expect([stack(), toasts]).toEqual([['vat edit'], ['Updated the current version']]);
});

test('when a colleague was quicker, the new steps show, the places are cleared and the material stays', async () => {
  const { app, main, file, draft, toasts } = await staged();
  main.capture.shoot();
  main.answer('document-merge-content', () => ({ ok: false, notSealed: MOVED_ON, error: 'It changed.' }));
  // The step count stays at two, but index 0 now means 'Rinse.' instead of 'Drain.!'. Keeping the
  // old removal would delete the wrong step, which is why showNewSteps clears the places here.
  file.doc.steps.reverse();
  file.doc.updated_at = '2030-01-01T00:00:00.000Z';
  await submitResubmitDraft(app);

  expect(draft()).toMatchObject({
    basedOn: file.doc.updated_at,
    referenceSteps: [{ instruction: 'Rinse.' }, {}],
    deletedRefs: [],
    insertIdx: null,
    items: [{ text: 'Wait.', anchor: null }],
    order: [{}, {}],
  });
  expect([app.stores.capture.get().frameAnchors, toasts]).toEqual([{}, ['It changed.']]);
});

test('the edit lasts under the draft, so that Cancel can still take it back', async () => {
  const { app, main, answer, state, stack } = await staged();
  const { marker } = state();
  await Promise.all([cancelAiDraft(app), answer('confirm')]);
  // An unchanged marker and no document-edit-end show that cancelling closed the draft without
  // ending the edit beneath it.
  expect([state().marker, main.calls('document-edit-end'), stack()]).toEqual([marker, [], ['vat edit']]);
});

test('steps that are only marked for removal are worth a question too', async () => {
  const { app, answer } = await editing();
  await startAddWithAi(app);
  toggleDraftDeletedStep(app, 0);
  expect(holdsUnbuiltWork(app)).toBe(true);
  // Declining must leave the draft standing, or the second cancel would have nothing to ask about.
  expect(await Promise.all([cancelAiDraft(app), answer('cancel')])).toMatchObject([false, {}]);
  await Promise.all([cancelAiDraft(app), answer('confirm')]);
  expect([app.stores.places.get().aiProcess, holdsUnbuiltWork(app)]).toEqual([null, false]);
});

test('screenshots that an earlier edit left do not join another SOP', async () => {
  const { app, main } = await editing();
  main.capture.start('edit');
  main.capture.shoot();
  await startAddWithAi(app);
  expect([app.stores.capture.get().frames, main.capture.session.purpose]).toEqual([[], 'edit']);
});

test('no draft opens over changes that could not be saved', async () => {
  const { app, main, type, answer } = await editing();
  main.answer('document-save', () => ({ ok: false, error: 'The disk is full.' }));
  type('!');
  // Cancelling the question after the failed save leaves settleOpenSop without success, so
  // openDraft is never reached.
  await Promise.all([startAddWithAi(app), answer('cancel')]);
  expect(app.stores.places.get().aiProcess).toBeNull();
});

test('a reprocess that changed nothing says so, and ends an empty draft and its session too', async () => {
  const { app, main, answer, toasts } = await editing();
  await startAddWithAi(app);
  // A noop still counts as merged. With nothing staged, the draft closes and the session stops as
  // after any other merge.
  main.answer('document-merge-content', () => ({ ok: true, noop: true, id: 'vat', slug: 'vat' }));
  await Promise.all([reprocessSop(app), answer('confirm')]);
  expect([app.stores.places.get().aiProcess, main.capture.session.active, toasts]).toEqual([
    null,
    false,
    [expect.stringContaining('came out the same')],
  ]);
});

test('what was staged before a reprocess stays in its place, above the new version', async () => {
  const { app, main, file, draft, merges, answer, state } = await staged();
  main.capture.shoot();
  main.answer('document-merge-content', () => {
    Object.assign(file.doc, { id: 'vat-2', updated_at: '2030-01-01T00:00:00.000Z' });
    // Every step gets a new id, but there are still two. After a reprocess the equal count is
    // enough for the draft to keep anchor 1, insert place 1 and removal 0.
    for (const step of file.doc.steps) Object.assign(step, { id: `${step.id}-anew`, instruction: 'Anew.' });
    return { ok: true, id: 'vat-2', slug: 'vat' };
  });
  await Promise.all([reprocessSop(app), answer('confirm')]);

  expect([state().activeId, main.capture.session.active]).toEqual(['vat-2', true]);
  expect(draft()).toMatchObject({
    targetId: 'vat-2',
    basedOn: file.doc.updated_at,
    referenceSteps: [{ instruction: 'Anew.' }, {}],
    deletedRefs: [0],
    insertIdx: 1,
    items: [{ text: 'Wait.', anchor: 1 }],
    order: [{}, {}],
  });
  await submitResubmitDraft(app);
  // The reprocess request carried no delete_indices, so this match can only be the later submit,
  // aimed at the new id and time.
  expect(merges().at(-1)).toMatchObject({ targetId: 'vat-2', basedOn: file.doc.updated_at, delete_indices: [0] });
});
