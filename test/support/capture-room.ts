// The capture room on a real library and a real service. The screen is one red picture with a window on it, and the
// grabbing process runs in the test's own, where `screen.before` can hold a command back or fail it.

import { existsSync, readdirSync } from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import type { Helper, Hotkeys, ScreenAccess } from '../../src/desktop/desktop.ts';
import { createEmitter } from '../../src/desktop/emitter.ts';
import type { SendGate } from '../../src/main/capture/builds/send-gate.ts';
import { createCapture } from '../../src/main/capture/capture.ts';
import { createCommands } from '../../src/main/capture/grabber/commands.ts';
import { CAPTURE_STATE, createSessionStore, type SessionStore } from '../../src/main/capture/session/session-store.ts';
import type { GuardedHandle } from '../../src/main/gate/handle.ts';
import { createVisionProcessor } from '../../src/main/vision/processor.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { fieldsOf, listOf, textOr } from '../../src/shared/plain.ts';
import type { Preferences } from '../../src/shared/preferences.ts';
import { startAiClient } from './ai-client.ts';
import { startRoom } from './documents-room.ts';
import { hastyClock } from './fake-clock.ts';
import { fakeDesktop, fakeWindow } from './fake-desktop.ts';
import { fakeGate } from './fake-gate.ts';
import { idleGate } from './idle-gate.ts';
import { testPictures } from './pictures.ts';
import { startScriptedModel } from './scripted-model.ts';
import { tempFolder } from './temp-folder.ts';

/**
 * The one window that the fake survey reports. Its id doubles as the active window's id, so a
 * capture finds it in front.
 */
const MAIL = { id: 7, app: 'Mail', title: 'Inbox', x: 100, y: 100, width: 800, height: 600 };

/**
 * `screen` is what a test reads and changes, `helpers.start` is what the capture room calls. Both
 * close over the same object, so a pointer or a `before` that is changed later counts from the
 * next command on.
 */
function fakeScreen() {
  const screen = {
    pointer: { x: 500, y: 400 },
    // Runs ahead of each command. A promise holds the command back until it settles, and a throw
    // or rejection becomes the error reply, so the command itself does not run.
    before: (_command: string, _helper: Helper): unknown => undefined,
    started: 0,
    focusGivenTo: [] as number[],
  };

  function start(): Helper {
    const events = createEmitter<{ started: []; message: [unknown]; ended: [number | null] }>();
    const commands = createCommands({
      survey: async () => ({ windows: [MAIL], ownShown: 1, activeId: MAIL.id }),
      grab: async () => sharp({ create: { width: 192, height: 108, channels: 3, background: 'red' } }),
      giveFocusBack: async (_, id) => void screen.focusGivenTo.push(id),
    });
    const helper: Helper = {
      pid: ++screen.started,
      on: events.on,
      // The end is reported in a later turn of the event loop, after `kill` has returned, as with
      // a real process.
      kill: () => void setImmediate(() => events.emit('ended', null)),
      async post(message) {
        const { name, args } = fieldsOf(message);
        // `Promise.try` turns a synchronous throw of `before` into a rejection, so it ends in the
        // same `catch` as a failing command. A name that `commands` lacks ends there too, because
        // calling undefined throws. `post` therefore answers with one message, either `answer` or
        // `error`.
        const reply = await Promise.try(screen.before, textOr(name), helper)
          .then(async () => ({ answer: await Reflect.get(commands, textOr(name))(...listOf(args)) }))
          .catch((error) => ({ error: errorMessage(error) }));
        events.emit('message', reply);
      },
    };
    // Put off by a turn, because the caller can listen for messages only once it has the helper in
    // hand.
    setImmediate(() => events.emit('message', { answer: 'ready' }));
    return helper;
  }
  return { screen, helpers: { start } };
}

