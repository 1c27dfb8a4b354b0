/*
 * Drives the saver with a scripted main process and a clock that is moved by hand, then checks
 * what was sent, what the file holds and what the user was told. `type` makes an edit,
 * `clock.advance` lets the waits run out, and `saves` gives the requests so far. `main.answer`
 * sets the reply to a request and returns a function that ends this, while `main.hold` keeps
 * replies back until a test releases them. An edit alone sends nothing, so a test must advance the
 * clock or call the saver before it looks.
 */
import { expect, test } from 'vitest';
import { editing } from '../../../../test/support/pages/editing.ts';
import { silenceConsole } from '../../../../test/support/silence-console.ts';
import { failure } from '../../../shared/reply.ts';
import { newPhotoPatch } from './steps.ts';

const PHOTO = 'data:image/png;base64,AAAA';
/**
 * A bare success without a record, a warning or a fork. Tests spread it and add the fields that
 * they are about.
 */
const WROTE = { ok: true, id: 'vat', step_count: 2, savedUpdatedAt: null } as const;

test('a burst of typing is saved once, 600 ms after its end', async () => {
  const { type, clock, saves, state, file } = await editing();
  for (const letter of 'abc') {
    await clock.advance(200);
    type(letter);
  }
  // The letters fall at 200, 400 and 600 ms, and each restarts the wait, so the save is due at
  // 1200 ms and not at 800.
  await clock.advance(599);
  expect(saves()).toEqual([]);
  await clock.advance(1);
  expect([state().docStatus, file.doc.steps[0]?.instruction]).toEqual(['saved', 'Drain.abc']);
  // A minute more shows that neither the ten-second limit nor a retry is still waiting after a
  // save that went well.
  await clock.advance(60_000);
  expect(saves()).toHaveLength(1);
});

test('who never pauses is saved every ten seconds', async () => {
  const { type, clock, saves } = await editing();
  // A key each 300 ms never leaves the 600 ms pause, so only the limit counts. It starts with the
  // first unsaved key: saves fall at 10,000 ms and, counted from the key at 10,200, at 20,200.
  for (let elapsed = 0; elapsed < 21_000; elapsed += 300) {
    type('x');
    await clock.advance(300);
  }
  expect(saves()).toHaveLength(2);
});

test.for([
  { how: 'is refused', save: () => failure('The disk is full.'), told: 'The disk is full.' },
  { how: 'throws', save: () => Promise.reject(new Error('gone')), told: 'the file may be read-only or still syncing.' },
])('a save that $how is told once and tried again after 1, 3, 8, 20 and 45 s', async ({ save, told }) => {
  silenceConsole('error');
  const { type, clock, main, toasts, state } = await editing();
  const seconds: number[] = [];
  const mend = main.answer('document-save', () => {
    // The first attempt comes 600 ms after the edit; taking that off makes it 0, and the rest are
    // seconds since then.
    seconds.push((clock.elapsed() - 600) / 1000);
    return save();
  });
  type('x');
  await clock.advance(600_000);
  // The waits add up: 1, 1 + 3 = 4, 12, 32, 77. After the fifth retry no more follow, though the
  // clock runs to 600 s.
  expect(seconds).toEqual([0, 1, 4, 12, 32, 77]);
  expect([state().docStatus, toasts]).toEqual(['save-error', [`Couldn’t save: ${told}`]]);

  // A success in between resets both the retry count and what was told, so the next failure is
  // told anew and retried after 1 s. That makes nine requests: six failed, one written, then two
  // failed at 600 and 1600 ms.
  mend();
  type('y');
  await clock.advance(600);
  main.answer('document-save', save);
  type('z');
  await clock.advance(1600);
  expect(main.calls('document-save')).toHaveLength(9);
  expect(toasts.slice(1)).toEqual(['Your changes are saved now.', `Couldn’t save: ${told}`]);
});

test('calls during a save share one follow-up, which takes their finalize and gives them its result', async () => {
  const { type, clock, main, app, saves } = await editing();
  const held = main.hold('document-save');
  type('a');
  await clock.advance(600);
  type('b');
  // Both calls come while the first request is held. The second asks for no finalize but must not
  // wipe out the wish of the first, and both get the failure of the follow-up, not the success
  // before it.
  const results = Promise.all([app.saver.save({ finalize: true }), app.saver.save()]);
  (await held.next()).release();
  (await held.next()).release(failure('Busy.'));
  expect(await results).toEqual([false, false]);
  expect(saves().map(({ finalize }) => finalize)).toEqual([false, true]);
});

test('a late reply leaves the SOP that is open by then alone', async () => {
  const { type, clock, main, app, file, state } = await editing();
  const held = main.hold('document-save');
  type('a');
  await clock.advance(600);
  app.stores.openSop.openRecord('other', file.doc);
  // The reply claims a move to `copy`, which would change `activeId` if it were applied to the
  // record that is open now.
  (await held.next()).release({ ...WROTE, forked: true, id: 'copy', slug: 'copy', forkNotice: '' });
  await clock.advance(0);
  expect([state().activeId, state().saving, type('b')]).toEqual(['other', false, false]);
});

test('a save whose answer brings no record is a save all the same, and the page keeps its own', async () => {
  const { type, clock, main, state, toasts } = await editing();
  main.answer('document-save', () => WROTE);
  type('a');
  await clock.advance(600);
  expect([state().docStatus, state().activeDoc?.steps[0]?.instruction, toasts]).toEqual(['saved', 'Drain.a', []]);
});

