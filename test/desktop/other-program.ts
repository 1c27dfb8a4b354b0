// Another program on a virtual screen: plain coloured windows without a frame, which note the keys that reach them.

import { onTestFinished, vi } from 'vitest';
import { connectToX11 } from '../../src/desktop/system/x11-server.ts';
import { calledBack } from '../../src/shared/called-back.ts';
import type { Box } from '../../src/shared/capture.ts';
import type { VirtualScreen } from './virtual-screen.ts';

/**
 * Adds the calls used below to the package's own `Client` type by declaration merging.
 */
declare module 'x11' {
  interface Client {
    AllocID(): number;
    CreateWindow(id: number, parent: number, ...placeAndLook: [...number[], object]): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, format: 8 | 32, data: Buffer): void;
    MapWindow(window: number): void;
  }
}

const KEY_PRESSES = 1;
/**
 * The flags in `WM_SIZE_HINTS` for a position (1) and a size (2) chosen by the user, so that the
 * window manager keeps to them.
 */
const PLACED_BY_THE_USER = 3;

/**
 * Must be called inside a test, since the connection is closed when that test finishes.
 * `keysHeard` goes on growing as keys reach the windows, and holds key codes, not characters.
 */
export async function startOtherProgram(screen: VirtualScreen) {
  const { client, screen: screens } = await connectToX11(screen.display);
  const keysHeard: number[] = [];
  client.on('event', ({ name, keycode }) => name === 'KeyPress' && keysHeard.push(keycode));
  onTestFinished(() => client.terminate());

  const atom = (name: string) => calledBack<number>((done) => client.InternAtom(false, name, done));
  // Text goes out as single bytes and numbers as 32-bit values. Names must first be turned into
  // atoms by the server, which is why this has to be awaited.
  async function set(window: number, name: string, type: string, value: string | number[]) {
    const data = typeof value === 'string' ? Buffer.from(value) : Buffer.from(Uint32Array.from(value).buffer);
    client.ChangeProperty(0, window, await atom(name), await atom(type), typeof value === 'string' ? 8 : 32, data);
  }

  return {
    keysHeard,
    /** In real pixels. Answers the window's id once it has the keys. */
    async open(app: string, title: string, backgroundPixel: number, { x, y, width, height }: Box): Promise<number> {
      const id = client.AllocID();
      client.CreateWindow(id, screens[0].root, x, y, width, height, 0, 0, 0, 0, {
        backgroundPixel,
        eventMask: KEY_PRESSES,
      });
      await set(id, 'WM_CLASS', 'STRING', `${app}\0${app}\0`);
      await set(id, '_NET_WM_NAME', 'UTF8_STRING', title);
      await set(id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [2, 0, 0, 0, 0]);
      await set(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
        PLACED_BY_THE_USER,
        x,
        y,
        width,
        height,
        ...Array(13).fill(0),
      ]);
      // Shown only after its properties are set, so that the window manager finds them when it
      // places and frames the window.
      client.MapWindow(id);
      await vi.waitUntil(async () => (await activeWindow(screen)) === id);
      return id;
    },
  };
}

/**
 * Answers 0 when xdotool fails, for instance while no window is active, so a caller can go on
 * polling.
 */
export const activeWindow = (screen: VirtualScreen): Promise<number> =>
  screen.run('xdotool', 'getactivewindow').then(Number, () => 0);