function fakeKeys() {
  const held = new Map<string, () => void>();
  const taken = new Set<string>();
  const hotkeys: Hotkeys = {
    // A taken accelerator gives false and is not held. Otherwise `set` returns the map, which `!!`
    // makes true. Registering a held accelerator again replaces its callback.
    register: async (accelerator, run) => !taken.has(accelerator) && !!held.set(accelerator, run),
    release: async (accelerator) => void held.delete(accelerator),
    releaseAll: () => held.clear(),
  };
  // `taken` is the live set, so a test adds an accelerator to it to make a later registration
  // fail. Pressing a key that nobody holds does nothing.
  return {
    hotkeys,
    keys: { taken, held: () => [...held.keys()].sort(), press: (accelerator: string) => held.get(accelerator)?.() },
  };
}

interface CaptureOptions {
  /**
   * Left out, no scripted model starts, and the AI client is started with an undefined setting.
   */
  script?: Parameters<typeof startScriptedModel>[0];
  /**
   * Pass the folder of an earlier room to start on its stored session and captures.
   */
  home?: string;
  access?: ScreenAccess;
  gateFor?(store: SessionStore, guardedHandle: GuardedHandle): SendGate;
}

export async function startCapture({
  script,
  home = tempFolder(),
  access = 'x11',
  gateFor = idleGate,
}: CaptureOptions = {}) {
  const model = script && (await startScriptedModel(script));
  // The documents get a temporary folder of their own, not `home`. Starting again on the same
  // `home` brings back the capture data but an empty library.
  const [room, { client }] = await Promise.all([startRoom({ home: tempFolder() }), startAiClient(model?.setting)]);
  const [{ screen, helpers }, { keys, hotkeys }, gate] = [fakeScreen(), fakeKeys(), fakeGate()];
  const { desktop } = fakeDesktop();
  const [clock, window] = [hastyClock(), fakeWindow()];
  const prefs: Preferences = {};
  const common = { clock, log() {} };
  const voice = () => ({ language: 'en', generateHints: true });
  // Made here because the capture room and the gate from `gateFor` must share one store.
  const store = createSessionStore(path.join(home, CAPTURE_STATE));

  const capture = createCapture({
    ...common,
    ...gate,
    handleAtOnce: gate.guardedHandle,
    documents: room.documents,
    userDataDir: home,
    desktop: {
      ...desktop,
      helpers,
      hotkeys,
      screens: { ...desktop.screens, access, pointer: async () => screen.pointer },
    },
    vision: createVisionProcessor({
      ...common,
      client,
      voice,
      pictures: testPictures(),
      screenSize: () => desktop.screens.primary().size,
    }),
    store,
    gate: gateFor(store, gate.guardedHandle),
    mainWindow: () => window,
    preferences: () => prefs,
  });
  capture.start();
  window.emit('readyToShow');

  const folder = path.join(home, 'captures');
  // Moves the fake clock on by 350 before the request, so two shots in a row are at least that far
  // apart on it.
  const shoot = async (mode = 'window') => clock.advance(350).then(() => gate.ask('take-screenshot', mode, false));
  return {
    capture,
    home,
    room,
    screen,
    keys,
    window,
    clock,
    prefs,
    shoot,
    ask: gate.ask,
    events: gate.events,
    status: () => gate.ask('capture-status'),
    // The folder may not exist before something is captured, and reading it would then throw.
    files: () => (existsSync(folder) ? readdirSync(folder) : []),
    /** A new session with a frame for each note. */
    async session(...notes: string[]) {
      await gate.ask('start-session', 'window');
      // Frames are addressed from 1 while `entries` counts from 0: the second note has `at` 1 and
      // goes to frame 2. This relies on the new session being empty and on each shot adding one
      // frame.
      for (const [at, note] of notes.entries()) {
        await shoot();
        await gate.ask('capture-frame-annotate', at + 1, note);
      }
    },
    notes: async () => (await gate.ask('capture-status')).frames.map((frame) => frame.annotation),
  };
}
