/*
 * Follows blurs from the moment they are drawn to the saved file, with a fake main that plays the
 * blur session. The tests change a shared `view`, which the next state request reports, and then
 * leave the editor by Done, by closing the window or by an export. On those roads the pictures
 * must be read, then baked, then saved, and the session gives up its rows after that. The rest
 * checks what stops this order, what the user is asked or told on the way, and how blurs behave
 * with undo, copies, crashes and builds.
 */
import { expect, test } from 'vitest';
import { ACME, blurView } from '../../../../test/support/pages/blur-view.ts';
import { editing } from '../../../../test/support/pages/editing.ts';
import type { FakeMain } from '../../../../test/support/pages/fake-main.ts';
import { failure } from '../../../shared/reply.ts';
import { mergeBlurRows } from '../../rules/blur/rows.ts';
import { readerNote } from '../../rules/blur/sentences.ts';
import { holdsUnsavedWork } from '../../state/open-sop/open-sop.ts';
import { newPhotoPatch } from '../../state/open-sop/steps.ts';
import { runBuild } from '../capture/build.ts';
import { reprocessSop, startAddWithAi } from '../capture/resubmit.ts';
import { cancelEditing, doneEditing } from '../edit.ts';
import { quitWithUnsaved, settleOpenSop } from '../leave.ts';
import { openSop } from '../open.ts';
import { followBlurs } from './follow.ts';
import { addCaptureText, holdTextBlur } from './panel.ts';

const COVERED = 'data:image/png;base64,Y292ZXJlZA==';

/** An SOP in the editor, with "Acme" blurred on its first step. */
async function blurring(facts: Parameters<typeof editing>[0] = {}) {
  // One object for the whole test: the state answer spreads it anew at each request, so a change
  // to `view.rows` or `view.unread` shows at the next look.
  const view = blurView();
  function answerBlurs(main: FakeMain) {
    main.answer('step-blur-open', () => ({ ok: true }));
    main.answer('step-blur-state', () => ({ ok: true, ...view }));
    main.answer('step-blur-bake', () => ({ ok: true, images: { 'step-1': COVERED } }));
    main.answer('step-blur-op', (request) => {
      // Removing a row is how the page tells the session that a blur is in the file, so an empty
      // `view.rows` later on means that it was written.
      if (request.op === 'remove') view.rows = view.rows.filter(({ id }) => id !== request.id);
      return { ok: true };
    });
  }
  const rig = await editing({ steps: ['Call Acme.', 'Rinse.'], ...facts }, answerBlurs);
  // The SOP is closed and opened again, so that `followBlurs` is already watching when the edit
  // under test begins.
  await doneEditing(rig.app);
  followBlurs(rig.app);
  await openSop(rig.app, 'vat');
  await rig.clock.advance(0);
  const edit = rig.app.editor.operations(rig.state().openNo);
  // Blurs the word in the texts as well. Without this call the row from `view` covers the pictures
  // alone.
  const hold = () => holdTextBlur(rig.app, { ...ACME, sopId: 'b1' });
  return { ...rig, view, edit, hold };
}

test('no autosave writes a blur; settling does, after a pending turn, and leaves nothing to undo into', async () => {
  const { app, main, clock, edit, state, saves, hold, toasts } = await blurring({ parent_version_id: 'older' });
  // Nothing has been typed yet: the blur by itself makes the work unsaved.
  expect(holdsUnsavedWork(state())).toBe(true);
  hold();
  edit.patchDoc({ overview: 'New.' });
  await clock.advance(1000);
  // The autosave takes the new overview along but still writes the readable word, because
  // replacing it in the file could not be undone.
  expect(JSON.stringify(saves())).toMatch(/Call Acme/);

  const turned = 'data:image/png;base64,dHVybmVk';
  // Stands for a turn of the picture that is not yet in the document. Settling has to run it
  // before baking, or the session would cover the picture as it was. It unregisters itself first,
  // so it runs once.
  const stop = app.stores.openSop.registerFlush(() => {
    stop();
    edit.patchStep('step-1', { image_data: turned, replaces_photo: true, turns: 2 });
  });
  expect(await settleOpenSop(app)).toBe(true);
  expect(main.calls('step-blur-photos').flatMap(([{ photos }]) => photos)).toContainEqual({
    key: 'step-1',
    src: turned,
    turns: 2,
  });
  const last = JSON.stringify(saves().at(-1));
  // Five blocks stand where the four letters were, and the word may not be left anywhere else in
  // the saved document.
  expect([COVERED, '"blurred":true', 'Call █████.', 'Acme'].map((text) => last.includes(text))).toEqual([
    true,
    true,
    true,
    false,
  ]);
  // An undo step kept from before the save would bring the readable word back, so the history has
  // to be empty.
  expect([edit.undo(), holdsUnsavedWork(state())]).toEqual([false, false]);
  expect(toasts.join()).toContain('Earlier versions still show what you blurred.');
});

