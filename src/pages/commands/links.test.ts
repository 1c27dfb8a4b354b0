/*
 * Runs the app against a fake main process and checks what becomes of the user's work when a link
 * arrives. The tests that start with `busy` bring the app into an occupied state first, then send
 * it the link to the SOP `printer` and read the outcome from the stores and from the calls that
 * reached the fake. The last one builds its own rig, because its link has to come while the
 * sign-in check is still running.
 */
import { expect, test } from 'vitest';
import { createFakeMain, type FakeMain } from '../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../test/support/pages/started-app.ts';
import { failure } from '../../shared/reply.ts';
import type { Answer } from '../ui/question.ts';
import { addDraftNote, moveDraftEntry, setDraftNoteText } from './capture/staging.ts';
import { writeUpFromText } from './capture/text-capture.ts';
import { startNewSop } from './draft.ts';
import { openSop } from './open.ts';

/** A file named "printer" is double-clicked while the user is busy. */
async function busy(
  work: (rig: Awaited<ReturnType<typeof startedApp>>) => Promise<unknown>,
  prepare?: (main: FakeMain) => unknown,
) {
  const main = createFakeMain();
  // Runs before the app starts, so a replaced answer is in place from the first request on.
  prepare?.(main);
  const rig = await startedApp(main);
  const { app, settle } = rig;
  const { openSop: editor, dialogs, places, capture } = app.stores;
  await work(rig);
  await settle();
  return {
    ...rig,
    async link() {
      main.emit('deep-link', { action: 'open-doc', params: { id: 'printer' } });
      // Emitting gives nothing to await; settling lets the link run on until it is done or stands
      // at a question.
      await settle();
    },
    async answer(given: Answer) {
      // Takes the question at the front. With none open the title comes back undefined, which
      // fails a test that expects one.
      const [question] = dialogs.get().questions;
      question?.answer(given);
      await settle();
      return question?.request.title;
    },
    openId: () => editor.get().activeId,
    toast: () => dialogs.get().toast.message,
    draft: () => places.get().aiProcess,
    typed: () => capture.get().textValue,
  };
}

const edit = async ({ app }: Awaited<ReturnType<typeof startedApp>>) => {
  await openSop(app, 'delivery');
  const { openNo } = app.stores.openSop.get();
  app.editor.operations(openNo).patchDoc({ overview: 'Half a sent' }, true);
};

test('an SOP with a change from this very moment is saved, and said to be', async () => {
  const { main, link, openId, toast } = await busy(edit);
  await link();
  // The toast names the SOP that was left, not `printer`, which is open by then.
  expect([openId(), toast()]).toEqual(['printer', '“Receive a short delivery” is saved.']);
  expect(main.calls('document-save').at(-1)?.[0].data.overview).toBe('Half a sent');
});

test('a change that cannot be saved keeps its SOP on screen until the user decides', async () => {
  const { app, link, answer, openId, toast } = await busy(edit, (main) =>
    main.answer('document-save', () => failure('The disk is full.')),
  );
  await link();
  // The array is filled from left to right, so `openId()` is read after the answer has taken
  // effect.
  expect([await answer('cancel'), openId()]).toEqual(['Your changes aren’t saved yet', 'delivery']);
  expect(app.stores.openSop.get().activeDoc?.overview).toBe('Half a sent');
  // The first link ended with the cancel, so a second one is needed to be asked again.
  await link();
  await answer('confirm');
  expect([openId(), toast()]).toEqual(['printer', expect.not.stringContaining('is saved')]);
});

test('a link that comes while another question is open waits for its answer', async () => {
  const { app, link, answer, openId } = await busy(edit, (main) =>
    main.answer('document-save', () => failure('The disk is full.')),
  );
  // Not awaited: it stays pending until its question is answered, which happens only further down.
  void startNewSop(app);
  await link();
  // The first answer goes to New SOP. Its cancel frees the link, which then asks about the same
  // unsaved change.
  expect(await answer('cancel')).toBe('Unsaved Changes');
  expect([await answer('confirm'), openId()]).toEqual(['Your changes aren’t saved yet', 'printer']);
});

test('a new SOP that is being staged waits under New SOP, with its screenshots between its notes', async () => {
  const { app, main, link, openId, toast, draft } = await busy(async ({ app, main, settle }) => {
    await startNewSop(app);
    main.capture.shoot();
    main.capture.shoot();
    addDraftNote(app);
    setDraftNoteText(app, app.stores.places.get().aiProcess?.items[0]?.id ?? '', 'Wear gloves.');
    await settle();
    // Two shots and a note make entries 0 to 2; moving 2 to 1 puts the last between the other two.
    moveDraftEntry(app, 2, 1);
  });
  // Read before the link, which leaves no draft to read it from.
  const order = draft()?.order;
  await link();
  expect([openId(), draft(), toast()]).toEqual(['printer', null, expect.stringContaining('Your new SOP is kept')]);
  expect(main.calls('capture-discard')).toEqual([]);

  await startNewSop(app);
  expect([draft()?.items, draft()?.order]).toMatchObject([[{ text: 'Wear gloves.' }], order ?? []]);
  expect(app.stores.capture.get().frames).toHaveLength(2);
});

test('typed text waits too', async () => {
  const { link, openId, toast, typed } = await busy(async ({ app }) => {
    await startNewSop(app);
    await writeUpFromText(app);
    app.stores.capture.setTextValue('First I opened the valve.');
  });
  await link();
  expect([openId(), typed(), toast()]).toEqual([
    'printer',
    'First I opened the valve.',
    expect.stringContaining('What you handed in is kept'),
  ]);
});

test('a password link that has started the program says why its form does not come', async () => {
  const main = createFakeMain();
  // Holding this check keeps the sign-in state at loading, where the link has to wait before it
  // can say anything.
  const checks = main.hold('auth-check');
  const { app, settle } = await startedApp(main);
  main.emit('deep-link', { action: 'reset', params: { token: 'once' } });
  await settle();
  (await checks.next()).release();
  await settle();
  expect(app.stores.dialogs.get().toast.message).toMatch(/^You are signed in\. Sign out/);
});
