/*
 * Drives the capture code from key press or request to stored frame, against a simulated screen,
 * clock and keyboard. Each test starts its own rig, mostly opens a session, and then bends one
 * thing: the hook that runs before a helper command, the time, or the keys another program holds.
 * What is checked is what a user would notice, namely the reply, the recorded frames, the files
 * left, the window and the held keys. Key changes run in a queue that a session change doesn't
 * wait for, so those checks poll.
 */
import { expect, test } from 'vitest';
import { startCapture } from '../../../../test/support/capture-room.ts';

type Rig = Awaited<ReturnType<typeof startCapture>>;

const NOT_TAKEN = { ok: false, error: 'The screenshot couldn’t be taken. Try again.' };
const [PAIR, SESSION_KEY] = [['Control+D', 'Control+L'], 'Control+Shift+E'];

/** Starts a screenshot, and comes back while the picture is being cut. */
async function slowGrab({ screen, shoot }: Rig) {
  const [reached, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  screen.before = (command) => command === 'cut' && Promise.resolve(reached.resolve()).then(() => answer.promise);
  const reply = shoot();
  await reached.promise;
  screen.before = () => {};
  return { reply, answer: answer.resolve };
}

// The hints are fractions of the picture, which is the window alone in the first case and the
// display in the others. With no window under the pointer, 0.3 + 0.4 / 2 = 0.5 puts the pointer in
// the middle both ways, and the frame is recorded as fullscreen although a window was asked for.
test.each([
  ['a window', 'window', { x: 500, y: 400 }, true, 'window', [0, 0.125, 1, 0.75]],
  ['a display', 'fullscreen', { x: 500, y: 400 }, true, 'fullscreen', [0.0521, 0.162, 0.4167, 0.4167]],
  ['a window that is not there', 'window', { x: 960, y: 540 }, true, 'fullscreen', [0.3, 0.3, 0.4, 0.4]],
  ['a display without framing', 'fullscreen', { x: 500, y: 400 }, false, 'fullscreen', [0, 0, 1, 1]],
])(
  '%s is framed around the pointer',
  async (_, mode, pointer, fullscreenAutoCrop, capture_mode, [x, y, width, height]) => {
    const { session, shoot, screen, prefs } = await startCapture();
    Object.assign(screen, { pointer });
    Object.assign(prefs, { fullscreenAutoCrop });
    await session();
    expect(await shoot(mode)).toMatchObject({
      index: 1,
      capture_mode,
      crop_hint: { x, y, width, height, source: 'capture' },
    });
  },
);

// The three ways differ in what is left behind: after a new start another session can be active
// when the cut comes back, so the active flag alone would not keep the late frame out.
test.each(['stop-session', 'start-session', 'capture-discard'] as const)(
  'a frame that is overtaken by %s lands nowhere',
  async (channel) => {
    const rig = await startCapture();
    await rig.session();
    const { reply, answer } = await slowGrab(rig);
    expect(rig.window.visible).toBe(false);
    // A second shot during the first is refused at once and does not queue.
    expect(await rig.shoot()).toEqual({ ok: false, error: 'capture_in_flight' });
    await rig.ask(channel);
    answer();
    // The overtaken shot answers null, not an error, and leaves neither a record nor a file; the
    // window hidden for it is back.
    expect([await reply, await rig.notes(), rig.files(), rig.window.visible]).toEqual([null, [], [], true]);
  },
);

test('a helper that is late or dies costs one screenshot, and what it says afterwards is not heard', async () => {
  const rig = await startCapture();
  await rig.session();
  const late = await slowGrab(rig);
  await rig.clock.advance(15_000);
  expect([await late.reply, rig.window.visible]).toEqual([NOT_TAKEN, true]);

  // The Promise constructor calls helper.kill straight away, so the helper dies on the grab.
  rig.screen.before = (command, helper) => command === 'grab' && new Promise(helper.kill);
  expect(await rig.shoot()).toEqual(NOT_TAKEN);
  expect(rig.files()).toEqual([]);

  // The cut held back since the first shot is answered only now, in the middle of the third, and
  // must not be taken for one of its answers.
  rig.screen.before = (command) => command === 'survey' && late.answer();
  expect(await rig.shoot()).toMatchObject({ index: 1 });
  // One helper ran out of time, one was killed and the third did the work. The two files are the
  // image and its preview.
  expect([rig.screen.started, rig.files().length]).toEqual([3, 2]);
});

test('a window that is found late is still all that the picture shows, and a search that fails takes no picture', async () => {
  const { session, shoot, screen, clock } = await startCapture();
  await session();
  // Ten seconds is slow, but short of the fifteen that end a shot in the test above.
  screen.before = (command) => command === 'survey' && clock.advance(10_000);
  expect(await shoot()).toMatchObject({ capture_mode: 'window' });
  screen.before = (command, helper) => command === 'survey' && new Promise(helper.kill);
  expect(await shoot()).toEqual(NOT_TAKEN);
  // The survey still fails here. Fullscreen goes on without windows where window mode gave up.
  expect(await shoot('fullscreen')).toMatchObject({ capture_mode: 'fullscreen' });
});

test('whoever presses a key is told when nothing came of it, and once that another program has the key', async () => {
  const rig = await startCapture();
  const told = () => rig.events.filter(([name]) => name === 'shortcut-failed').map(([, failed]) => failed);
  rig.keys.taken.add('Control+L');
  // Two sessions start with the key taken, yet one message is expected, because the refusal is
  // told once in a run. The key that was granted stays held.
  await rig.session();
  await rig.ask('stop-session');
  await rig.session();
  await expect.poll(rig.keys.held).toContain('Control+D');
  expect(told()).toEqual([{ ok: false, error: expect.stringContaining('Another program uses') }]);

  rig.screen.before = (command, helper) => command === 'grab' && new Promise(helper.kill);
  await rig.clock.advance(350);
  rig.keys.press('Control+D');
  rig.keys.press('Control+D');
  // The first message is the refused key, so it is cut off. Two quick presses add a single
  // failure.
  await expect.poll(() => told().slice(1)).toEqual([NOT_TAKEN]);
  expect(rig.window.visible).toBe(true);
});

test('the capture keys are held exactly while a session runs, and give the focus back', async () => {
  const { keys, ask, notes, screen } = await startCapture();
  await expect.poll(keys.held).toEqual([SESSION_KEY]);
  keys.press(SESSION_KEY);
  await expect.poll(keys.held).toEqual([...PAIR, SESSION_KEY]);
  keys.press('Control+L');
  await expect.poll(() => screen.focusGivenTo).toEqual([7]);
  // During a session this key does nothing, so the one frame taken with Control+L stands.
  keys.press(SESSION_KEY);
  expect(await notes()).toHaveLength(1);
  await ask('capture-build-manual');
  await expect.poll(keys.held).toEqual([SESSION_KEY]);
});

test('new keys are tried at once, and after a refusal the old ones hold', async () => {
  const { keys, capture, session, ask } = await startCapture();
  keys.taken.add('F2');
  await session();
  // F1 is granted and F2 refused, so F1 is let go again and the old pair is taken back before the
  // answer comes.
  expect(await capture.replaceShortcuts({ primary: 'F1', secondary: 'F2' })).toEqual({ ok: false, which: 'secondary' });
  expect(keys.held()).toEqual([...PAIR, SESSION_KEY]);
  await ask('stop-session');
  // Without a session the keys are tried, remembered and released at once; the next session takes
  // them up.
  expect(await capture.replaceShortcuts({ primary: 'F3', secondary: 'F4' })).toEqual({ ok: true });
  expect(keys.held()).toEqual([SESSION_KEY]);
  await session();
  await expect.poll(keys.held).toEqual([SESSION_KEY, 'F3', 'F4']);
});

test('where the screen cannot be read no key is taken, no process starts, and the user is told what to do', async () => {
  const { session, shoot, keys, screen } = await startCapture({ access: 'none' });
  await session();
  expect(await shoot()).toEqual({ ok: false, error: expect.stringContaining('paste it here') });
  // The session itself still starts; only its keys and the helper stay away.
  expect([keys.held(), screen.started]).toEqual([[], 0]);
});
