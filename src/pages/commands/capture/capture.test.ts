/*
 * Runs the capture commands against a fake main process and checks the page's stores, the fake's
 * session and the requests that were sent. Every test starts its app through `capturing`, which
 * lets the fake be set up before the app starts. Where timing matters, `main.hold` keeps back a
 * channel's replies: `next` waits for a call to arrive and `release` lets its reply go, so that a
 * test can act in between. A command that asks the user waits for the answer, so it runs beside
 * `answer` in one `Promise.all`.
 */
import { expect, test } from 'vitest';
import { createFakeMain, type FakeMain } from '../../../../test/support/pages/fake-main.ts';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import { failure } from '../../../shared/reply.ts';
import type { Answer } from '../../ui/question.ts';
import { startNewSop } from '../draft.ts';
import { leavePlace } from '../leave.ts';
import { openSop } from '../open.ts';
import { submitCaptureSession, submitNewDraft } from './build.ts';
import { annotateCaptureFrame, deleteCaptureFrame, refreshFrames } from './frames.ts';
import { captureRestoreOnStart } from './restore.ts';
import { discardCaptureSession } from './session.ts';
import { addDraftFiles, addDraftNote, moveDraftEntry, setDraftNoteText } from './staging.ts';

/**
 * Without `held` the SOP counts as gone into the library, so a build shows it directly and does
 * not announce that it waits in Review.
 */
const BUILT = { ok: true, id: 'printer', slug: 'printer', title: 'Printer' } as const;
const KEPT = { frame_count: 20, started_at: '', purpose: 'new' } as const;

/**
 * `prepare` runs before the app starts, so a session or backup that it sets up is already there
 * when the app first looks.
 */
async function capturing(prepare: (main: FakeMain) => unknown = () => {}) {
  const main = createFakeMain();
  main.answer('capture-submit', () => BUILT);
  main.answer('capture-build-mixed', () => BUILT);
  prepare(main);
  const { app, settle, clock } = await startedApp(main);
  const { dialogs, capture, places } = app.stores;
  return {
    app,
    main,
    clock,
    settle,
    session: main.capture.session,
    // These are functions so that each call reads the store afresh; a value taken here would stay
    // as it was at the start.
    draft: () => places.get().aiProcess,
    keys: () => capture.get().frames.map((frame) => frame.image_path),
    toast: () => dialogs.get().toast.message,
    /** Answers the title of the question. */
    async answer(given: Answer) {
      // The command under test may need several turns before it asks. Without this wait the list
      // of questions could still be empty.
      await settle();
      const [question] = dialogs.get().questions;
      question?.answer(given);
      await settle();
      return question?.request.title;
    },
    // Starts the session in the main process, not by a command of the page. With 0 frames it
    // leaves a running session without screenshots.
    async byShortcut(frames: number) {
      main.capture.start();
      await settle();
      for (let taken = 0; taken < frames; taken++) main.capture.shoot();
    },
  };
}

function writeNote({ app, draft }: Awaited<ReturnType<typeof capturing>>) {
  addDraftNote(app);
  setDraftNoteText(app, draft()?.items.at(-1)?.id ?? '', 'Wear gloves.');
}

test('quick commands each meet their own screenshot, and a status from before them is dropped', async () => {
  const { app, main, session, keys, byShortcut } = await capturing();
  await byShortcut(3);
  // Only the poll that starts next is to be kept back. Once its call has arrived, the fake's usual
  // handler returns, so that later status requests are answered at once.
  const statuses = main.hold('capture-status');
  const polling = refreshFrames(app);
  const old = await statuses.next();
  main.answer('capture-status', main.capture.handlers['capture-status'] ?? expect.unreachable());
  // The three start together, and the first frame is deleted twice. If the second deletion went by
  // position instead of name, it would take shot-2.
  await Promise.all([
    deleteCaptureFrame(app, 'shot-1.png'),
    deleteCaptureFrame(app, 'shot-1.png'),
    annotateCaptureFrame(app, 'shot-2.png', 'Mine'),
  ]);
  // The reply from before the commands arrives last. Were it taken in, the page's list could show
  // shot-1 again.
  old.release();
  await polling;
  expect([keys(), session.frames.map((frame) => frame.annotation)]).toEqual([
    ['shot-2.png', 'shot-3.png'],
    ['Mine', ''],
  ]);
});

