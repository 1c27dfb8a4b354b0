// Global shortcuts and the pointer on macOS and Windows, through a hook that hears all input. It only listens: a key
// still reaches the program in front, and nothing tells that another program uses it too.

import { parseAccelerator } from '../../shared/accelerator.ts';
import type { Hotkeys, Point } from '../desktop.ts';
import { apart } from '../emitter.ts';

type KeyEvent = { keycode: number } & Record<'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey', boolean>;

/** What we use of the library. */
export interface InputHook {
  UiohookKey: Record<string, number>;
  uIOhook: {
    on(event: 'keydown', run: (event: KeyEvent) => void): unknown;
    on(event: 'keyup', run: (event: KeyEvent) => void): unknown;
    on(event: 'mousemove', run: (event: Point) => void): unknown;
    removeAllListeners(): unknown;
    start(): void;
    stop(): void;
  };
}

/** Where the library's name for a key is not ours. */
const THEIR_NAMES = new Map([
  ...Object.entries({
    return: 'enter',
    esc: 'escape',
    up: 'arrowup',
    down: 'arrowdown',
    left: 'arrowleft',
    right: 'arrowright',
  }),
  ...Object.entries({
    '-': 'minus',
    '=': 'equal',
    plus: 'equal',
    '[': 'bracketleft',
    ']': 'bracketright',
    '\\': 'backslash',
  }),
  ...Object.entries({ ';': 'semicolon', "'": 'quote', ',': 'comma', '.': 'period', '/': 'slash', '`': 'backquote' }),
  ...Object.entries({ numadd: 'numpadadd', numsub: 'numpadsubtract', nummult: 'numpadmultiply' }),
  ...Object.entries({ numdiv: 'numpaddivide', numdec: 'numpaddecimal' }),
]);

const chordOf = (keycode: number, ...held: boolean[]) => [keycode, ...held].join();

export function createHookedKeys(isMac: boolean, load: () => Promise<InputHook> = () => import('uiohook-napi')) {
  const shortcuts = new Map<string, { chord: string; run(): void }>();
  let started: Promise<InputHook> | undefined;
  let pointer: Point | null = null;
  /** The key that is down, whose repeats are no new presses. */
  let heldKey: number | null = null;

  function onKeyDown({ keycode, ctrlKey, altKey, shiftKey, metaKey }: KeyEvent): void {
    if (keycode === heldKey) return;
    heldKey = keycode;
    const pressed = chordOf(keycode, ctrlKey, altKey, shiftKey, metaKey);
    for (const { chord, run } of [...shortcuts.values()]) if (chord === pressed) apart(run);
  }

  async function start(): Promise<InputHook> {
    const hook = await load();
    hook.uIOhook.start();
    hook.uIOhook.on('keydown', onKeyDown);
    hook.uIOhook.on('keyup', () => {
      heldKey = null;
    });
    hook.uIOhook.on('mousemove', ({ x, y }) => {
      pointer = { x, y };
    });
    return hook;
  }

  const hotkeys: Hotkeys = {
    async register(accelerator, run) {
      started ??= start();
      const hook = await started.catch(() => null);
      // macOS refuses until the user has granted it; the next shortcut tries again.
      if (!hook) started = undefined;
      const { mods = [], key = '' } = parseAccelerator(accelerator, isMac) ?? {};
      const name = THEIR_NAMES.get(key.toLowerCase()) ?? key.toLowerCase().replace(/^num(?=\d$)/, 'numpad');
      const [, keycode] = Object.entries(hook?.UiohookKey ?? {}).find(([known]) => known.toLowerCase() === name) ?? [];
      if (keycode === undefined) return false;
      const chord = chordOf(
        keycode,
        mods.includes('Control'),
        mods.includes('Alt'),
        mods.includes('Shift'),
        mods.includes('Meta'),
      );
      if (shortcuts.values().some((held) => held.chord === chord)) return false;
      shortcuts.set(accelerator, { chord, run });
      return true;
    },
    release: async (accelerator) => void shortcuts.delete(accelerator),
    releaseAll() {
      shortcuts.clear();
      const stop = ({ uIOhook }: InputHook) => {
        uIOhook.removeAllListeners();
        uIOhook.stop();
      };
      started?.then(stop).catch(() => {});
      started = undefined;
    },
  };

  return { hotkeys, lastPointer: () => pointer };
}