test('a warning is shown once, and again after a save without it', async () => {
  const { type, clock, main, toasts } = await editing();
  // The second warning repeats the first and is kept quiet; the save without one clears the
  // memory, so the fourth is told again.
  for (const warning of ['Too many.', 'Too many.', undefined, 'Too many.']) {
    main.answer('document-save', () => ({ ...WROTE, warning }));
    type('x');
    await clock.advance(600);
  }
  expect(toasts).toEqual(['Too many.', 'Too many.']);
});

test('the first save waits until the file is kept for Cancel, but not for ever', async () => {
  const { type, clock, saves } = await editing({}, (main) => main.hold('document-edit-begin'));
  type('a');
  // The hold is never released: 600 ms of pause and 5000 ms of waiting make 5600. The wait is
  // spent once, so `b` goes out after its own 600 ms.
  await clock.advance(5599);
  expect(saves()).toEqual([]);
  await clock.advance(1);
  type('b');
  await clock.advance(600);
  expect(saves()).toHaveLength(2);
});

test('facts are sent only once they were touched, and then also when they are changed back', async () => {
  const { type, edit, clock, saves } = await editing({ author: 'Me', tags: ['General'] });
  for (const change of [() => type('x'), () => edit.patchDoc({ author: 'You' }), edit.undo]) {
    change();
    await clock.advance(1000);
  }
  // The undo must send `Me`, since the file holds `You` by then. Department and tags were never
  // touched and stay out.
  expect(saves().map(({ data }) => [data.meta?.author, data.meta?.department, data.tags])).toEqual([
    [undefined, undefined, undefined],
    ['You', undefined, undefined],
    ['Me', undefined, undefined],
  ]);
});

test('a photo travels once, and again when a failure leaves the working copy in doubt', async () => {
  const { type, edit, clock, main, saves } = await editing();
  edit.patchStep('step-2', newPhotoPatch(PHOTO));
  await clock.advance(600);
  const mend = main.answer('document-save', () => failure('Busy.'));
  type('x');
  await clock.advance(600);
  mend();
  await clock.advance(1000);
  // The second request leaves the photo out and is refused; its retry, a second later and without
  // a new edit, carries it again.
  expect(saves().map(({ data }) => data.steps[1]?.image_data)).toEqual([PHOTO, undefined, PHOTO]);
});

test('a large photo that is saved is held as its path from then on, also in what Undo gives back', async () => {
  const { edit, type, clock, main, file, state } = await editing();
  const asPath = { image_data: null, edited_path: '/vat/edited.png', image_edited: true };
  const record = { ...file.doc, steps: file.doc.steps.map((step) => ({ ...step, ...asPath })) };
  main.answer('document-save', () => ({ ...WROTE, record }));
  edit.patchStep('step-2', newPhotoPatch(PHOTO + 'A'.repeat(4_000_000)));
  type('x');
  await clock.advance(600);
  expect(state().activeDoc?.steps[1]).toMatchObject(asPath);
  // Takes back only the letter, so the earlier record still has the photo and must hold it as a
  // path too.
  edit.undo();
  expect(state().activeDoc?.steps[1]).toMatchObject(asPath);
});

test('a save that went into a copy moves the editor there, with all of its pictures', async () => {
  const { type, clock, main, file, saves, stack, toasts, edit } = await editing({
    steps: [{ frame_path: '/vat/a.png' }, { image_data: PHOTO }],
  });
  const steps = file.doc.steps.map((step) => ({ ...step, frame_path: step.frame_path.replace('vat', 'copy') }));
  const forked = {
    ...WROTE,
    forked: true,
    id: 'copy',
    slug: 'copy',
    forkNotice: ' ',
    savedUpdatedAt: 'forked',
    record: {
      ...file.doc,
      id: 'copy',
      updated_at: 'forked',
      steps: steps.map((step) => ({ ...step, image_data: null })),
    },
  } as const;
  // The copy's record comes back without the data of the second picture, so a second save, based
  // on `forked`, has to bring it there.
  main.answer('document-save', () => forked);
  type('x');
  await clock.advance(10_000);

  expect(saves()).toMatchObject([
    { slug: 'vat' },
    { slug: 'copy', basedOn: 'forked', data: { steps: [{ frame_path: '/copy/a.png' }, { image_data: PHOTO }] } },
  ]);
  expect(toasts).toEqual([expect.stringContaining('kept beside it as a copy')]);
  expect([stack(), edit.undo()]).toEqual([['copy edit'], false]);
});

test('a settling takes along what arrives in an editor meanwhile', async () => {
  const { app, clock, file, edit } = await editing();
  const turned = Promise.withResolvers<string>();
  let picture: string | null = null;
  const { openSop } = app.stores;
  openSop.registerFlush(() => picture && edit.patchStep('step-1', newPhotoPatch(picture)));
  // What is awaited is the promise that has already set `picture`. The first flush finds null and
  // does nothing; the one after the arrival makes the patch.
  void openSop.expect(turned.promise.then((dataUrl) => (picture = dataUrl)));
  const settled = app.saver.settle();
  await clock.advance(500);
  turned.resolve(PHOTO);
  expect([await settled, file.doc.steps[0]?.image_data]).toEqual([true, PHOTO]);
});