test('the blurs that a crash would bring back stay kept until the file holds them', async () => {
  const { app, main, view } = await blurring();
  const written = () => main.calls('step-blur-op').length;
  main.answer('document-save', () => failure('No room.'));
  // The save fails, so no removal may be sent: until the file holds the blurs, the session's rows
  // are what a crash could restore them from.
  expect([await app.saver.settle(), written()]).toEqual([false, 0]);
  main.answer('document-save', () => ({ ok: true, id: 'vat', step_count: 2, savedUpdatedAt: null }));
  expect([await app.saver.settle(), written(), view.rows]).toEqual([true, 1, []]);
});

test('a blur that is on its way counts as unsaved work', async () => {
  const { app, main, view, state } = await blurring();
  // Without the first blur nothing is unsaved, so what is measured next comes from the request
  // under way.
  view.rows = [];
  await app.stores.blurs.sop.refresh();
  const answers = main.hold('step-blur-op');
  const drawn = app.stores.blurs.sop.apply({ op: 'text', text: 'Bolt' });
  expect(holdsUnsavedWork(state())).toBe(true);
  await answers.next();
  answers.end();
  await drawn;
  expect(holdsUnsavedWork(state())).toBe(false);
});

test('Done covers the pictures once, also when the last autosave is just being read back', async () => {
  const { app, main, edit, file, clock } = await blurring();
  const [read, baked] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  // What is read back after a save names the picture by its path instead of carrying its data.
  // That is the same picture, and must not count as a new one to cover.
  const asPath = { image_data: null, edited_path: '/vat/edited.png', image_edited: true };
  main.answer('document-load', async () => {
    await read.promise;
    return { ...file.doc, steps: file.doc.steps.map((step) => ({ ...step, ...asPath })) };
  });
  main.answer('step-blur-bake', () => baked.promise.then(() => ({ ok: true, images: { 'step-1': COVERED } })));
  edit.patchStep('step-1', newPhotoPatch('data:image/png;base64,AAAA'));
  // Long enough for the autosave to go out and its reading back to begin, which `read` then holds
  // while Done is pressed. The reading ends while the bake is still pending, and one bake has to
  // be enough.
  await clock.advance(600);
  const done = doneEditing(app);
  await clock.advance(0);
  read.resolve();
  await clock.advance(0);
  baked.resolve();
  expect([await done, main.calls('step-blur-bake').length]).toEqual([true, 1]);
  expect(file.doc.steps[0]?.image_data).toBe(COVERED);
});

test.each(['leaves', 'stays, for it could not be saved'])(
  'the session is given its own covered pictures only where the SOP stays open: who presses Done %s',
  async (how) => {
    const { app, main, answer } = await blurring();
    const isStaying = how !== 'leaves';
    if (isStaying) main.answer('document-save', () => failure('Busy.'));
    const done = doneEditing(app);
    if (isStaying) await answer('cancel');
    expect(await done).toBe(!isStaying);
    // Who stays goes on editing the covered pictures, so the session must know them. Who leaves
    // needs no such message.
    expect(JSON.stringify(main.calls('step-blur-photos')).includes(COVERED)).toBe(isStaying);
  },
);

/** The reader has not come to the first step's picture yet. */
async function reading() {
  const rig = await blurring();
  // `matching` marks a row whose search is not over, which keeps the gate waiting instead of
  // baking too little.
  rig.view.rows = [{ ...ACME, matching: true }];
  const { blurs } = rig.app.stores;
  return { ...rig, asks: () => blurs.get().gateQuestion?.start, cancel: () => blurs.get().gateQuestion?.answer(null) };
}

test('Done waits until the pictures are read, and then goes on by itself', async () => {
  const { app, main, view, clock, saves, asks } = await reading();
  const done = doneEditing(app);
  // Even a minute of waiting neither bakes nor gives up; the question stays open until the view
  // changes. The 700 ms further down let the page look again.
  await clock.advance(60_000);
  expect([asks(), main.calls('step-blur-bake')]).toEqual(['steps', []]);
  view.rows = [ACME];
  await clock.advance(700);
  expect([await done, asks(), JSON.stringify(saves().at(-1)).includes(COVERED)]).toEqual([true, undefined, true]);
});