test('the shortcut throws nobody out of the editor; leaving stops the session, and New SOP offers its frames', async () => {
  const { app, session, keys, byShortcut } = await capturing();
  await openSop(app, 'printer');
  await byShortcut(2);
  expect([app.stores.openSop.get().activeId, app.stores.capture.get().sessionActive]).toEqual(['printer', true]);
  await leavePlace(app);
  // The page has forgotten the frames, while the main process still holds both. That is what lets
  // New SOP offer them again.
  expect([session.active, session.frames.length, keys()]).toEqual([false, 2, []]);
  await startNewSop(app);
  expect([session.active, keys().length]).toEqual([true, 2]);
});

test('the look for an earlier run’s screenshots leaves the session alone that New SOP is just starting', async () => {
  const { app, main, session, settle } = await capturing();
  const starts = main.hold('start-session');
  const opening = startNewSop(app);
  const start = await starts.next();
  const looking = captureRestoreOnStart(app);
  // Lets the look get as far as it can while the start is still unanswered, which is the moment at
  // which it could stop the wrong session.
  await settle();
  start.release();
  await Promise.all([opening, looking]);
  expect([session.active, app.stores.capture.get().sessionActive]).toEqual([true, true]);
});

test('the shortcut takes up the screenshots that were left, in their places', async () => {
  const rig = await capturing();
  const { app, main, settle, keys, draft } = rig;
  await startNewSop(app);
  main.capture.shoot();
  writeNote(rig);
  main.capture.shoot();
  const order = draft()?.order;
  // Goes straight to the bridge and past the page's own ending of a session, so the draft with its
  // note stays open while the session stops.
  await app.captureBridge.stopSession();
  main.capture.resume();
  await settle();
  expect([app.stores.capture.get().sessionActive, keys().length, draft()?.order]).toEqual([true, 2, order]);

  // Confirming discards the two frames and the note, so the single frame at the end can only be
  // the one taken afterwards.
  await Promise.all([leavePlace(app), rig.answer('confirm')]);
  await rig.byShortcut(1);
  await leavePlace(app);
  main.capture.resume();
  await settle();
  expect([app.stores.capture.get().sessionActive, keys().length]).toEqual([true, 1]);
});

test('a discard that fails says so and keeps the session; one without frames spares the backup', async () => {
  const { app, main, session, keys, toast, answer, byShortcut } = await capturing();
  session.recoverable = KEPT;
  await byShortcut(0);
  // Awaited without an answer beside it: if a session without frames raised a question, this would
  // never finish.
  await discardCaptureSession(app);
  expect([session.active, session.recoverable]).toEqual([false, KEPT]);

  await byShortcut(1);
  main.answer('capture-discard', () => failure('The disk is full.'));
  await Promise.all([discardCaptureSession(app), answer('confirm')]);
  expect([toast(), keys().length]).toEqual(['The disk is full.', 1]);
});

test('a typed note is worth a question before the draft is left, and giving it up spares the backup', async () => {
  const rig = await capturing();
  rig.session.recoverable = KEPT;
  await startNewSop(rig.app);
  writeNote(rig);
  // No frames but a typed note, so the question is the one about additions, not the one about
  // captures. Cancelling makes `leavePlace` answer false.
  expect(await Promise.all([leavePlace(rig.app), rig.answer('cancel')])).toEqual([false, 'Discard what you added?']);
  await Promise.all([leavePlace(rig.app), rig.answer('confirm')]);
  // The confirmed discard finds no frames and so only stops the session. A discard request to the
  // main process would have thrown away the backup.
  expect([rig.draft(), rig.session.active, rig.session.recoverable]).toEqual([null, false, KEPT]);
});

test('a draft is built once and in its order, or not at all, and the SOP opens', async () => {
  const rig = await capturing();
  const { app, main, session } = rig;
  await startNewSop(app);
  main.capture.shoot();
  writeNote(rig);
  addDraftNote(app);
  main.capture.shoot();
  // The entries are shot-1, the note, an empty note, shot-2. Moving 0 to 3 gives note, empty,
  // shot-2, shot-1; moving 2 to 0 then gives shot-2, note, empty, shot-1. Hence the note is
  // expected before shot-1, and the empty one is left out of the sources.
  moveDraftEntry(app, 0, 3);
  moveDraftEntry(app, 2, 0);

  // The frame order is sent before the build request, so its failure must stop the build.
  const mend = main.answer('capture-frame-reorder', () => failure('The disk is full.'));
  expect([await submitNewDraft(app), rig.toast()]).toEqual([false, 'The disk is full.']);
  mend();
  await Promise.all([submitNewDraft(app), submitNewDraft(app)]);
  const sources = [{ kind: 'capture' }, { kind: 'text', text: 'Wear gloves.', beforeFrames: ['shot-1.png'] }];
  // One list of sources means one request in all: the failed attempt sent none, and the second of
  // the two simultaneous submits gave way to the first.
  expect(main.calls('capture-build-mixed').map(([request]) => request.sources)).toEqual([sources]);
  expect([session.frames[0]?.image_path, session.active, rig.draft(), app.stillOpen('printer')]).toEqual([
    'shot-2.png',
    false,
    null,
    true,
  ]);
});

