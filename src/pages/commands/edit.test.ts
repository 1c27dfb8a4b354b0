// Into the editor and out of it again, on every road.

import { describe, expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import { editing } from '../../../test/support/pages/editing.ts';
import { failure } from '../../shared/reply.ts';
import { createBlankSop, startNewSop } from './draft.ts';
import { beginEdit, cancelEditing, deleteWhileEditing, doneEditing, openAfterDownload } from './edit.ts';
import { jumpInReader, leavePlace, quitWithUnsaved, readerBack } from './leave.ts';
import { openSop, openSopFromPath, selectSop } from './open.ts';

const NOT_SAVED = 'Your changes aren’t saved yet';
/**
 * A function, so that each refused save gets its own reply.
 */
const BUSY = () => failure('Busy.');

describe('leaving', () => {
  test('asks after every failure, and lets go only when told to', async () => {
    const { app, main, type, answer, stack, saves, state } = await editing();
    main.answer('document-save', BUSY);
    type('x');
    const stays = readerBack(app);
    // `answer` gives the title of the question that it answered. "extra" saves again, which fails
    // and asks once more; that makes two saves before Cancel ends it.
    expect([await answer('extra'), await answer('cancel'), await stays]).toEqual([NOT_SAVED, NOT_SAVED, false]);
    expect([stack(), saves().length, state().settling]).toEqual([['vat edit'], 2, 0]);

    const leaves = openSopFromPath(app, 'loose_1');
    expect([await answer('confirm'), await leaves]).toEqual([NOT_SAVED, true]);
    expect([stack(), state().isViewOnly]).toEqual([['loose_1 edit'], true]);
    // Once and for "vat" only: staying the first time must not have ended the edit.
    expect(main.calls('document-edit-end')).toEqual([[{ slug: 'vat' }]]);
  });

  test('a second Back during a slow save does not go back twice, and the wait is shown', async () => {
    const { app, main, clock, stack, state } = await editing();
    await jumpInReader(app, 'shift');
    await beginEdit(app);
    const held = main.hold('document-save');
    app.editor.operations(state().openNo).patchDoc({ title: 'Late' });
    const backs = Promise.all([readerBack(app), readerBack(app)]);
    // The save is still held after a second, and the editor then shows that it is waiting.
    await clock.advance(1000);
    expect(state().slow).toBe(true);
    held.end();
    // The stack was "vat", then "shift". One step back leaves "vat"; a second would have left
    // nothing.
    expect([await backs, stack(), state().slow]).toEqual([[true, false], ['vat read'], false]);
  });

  test('whatever is clicked during a slow save is done after it, unless the user stays', async () => {
    const { app, main, answer, stack, state } = await editing();
    const typing = () => app.editor.operations(state().openNo).patchDoc({ title: 'Late' });
    const failing = main.hold('document-save');
    typing();
    // Both clicks wait for one save, and the single Cancel answers for both.
    const refused = Promise.all([doneEditing(app), leavePlace(app)]);
    (await failing.next()).release(BUSY());
    expect([await answer('cancel'), await refused, stack()]).toEqual([NOT_SAVED, [false, false], ['vat edit']]);

    failing.end();
    const slow = main.hold('document-save');
    typing();
    // All four wait for the save and then take their turn. The second Done finds nothing left to
    // end and gives false; "shift" is opened and then left again for the new SOP, so the stack
    // ends empty.
    const clicks = Promise.all([doneEditing(app), doneEditing(app), selectSop(app, 'shift'), startNewSop(app)]);
    slow.end();
    expect([await clicks, stack(), app.stores.places.get().aiProcess?.mode]).toEqual([
      [true, false, true, true],
      [],
      'new',
    ]);
  });

  // Leaving asks the save to finalise as well. If the reply says that it did, no request follows;
  // if it does not say so, one does. Done keeps the entry open for reading, so it finalises
  // nothing yet.
  test.for([
    { leave: leavePlace, finalized: true as const, finalize: true, requests: 0 },
    { leave: leavePlace, finalized: undefined, finalize: true, requests: 1 },
    { leave: doneEditing, finalized: undefined, finalize: false, requests: 0 },
  ])('the version is finalised once, when its entry closes %#', async ({ leave, finalized, finalize, requests }) => {
    const { app, main, type, saves } = await editing();
    main.answer('document-save', () => ({ ok: true, id: 'vat', step_count: 2, savedUpdatedAt: null, finalized }));
    type('x');
    await leave(app);
    expect([saves()[0]?.finalize, main.calls('document-finalize-version').length]).toEqual([finalize, requests]);
  });

  // "confirm" drops the change, "extra" saves it and goes on, and "cancel" stays, after which the
  // autosave writes it.
  test.for([
    ['confirm', 'Drain.', ['shift edit']],
    ['extra', 'Drain.x', ['shift edit']],
    ['cancel', 'Drain.x', ['vat edit']],
  ] as const)('no autosave overtakes the question before another SOP opens: %s', async ([given, text, entries]) => {
    const { app, type, clock, answer, file, stack } = await editing();
    type('x');
    void openSop(app, 'shift');
    // A whole minute without an answer. Had an autosave run in it, the "confirm" row would find
    // "Drain.x" in the file.
    await clock.advance(60_000);
    expect(await answer(given)).toBe('Unsaved Changes');
    await clock.advance(600);
    expect([file.doc.steps[0]?.instruction, stack()]).toEqual([text, entries]);
  });

  test('editing ends when the right to it is lost, and the user is told why', async () => {
    // Only the edit ends. The SOP stays open for reading.
    const { app, clock, stack, toasts } = await editing();
    app.stores.library.setCapabilities(capabilitiesOf('reader'));
    await clock.advance(0);
    expect([stack(), toasts]).toEqual([['vat read'], [expect.stringContaining('no longer edit')]]);
  });
});

// `fails` is the number of saves that fail before one works. With 0 nothing is asked. With 1,
// "extra" saves at the second try and the window may close. With 9 that try fails too, and the
// window stays.
test.for([
  { fails: 0, given: 'cancel', asked: undefined, decision: 'discard' },
  { fails: 9, given: 'cancel', asked: NOT_SAVED, decision: 'cancel' },
  { fails: 9, given: 'confirm', asked: NOT_SAVED, decision: 'discard' },
  { fails: 9, given: 'extra', asked: NOT_SAVED, decision: 'cancel' },
  { fails: 1, given: 'extra', asked: NOT_SAVED, decision: 'discard' },
] as const)('closing the window with $fails failing saves and "$given" ends in one decision', async (row) => {
  const { app, main, type, answer, saves } = await editing();
  const wrote = { ok: true, id: 'vat', step_count: 2, savedUpdatedAt: null } as const;
  main.answer('document-save', () => (saves().length > row.fails ? wrote : BUSY()));
  type('x');
  void quitWithUnsaved(app);
  // The second answer must find no question: when closing, a failed second try counts as "cancel",
  // whereas leaving an SOP asks again.
  expect([await answer(row.given), await answer('cancel')]).toEqual([row.asked, undefined]);
  expect(main.calls('quit-unsaved-decision')).toEqual([[row.decision]]);
});

describe('Edit', () => {
  test('loads once, and does not open after the user has gone on', async () => {
    const { app, main, stack } = await editing();
    await selectSop(app, 'shift');
    const loads = main.hold('document-load');
    const edits = Promise.all([beginEdit(app), beginEdit(app)]);
    // Back and then the same SOP again: comparing ids would let the old load open the editor, so
    // Edit has to notice the move itself.
    await readerBack(app);
    await selectSop(app, 'shift');
    loads.end();
    expect([await edits, stack()]).toEqual([[false, false], ['shift read']]);
    // Both clicks on Edit share this one load.
    expect(main.calls('document-load').filter(([id]) => id === 'shift')).toHaveLength(1);
  });

  test('goes on by itself when the download lands', async () => {
    const { app, main, stack, toasts } = await editing();
    await selectSop(app, 'shift');
    // `landed` takes this answer away again, so that later loads succeed.
    const landed = main.answer('document-load', () => ({ ...failure(''), syncing: true }));
    await beginEdit(app);
    expect(toasts).toEqual(['This guide is still downloading. It’ll open as soon as it lands.']);
    // Another file lands first, and nobody who reads is disturbed.
    await openAfterDownload(app, 'delivery');
    expect([stack(), main.calls('document-load').length]).toEqual([['shift read'], 2]);
    landed();
    // Only the file that was waited for opens, and it opens for editing, since Edit was what the
    // user had asked for.
    await openAfterDownload(app, 'shift');
    expect(stack()).toEqual(['shift edit']);
  });
});

describe('Cancel', () => {
  test('asks only when something changed, and then puts the file back', async () => {
    const { app, clock, answer, stack, file, state } = await editing();
    expect([await cancelEditing(app), stack()]).toEqual([true, ['vat read']]);
    await beginEdit(app);
    app.editor.operations(state().openNo).patchDoc({ title: 'Other' });
    // Long enough for the autosave, so "Other" is already in the file and cancelling has to undo a
    // write, not just drop text.
    await clock.advance(600);
    void cancelEditing(app);
    expect(await answer('confirm')).toBe('Cancel your changes?');
    expect([file.doc.title, stack()]).toEqual(['Clean the vat', ['vat read']]);
  });

  test('keeps even unsaved text when the file cannot be put back', async () => {
    const { app, main, type, clock, answer, file, toasts } = await editing();
    // Cancel first asks with `check` whether anything changed, and then asks for the real thing.
    // Here the first succeeds and the second fails.
    main.answer('document-edit-cancel', ({ check }) =>
      check ? { ok: true, changed: true } : { ok: false, reason: 'write-failed' },
    );
    type('x');
    void cancelEditing(app);
    await answer('confirm');
    await clock.advance(600);
    expect(toasts).toEqual(['Ostrel couldn’t put this SOP back. Your changes are kept.']);
    // The autosave goes on after the failure, so the typed text still reaches the file.
    expect(file.doc.steps[0]?.instruction).toBe('Drain.x');
  });

  test('says so when the changes went into a copy', async () => {
    const { app, main, type, clock, toasts } = await editing();
    // The save answers with another id than "vat": what was typed is now in "shift".
    const copy = { id: 'shift', slug: 'shift', forked: true, forkNotice: 'Copied.' } as const;
    main.answer('document-save', () => ({ ok: true, step_count: 2, savedUpdatedAt: null, ...copy }));
    type('x');
    await clock.advance(600);
    expect(await cancelEditing(app)).toBe(false);
    // Only the check was sent. Putting "vat" back would not undo changes that lie in the copy.
    expect(main.calls('document-edit-cancel')).toEqual([[{ slug: 'vat', check: true }]]);
    expect(toasts.at(-1)).toContain('saved as a separate copy');
  });
});

test('Delete keeps the editor and its text until the file is really gone', async () => {
  const { app, main, type, answer, stack, state, saves } = await editing();
  const mend = main.answer('document-delete', BUSY);
  type('x');
  void deleteWhileEditing(app);
  await answer('confirm');
  // The failed delete has cost nothing: the text is still in the editor, though it has not been
  // saved.
  expect([stack(), state().activeDoc?.steps[0]?.instruction]).toEqual([['vat edit'], 'Drain.x']);
  mend();
  void deleteWhileEditing(app);
  await answer('confirm');
  // The text is neither saved nor finalised on the way out, because its file no longer exists.
  expect([stack(), saves(), main.calls('document-finalize-version')]).toEqual([[], [], []]);
});

// The title decides, not Done: an SOP still called "Untitled SOP" is removed when it is left,
// whether or not Done came first.
test.for([
  { title: 'Untitled SOP', done: false, kept: false },
  { title: 'Untitled SOP', done: true, kept: false },
  { title: 'Wash hands', done: false, kept: true },
  { title: 'Wash hands', done: true, kept: true },
])('a new SOP called "$title" is kept: $kept (Done first: $done)', async ({ title, done, kept }) => {
  const { app, main, state, clock } = await editing();
  await startNewSop(app);
  await createBlankSop(app);
  expect([state().focusTitle, app.stores.places.get().aiProcess]).toEqual([true, null]);
  app.editor.operations(state().openNo).patchDoc({ title });
  if (done) await doneEditing(app);
  await readerBack(app);
  // Lets the work that readerBack does not wait for come to its end before the library is looked
  // at.
  await clock.advance(0);
  expect(main.library.sops.some(({ doc }) => doc.id === 'blank-1')).toBe(kept);
});