test.for([
  ['anyway', true, [true]],
  [null, false, []],
] as const)('who is told that a picture could not be read may go on (%j)', async ([answer, isDone, baked]) => {
  const { app, main, view, clock } = await blurring();
  // A picture that could not be read will not become ready by waiting, so the user has to decide.
  // The consent goes along with the bake as `anyway`; without it nothing is baked and Done answers
  // false.
  view.unread = ['step-1'];
  const done = doneEditing(app);
  await clock.advance(0);
  app.stores.blurs.get().gateQuestion?.answer(answer);
  expect([await done, main.calls('step-blur-bake').map(([{ anyway }]) => anyway)]).toEqual([isDone, baked]);
});

test('who goes on without one picture is asked again when others take its place meanwhile', async () => {
  const { app, main, view, clock, state } = await blurring();
  view.unread = ['step-1'];
  main.answer('step-blur-bake', () => {
    // A save has just gone into a copy, and the pictures of that are not read yet.
    const { activeDoc: doc } = state();
    // Happens in the first bake alone, as `unread` is emptied right below. The consent was given
    // for the pictures of before, so the second bake must wait for its own reading and go out with
    // `anyway` false.
    if (doc && view.unread.length > 0) app.editor.overwrite({ ...doc, steps: [] });
    Object.assign(view, { unread: [], rows: [{ ...ACME, matching: true }] });
    return { ok: true, images: {} };
  });
  const { blurs } = app.stores;
  const done = doneEditing(app);
  await clock.advance(0);
  blurs.get().gateQuestion?.answer('anyway');
  await clock.advance(0);
  expect([blurs.get().gateQuestion?.start, main.calls('step-blur-bake').length]).toEqual(['steps', 1]);
  view.rows = [ACME];
  await clock.advance(700);
  expect([await done, main.calls('step-blur-bake').map(([{ anyway }]) => anyway)]).toEqual([true, [true, false]]);
});

test.for([
  ['Done', doneEditing],
  ['a wish to close the window', quitWithUnsaved],
  ['an export', settleOpenSop],
] as const)('who calls off the reading after %s is in the editor again, without a question', async ([, leave]) => {
  const { app, main, view, clock, cancel, state } = await reading();
  const left = leave(app);
  await clock.advance(0);
  cancel();
  // `quitWithUnsaved` answers with nothing where the others say false, hence the fallback.
  // `settling` must be back at 0 and the row still there, or the editor would stay locked or lose
  // the blur.
  expect([(await left) ?? false, app.stores.dialogs.get().questions, main.calls('step-blur-bake')]).toEqual([
    false,
    [],
    [],
  ]);
  expect([state().activeId, state().settling, view.rows.length]).toEqual(['vat', 0, 1]);
});

test('a text that cannot be blurred is refused before there is a screenshot, too', async () => {
  const { app } = await editing();
  // Blanks around the text do not count, so ' a ' is one letter and refused. 'Al' has two and is
  // queued until there is a capture to blur it in.
  expect(await addCaptureText(app, ' a ', false)).toEqual(failure('Type at least two letters or digits.'));
  expect([await addCaptureText(app, 'Al', false), app.stores.blurs.get().queued]).toEqual([{ ok: true }, ['Al']]);
});

test.each([
  [{ author: 'Acme Ltd' }, 'The author, department or category still shows'],
  [{ imported_history: '2019: checked with Acme' }, 'in the history imported with it'],
])('the user is told where a blur does not reach: %o', async (facts, notice) => {
  const { app, hold, toasts } = await blurring(facts);
  hold();
  await settleOpenSop(app);
  expect(toasts.at(-1)).toContain(notice);
});

test('who covers a word on the pictures alone is told that the text still shows it', async () => {
  const { app, toasts } = await blurring();
  // `hold` was not called, so the texts keep the word while the pictures are covered.
  await settleOpenSop(app);
  expect(toasts.at(-1)).toBe('The text still shows what you blurred on the pictures.');
});

test('what a blur did not reach and what the save has to say are told together, also to whoever closes the window', async () => {
  const { app, main, hold, toasts, answer } = await blurring({ parent_version_id: 'older' });
  const saved = { ok: true, id: 'vat', step_count: 2, savedUpdatedAt: null } as const;
  // The save's own warning has to join the notice on earlier versions in one toast; as a second
  // toast it could take the first one's place.
  main.answer('document-save', () => ({ ...saved, warning: 'Review’s backups keep it.' }));
  hold();
  void quitWithUnsaved(app);
  expect(await answer('cancel')).toBe('Your changes are saved');
  expect(toasts.at(-1)).toMatch(/^Earlier versions .* Review’s backups keep it\.$/);
  expect(main.calls('quit-unsaved-decision')).toEqual([['cancel']]);
});

