// Global shortcuts on X11. A grabbed key reaches no other program.

import type { Server, XEvent } from 'x11';
import { type Modifier, parseAccelerator } from '../../shared/accelerator.ts';
import { calledBack } from '../../shared/called-back.ts';
import type { Hotkeys } from '../desktop.ts';
import { apart } from '../emitter.ts';
import { connectToX11 } from '../system/x11-server.ts';

const MASKS: Record<Modifier, number> = { Shift: 1, Control: 4, Alt: 8, Meta: 64 };
/**
 * An event's state is cut down to these bits before comparing, so a lock cannot spoil a match: 6 &
 * 77 is 4, plain Control.
 */
const ALL_MODIFIERS = 1 | 4 | 8 | 64;
/** To the server a key with CapsLock or NumLock on is another key. */
const LOCKS = [0, 2, 16, 18];

const KEYSYMS = new Map([
  ...Object.entries({ space: 0x20, plus: 0x2b, backspace: 0xff08, tab: 0xff09, return: 0xff0d, enter: 0xff0d }),
  ...Object.entries({
    esc: 0xff1b,
    escape: 0xff1b,
    home: 0xff50,
    left: 0xff51,
    up: 0xff52,
    right: 0xff53,
    down: 0xff54,
  }),
  ...Object.entries({
    pageup: 0xff55,
    pagedown: 0xff56,
    end: 0xff57,
    printscreen: 0xff61,
    insert: 0xff63,
    delete: 0xffff,
  }),
  ...Object.entries({ nummult: 0xffaa, numadd: 0xffab, numsub: 0xffad, numdec: 0xff9f, numdiv: 0xffaf }),
  ...Array.from({ length: 10 }, (_, digit) => [`num${digit}`, 0xffb0 + digit] as const),
  ...Array.from({ length: 24 }, (_, at) => [`f${at + 1}`, 0xffbe + at] as const),
]);
/** A sign names the key that has it on an American keyboard, whatever the layout puts there. */
const SIGN_KEYCODES = new Map(
  Object.entries({
    '-': 20,
    '=': 21,
    '[': 34,
    ']': 35,
    ';': 47,
    "'": 48,
    '`': 49,
    '\\': 51,
    ',': 59,
    '.': 60,
    '/': 61,
  }),
);

interface Grab {
  keycode: number;
  mask: number;
  run(): void;
}

/**
 * Expects the key in lower case. A row's index counts from the server's first keycode: with a
 * first of 8, a match in row 30 gives keycode 38.
 */
async function keycodeOf(
  { client, min_keycode: first, max_keycode: last }: Server,
  key: string,
): Promise<number | null> {
  // A longer name that the table lacks becomes -1, which matches no row and so ends as null.
  const keysym = KEYSYMS.get(key) ?? (key.length === 1 ? key.charCodeAt(0) : -1);
  const rows = await calledBack<number[][]>((done) => client.GetKeyboardMapping(first, last - first + 1, done));
  // The first two of a row belong to the layout in use; the later ones to further layouts.
  const found = [
    rows.findIndex((row) => row.slice(0, 2).includes(keysym)),
    rows.findIndex((row) => row.includes(keysym)),
  ].find((at) => at >= 0);
  return SIGN_KEYCODES.get(key) ?? (found === undefined ? null : first + found);
}

export function createX11Hotkeys(display: string | undefined): Hotkeys {
  // Filled only after the server has granted the grab, so a refused shortcut can never run.
  const grabs = new Map<string, Grab>();
  let connecting: Promise<Server> | undefined;
  let lastRelease = { keycode: 0, time: 0 };

  /** A held key repeats as a release and a press at the very same moment. */
  function hear({ name, keycode, buttons, time }: XEvent): void {
    if (name === 'KeyRelease') lastRelease = { keycode, time };
    // A press within 1 ms of the same key's release is a repeat: released at 5000 and pressed at
    // 5001 is ignored, pressed at 5040 counts.
    if (name !== 'KeyPress' || (keycode === lastRelease.keycode && time - lastRelease.time <= 1)) return;
    // Loops over a copy, since a shortcut's code may register or release others.
    for (const grab of [...grabs.values()]) {
      if (grab.keycode === keycode && grab.mask === (buttons & ALL_MODIFIERS)) apart(grab.run);
    }
  }

  function connected(): Promise<Server> {
    // Keeps the promise and not the server, so that overlapping calls share one connection and one
    // listener.
    connecting ??= connectToX11(display).then((server) => {
      server.client.on('event', hear);
      return server;
    });
    return connecting;
  }

  async function ungrab({ keycode, mask }: Grab): Promise<void> {
    const { client, screen } = await connected();
    await Promise.allSettled(
      LOCKS.map((lock) => calledBack((done) => client.UngrabKey(screen[0].root, keycode, mask | lock, done))),
    );
  }

  /** Another program's hold on a key shows only in the server's answer. */
  async function register(accelerator: string, run: () => void): Promise<boolean> {
    const parsed = parseAccelerator(accelerator, false);
    const server = await connected();
    const keycode = parsed && (await keycodeOf(server, parsed.key.toLowerCase()));
    if (!parsed || !keycode) return false;
    const mask = parsed.mods.reduce((sum, modifier) => sum | MASKS[modifier], 0);
    // The server would not object to a second grab by the same client, so our own duplicates have
    // to be caught here.
    if (grabs.values().some((held) => held.keycode === keycode && held.mask === mask)) return false;

    const { client, screen } = server;
    const grab = { keycode, mask, run };
    // One grab for each lock state: Control+Shift is 5, asked for as 5, 7, 21 and 23. Waiting for
    // all the answers lets a partial refusal be undone completely.
    const answers = await Promise.allSettled(
      LOCKS.map((lock) => calledBack((done) => client.GrabKey(screen[0].root, 0, mask | lock, keycode, 1, 1, done))),
    );
    const isGranted = answers.every(({ status }) => status === 'fulfilled');
    if (isGranted) grabs.set(accelerator, grab);
    else await ungrab(grab);
    return isGranted;
  }

  return {
    register: (accelerator, run) => register(accelerator, run).catch(() => false),
    async release(accelerator) {
      const grab = grabs.get(accelerator);
      // Forgotten before the server is asked, so the shortcut stops running at once.
      grabs.delete(accelerator);
      if (grab) await ungrab(grab);
    },
    releaseAll() {
      grabs.clear();
      // Closing the connection makes the server drop its grabs, so none is undone singly; the next
      // register connects anew.
      connecting?.then(({ client }) => client.terminate()).catch(() => {});
      connecting = undefined;
    },
  };
}