test('whoever leaves during a build is not called back, and after a failure finds the draft again', async () => {
  const rig = await capturing();
  const { app, main } = rig;
  const [mixed, submitted] = [main.hold('capture-build-mixed'), main.hold('capture-submit')];
  await startNewSop(app);
  writeNote(rig);
  const failing = submitNewDraft(app);
  const call = await mixed.next();
  // Nothing is asked here, because leaving during the build of a new SOP sets the draft aside.
  // That copy is what New SOP brings back after the failure.
  await leavePlace(app);
  call.release(failure('No network.'));
  await failing;
  await startNewSop(app);
  expect(rig.draft()?.items).toMatchObject([{ text: 'Wear gloves.' }]);
  await Promise.all([leavePlace(app), rig.answer('confirm')]);

  await rig.byShortcut(1);
  const building = Promise.all([submitCaptureSession(app), rig.answer('confirm')]);
  const submit = await submitted.next();
  await leavePlace(app);
  submit.release();
  await building;
  // The user still hears that the SOP was made, but it does not open over the place they went to.
  expect([rig.toast(), app.stillOpen('printer')]).toEqual(['SOP generated successfully', false]);
});

test('after a kill during a build, what was typed is in its place, and the files are named', async () => {
  const rig = await capturing();
  const { app, main, clock } = rig;
  await startNewSop(app);
  main.capture.shoot();
  writeNote(rig);
  main.capture.shoot();
  addDraftFiles(app, [new File([], 'pump.pdf')]);
  app.stores.capture.setTextValue('First I opened the valve.');
  const building = main.hold('capture-build-mixed');
  // Never awaited, since its reply is never released: the first app is left in the middle of the
  // build, as a kill would leave it.
  void submitNewDraft(app);
  await building.next();
  await clock.advance(1000);

  const again = await startedApp(main);
  await again.clock.advance(1000);
  const { places, capture, dialogs } = again.app.stores;
  const { order = [], items = [] } = places.get().aiProcess ?? {};
  // The entry of the PDF is gone from both the order and the items. The note keeps its place
  // between the two frames, and the toast names the file.
  expect([order.map(({ t }) => t), items]).toMatchObject([['frame', 'item', 'frame'], [{ text: 'Wear gloves.' }]]);
  expect(capture.get().textValue).toBe('First I opened the valve.');
  expect(dialogs.get().toast.message).toContain('“pump.pdf”');
});

// Each row gives the title, the purpose of the session found, its number of frames and the state
// expected after the start.
test.each([
  ['frames for a new SOP come back in a draft', 'new', 2, { active: true, frames: 2, drafted: true }],
  ['frames for an edit come back too, for a new SOP', 'edit', 2, { active: true, frames: 2, drafted: true }],
  ['a session without frames is stopped', 'new', 0, { active: false, frames: 0, drafted: false }],
] as const)('at the start, %s', async (_, purpose, count, expected) => {
  const { session, draft } = await capturing(({ capture }) => [
    capture.start(purpose),
    ...Array.from({ length: count }, capture.shoot),
  ]);
  expect({ active: session.active, frames: session.frames.length, drafted: draft() !== null }).toEqual(expected);
});

test.each([
  ['confirm', 'capture-restore-backup'],
  ['extra', 'capture-discard'],
  ['cancel', 'capture-decline-backup'],
] as const)('at the start a replaced session is offered, and "%s" sends %s', async (given, channel) => {
  const { main, answer } = await capturing(({ capture }) => Object.assign(capture.session, { recoverable: KEPT }));
  // The elements are evaluated in order, so the calls are counted only after the question has been
  // answered.
  expect([await answer(given), main.calls(channel).length]).toEqual(['Restore your previous captures?', 1]);
});

test('a photo is cleaned while the user still writes', async () => {
  const { app, main, settle } = await capturing();
  await startNewSop(app);
  // Each file contains its own name, so the bytes that arrive tell which file was sent.
  addDraftFiles(
    app,
    ['photo.jpg', 'manual.pdf'].map((name) => new File([name], name)),
  );
  await settle();
  // A byte array turns into its numbers joined by commas, here beginning "112,104" for "ph". The
  // single entry also shows that the PDF was not sent for cleaning.
  expect(main.calls('picture-prepare').map(([bytes]) => String(bytes))).toEqual([Buffer.from('photo.jpg').join()]);
});