test('who presses Done and closes the window at once is still told what a blur did not reach', async () => {
  const { app, main, answer, clock } = await blurring();
  await doneEditing(app);
  void quitWithUnsaved(app);
  expect(await answer('cancel')).toBe('Your changes are saved');
  // The notice holds the window back once. The second wish to close asks nothing and goes through.
  await quitWithUnsaved(app);
  await clock.advance(0);
  expect(main.calls('quit-unsaved-decision')).toEqual([['cancel'], ['discard']]);
});

test('a window counts as having unsaved work for as long as nobody may have read what a blur did not reach', async () => {
  const { app, main, clock } = await blurring();
  const unsaved = () => main.calls('unsaved-state').at(-1);
  await doneEditing(app);
  expect(unsaved()).toEqual([true]);
  // After 12 seconds the notice has had its time, and the window may close without a question.
  await clock.advance(12_000);
  expect(unsaved()).toEqual([false]);
});

test('replacing words in the texts is undone and redone in its turn among the edits', async () => {
  const { app, edit, hold, state } = await blurring();
  edit.patchDoc({ overview: 'First.' });
  hold();
  edit.patchDoc({ overview: 'Second.' });
  const after = (step: () => boolean) => {
    step();
    return [state().activeDoc?.overview, app.stores.blurs.get().masks.size];
  };
  // The blur lies between the two edits. The first undo takes 'Second.' back and keeps the mask,
  // the second takes the mask and keeps 'First.', and redo returns them in the same order.
  expect([after(edit.undo), after(edit.undo), after(edit.redo), after(edit.redo)]).toEqual([
    ['First.', 1],
    ['First.', 0],
    ['First.', 1],
    ['Second.', 1],
  ]);
});

function neverAnswers({ app, main }: Awaited<ReturnType<typeof blurring>>) {
  // The reply stays pending for good, so settling can end only by its own time limit.
  main.answer('step-blur-op', () => new Promise(() => {}));
  void app.stores.blurs.sop.apply({ op: 'text', text: 'Bolt' });
}

test.for<[string, (rig: Awaited<ReturnType<typeof blurring>>) => unknown, string]>([
  ['baking fails', ({ main }) => main.answer('step-blur-bake', () => failure('No room.')), 'No room.'],
  ['a blur never arrives', neverAnswers, 'Still reading the steps.'],
  ['the file can’t be written', ({ main }) => main.answer('document-save', () => failure('Busy.')), 'Busy.'],
])('when %s the road stops, also for whoever gives the blurs up', async ([, spoil, sentence]) => {
  const rig = await blurring();
  spoil(rig);
  const settled = settleOpenSop(rig.app);
  // Longer than settling waits for a blur that is on its way. The other two cases fail without
  // needing the time.
  await rig.clock.advance(31_000);
  const { description } = rig.app.stores.dialogs.get().questions[0]?.request ?? {};
  expect(description).toContain(sentence);
  expect(description).toContain('stays readable');
  // Giving the blurs up does not let the export go on: it would carry the readable text.
  await rig.answer('confirm');
  expect(await settled).toBe(false);
});

test('a state request that fails counts as the last view', async () => {
  const { app, main, saves } = await blurring();
  // The rows seen before still count, so the pictures are covered although the session can no
  // longer be asked.
  main.answer('step-blur-state', () => failure('Gone.'));
  await doneEditing(app);
  expect(JSON.stringify(saves().at(-1))).toContain(COVERED);
});

test('who edits an SOP after a crash is told that its blurs are back', async () => {
  const { app, main, clock, toasts } = await blurring();
  await doneEditing(app);
  main.answer('step-blur-open', () => ({ ok: true, restored: 1 }));
  await openSop(app, 'vat');
  await clock.advance(0);
  expect([main.calls('step-blur-open').at(-1), toasts.at(-1)]).toEqual([
    [{ scope: 'sop', sop: 'vat' }],
    expect.stringContaining('Your last blurs are back.'),
  ]);
});

// `cancelled` also tells whether a question comes up, since giving up unsaved blurs has to be
// confirmed.
test.for([
  ['Cancel', cancelEditing, true],
  ['Done', doneEditing, false],
] as const)('after %s the session is told whether the file is as it was', async ([, leave, cancelled]) => {
  const { app, main, answer } = await blurring();
  main.answer('step-blur-close', () => ({ ok: true }));
  const left = leave(app);
  if (cancelled) await answer('confirm');
  await left;
  expect(main.calls('step-blur-close').at(-1)).toEqual([{ scope: 'sop', cancelled }]);
});

