// The keys and the pointer while another program is in front, in whichever way this system gives them.

import { calledBack } from '../../shared/called-back.ts';
import type { Hotkeys, Point, ScreenAccess } from '../desktop.ts';
import { connectToX11 } from '../system/x11-server.ts';
import { createHookedKeys } from './hooked-keys.ts';
import { createX11Hotkeys } from './x11-keys.ts';

export interface Input {
  hotkeys: Hotkeys;
  /** In logical units; null when it is not known. */
  pointer(scaleFactor: number): Promise<Point | null>;
}

const NO_HOTKEYS: Hotkeys = { register: async () => false, release: async () => {}, releaseAll() {} };

const scaledDown = (point: Point | null, by: number) =>
  point && { x: Math.round(point.x / by), y: Math.round(point.y / by) };

async function x11Pointer(display: string): Promise<Point> {
  const { client, screen } = await connectToX11(display);
  const asking = calledBack<{ rootX: number; rootY: number }>((done) => client.QueryPointer(screen[0].root, done));
  const { rootX: x, rootY: y } = await asking.finally(() => client.terminate());
  return { x, y };
}

export function createInput(access: ScreenAccess, { DISPLAY }: NodeJS.ProcessEnv): Input {
  if (access === 'darwin' || access === 'win32') {
    const { hotkeys, lastPointer } = createHookedKeys(access === 'darwin');
    // macOS counts in logical units already.
    return {
      hotkeys,
      pointer: async (scaleFactor) => scaledDown(lastPointer(), access === 'darwin' ? 1 : scaleFactor),
    };
  }
  return {
    hotkeys: access === 'x11' ? createX11Hotkeys(DISPLAY) : NO_HOTKEYS,
    pointer: async (scaleFactor) =>
      scaledDown(DISPLAY ? await x11Pointer(DISPLAY).catch(() => null) : null, scaleFactor),
  };
}