test('blurs go on with an edit whose save has gone into a copy', async () => {
  const { app, main, clock } = await blurring();
  const copy = { id: 'shift', slug: 'shift', forked: true, forkNotice: 'Copied.' } as const;
  main.answer('document-save', () => ({ ok: true, step_count: 2, savedUpdatedAt: null, ...copy }));
  app.editor.operations(app.stores.openSop.get().openNo).patchDoc({ overview: 'New.' });
  await clock.advance(600);
  // The save answered with the id of the copy, so the pictures must now be sent under 'shift' and
  // no longer under 'vat'.
  expect(main.calls('step-blur-photos').at(-1)).toMatchObject([{ scope: 'sop', sop: 'shift' }]);
});

test('blurs that are back are written also for who ends the edit before the page has seen them', async () => {
  const { app, main, view, saves } = await blurring();
  await doneEditing(app);
  view.rows = [ACME];
  // Differs from the picture that the first Done saved, so finding it proves a second bake.
  const again = 'data:image/png;base64,YWdhaW4=';
  main.answer('step-blur-bake', () => ({ ok: true, images: { 'step-1': again } }));
  // Done is pressed while the first look at the session is held back, so it has to wait for the
  // rows instead of taking their absence for having no blurs.
  const looks = main.hold('step-blur-state');
  await openSop(app, 'vat');
  const done = doneEditing(app);
  await looks.next();
  looks.end();
  await done;
  expect(JSON.stringify(saves().at(-1))).toContain(again);
});

test('Reprocess first writes what was blurred in Capture Mode, and stands on that file', async () => {
  const { app, main, view, clock, answer, saves, state } = await blurring();
  view.rows = [];
  await clock.advance(700);
  await startAddWithAi(app);
  view.rows = [ACME];
  await clock.advance(700);
  void reprocessSop(app);
  await answer('confirm');
  expect(JSON.stringify(saves().at(-1))).toContain(COVERED);
  // Writing the blurs changes the file's `updated_at`. The merge must name the new one, or it
  // would rest on the file from before the blurs.
  expect(main.calls('document-merge-content')).toMatchObject([[{ basedOn: state().activeDoc?.updated_at }]]);
});

test.for([
  ['anyway', [false, true], ''],
  [null, [false], 'Not sent.'],
] as const)('a build that is held back asks, and after %s sends %j', async ([answer, expected, toast]) => {
  const { app, main, clock, toasts } = await editing();
  main.answer('step-blur-gate', () => ({ ok: true, state: 'blurring', pct: 3 }));
  const sent: boolean[] = [];
  async function send(anyway: boolean) {
    sent.push(anyway);
    // The first try goes out without consent and is held back. The `blurring` mark is what turns
    // this refusal into a question; 'anyway' sends once more with true, and null ends with the
    // toast.
    return anyway ? ({ ok: true } as const) : { ...failure('Held.'), blurring: true };
  }
  void runBuild(app, { send, crashed: '', showsCards: false, sendsCapture: true });
  await clock.advance(0);
  app.stores.blurs.get().gateQuestion?.answer(answer);
  await clock.advance(0);
  expect([sent, toasts.join()]).toEqual([expected, toast]);
});

test('one text in the capture and in the SOP is one row', () => {
  // The labels differ in case and the ids differ, yet both are one text: the row keeps both ids
  // and joins the steps. A queued text has no ids yet and gets its own row.
  const rows = mergeBlurRows([{ ...ACME, steps: ['shot'] }], [{ ...ACME, id: 'b7', label: 'ACME' }], ['Bolt']);
  expect(rows).toMatchObject([{ capId: 'b1', sopId: 'b7', steps: ['shot', 'step-1'] }, { queued: 'Bolt' }]);
});

// Nine unread steps name the first eight and count the rest. The key 'z' is not among the steps,
// so it has no number and is just counted. With all twelve unread there is nothing to list.
test.for([
  [{ unread: [...'abcdefghi'] }, 'Steps 1, 2, 3, 4, 5, 6, 7, 8 and 1 more weren’t read, so'],
  [{ unread: ['z'], down: true }, 'The text reader stopped partway. 1 step wasn’t read, so'],
  [{ unread: [...'abcdefghijkl'], down: true }, 'Couldn’t read the steps, so a blur covers only where you draw it.'],
])('the panel names what was not read: %j', ([more, begins]) => {
  expect(readerNote(blurView({ total: 12, keys: [...'abcdefghijkl'], ...Object(more) }), 'step')).toContain(begins);
});
