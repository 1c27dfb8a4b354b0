// The screen and its windows as the X server and the window manager tell them.

import { setTimeout as sleep } from 'node:timers/promises';
import x11, { type CursorImage, type Done, type Server } from 'x11';
import { calledBack } from '../../../shared/called-back.ts';
import type { Box } from '../../../shared/capture.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { intersection } from '../../vision/crop-geometry.ts';
import { inWholeUnits, type Scene, type ScreenSource, scaled } from './screen-source.ts';

/** The browser asks for the keys a moment after its window is back. */
const RETURNING = Object.freeze({ looks: 75, pauseMs: 20, restMs: 250 });
/** What a window says of itself to the window manager: first which of the fields count, then whether it takes keys. */
const WM_HINTS = Object.freeze({ atom: 35, bytes: 36, inputCounts: 1 });
/** To the window manager: the user asked for this, as through a task bar. */
const FROM_A_PAGER = 2;
/**
 * The value by which a window says that it belongs to all desktops. A window that names no desktop
 * is treated alike.
 */
const EVERY_DESKTOP = 0xffffffff;
const NOT_A_PROGRAM = ['_NET_WM_WINDOW_TYPE_DESKTOP', '_NET_WM_WINDOW_TYPE_DOCK'];

/**
 * The screen is one stretch of pixels here, so the primary display's scale serves for all
 * displays, in both directions.
 */
const scaleOf = ({ displays }: Scene) => displays[0]?.scaleFactor ?? 1;

function windowManager({ client, screen: [{ root }] }: Server) {
  const atom = (name: string) => calledBack<number>((done) => client.InternAtom(false, name, done));

  // Takes a value of any type, up to 4096 units of four bytes. A property that the window lacks
  // comes back empty rather than as an error; a window that has closed makes this reject.
  async function property(window: number, name: string): Promise<Buffer> {
    const id = await atom(name);
    return (await calledBack<{ data: Buffer }>((done) => client.GetProperty(0, window, id, 0, 0, 4096, done))).data;
  }

  // An empty property gives an empty list, which is why callers take the first entry with a
  // default.
  async function numbers(window: number, name: string): Promise<number[]> {
    const data = await property(window, name);
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(at * 4));
  }

  async function holdsAny(window: number, name: string, wanted: string[]): Promise<boolean> {
    const [held, atoms] = await Promise.all([numbers(window, name), Promise.all(wanted.map(atom))]);
    return held.some((value) => atoms.includes(value));
  }

  /** Minimised windows and those of other desktops stay in the manager's list. */
  async function isShown(window: number): Promise<boolean> {
    // A manager that publishes no current desktop counts as being on desktop 0.
    const [[current = 0], [desktop = EVERY_DESKTOP], isHidden, isNoProgram] = await Promise.all([
      numbers(root, '_NET_CURRENT_DESKTOP'),
      numbers(window, '_NET_WM_DESKTOP'),
      holdsAny(window, '_NET_WM_STATE', ['_NET_WM_STATE_HIDDEN']),
      holdsAny(window, '_NET_WM_WINDOW_TYPE', NOT_A_PROGRAM),
    ]);
    return !isHidden && !isNoProgram && (desktop === current || desktop === EVERY_DESKTOP);
  }

  /** With the manager's frame around it, and without a shadow that the program draws itself. */
  async function boundsOf(window: number): Promise<Box> {
    // A window's own geometry is relative to its parent, which may be the manager's frame, so its
    // corner is translated to the root's coordinates.
    const [{ width, height }, { destX, destY }, frame, shadow] = await Promise.all([
      calledBack<{ width: number; height: number }>((done) => client.GetGeometry(window, done)),
      calledBack<{ destX: number; destY: number }>((done) => client.TranslateCoordinates(window, root, 0, 0, done)),
      numbers(window, '_NET_FRAME_EXTENTS'),
      numbers(window, '_GTK_FRAME_EXTENTS'),
    ]);
    // Both properties list left, right, top, bottom. A frame adds to the window and a shadow takes
    // away: a title bar of 30 above a window at y 130 and 600 high gives y 100 and height 630,
    // while a shadow of 20 on the left moves x inwards by 20.
    const [left = 0, right = 0, top = 0, bottom = 0] = [0, 1, 2, 3].map(
      (side) => (frame[side] ?? 0) - (shadow[side] ?? 0),
    );
    return { x: destX - left, y: destY - top, width: width + left + right, height: height + top + bottom };
  }

  // The newer property is UTF-8 and goes first; the older one is read only when that is missing or
  // empty.
  async function titleOf(window: number): Promise<string> {
    return (
      (await property(window, '_NET_WM_NAME')).toString() || (await property(window, 'WM_NAME')).toString('latin1')
    );
  }

  // The property holds two names, each ended by a zero byte, and the second is the class:
  // 'mail\0Mail\0' gives 'Mail'. Without the property the answer is ''.
  const appOf = async (window: number) => (await property(window, 'WM_CLASS')).toString('latin1').split('\0')[1] ?? '';

  return {
    // 0 stands for no active window, as no window has that number.
    activeId: async () => (await numbers(root, '_NET_ACTIVE_WINDOW'))[0] ?? 0,
    async activate(window: number): Promise<void> {
      const type = await atom('_NET_ACTIVE_WINDOW');
      await calledBack((done) => client.SendClientMessage(root, window, type, 32, [FROM_A_PAGER, 0, 0], done));
    },
    /** Everybody may change it, and the manager listens. One of them may have closed meanwhile. */
    async takeKeys(windows: number[], takes: boolean): Promise<void> {
      const change = async (window: number) => {
        // Starts from zeros, so a window without hints can be given them, and copies what is
        // there, so that the other fields survive the change.
        const hints = Buffer.alloc(WM_HINTS.bytes);
        (await property(window, 'WM_HINTS')).copy(hints);
        // Without this flag the manager would ignore the field written next.
        hints.writeUInt32LE(hints.readUInt32LE(0) | WM_HINTS.inputCounts, 0);
        hints.writeUInt32LE(takes ? 1 : 0, 4);
        client.ChangeProperty(0, window, WM_HINTS.atom, WM_HINTS.atom, 32, hints);
      };
      await Promise.allSettled(windows.map(change));
    },
    windowsOf: async (app: string): Promise<number[]> => {
      const all = await numbers(root, '_NET_CLIENT_LIST');
      // A window that closes while it is asked gets an empty class instead of failing the whole
      // list.
      const apps = await Promise.all(all.map((window) => appOf(window).catch(() => '')));
      return all.filter((_, at) => apps[at] === app);
    },
    isAnyShown: async (windows: number[]): Promise<boolean> =>
      (await Promise.all(windows.map((window) => isShown(window).catch(() => false)))).some(Boolean),
    /** From front to back. One that closes while it is being asked about is left out. */
    async shownWindows() {
      const describe = async (id: number) => {
        const [shown, app, title, bounds] = await Promise.all([isShown(id), appOf(id), titleOf(id), boundsOf(id)]);
        return shown ? [{ id, app, title, bounds }] : [];
      };
      // The manager lists from bottom to top, hence the reversal.
      const stack = await numbers(root, '_NET_CLIENT_LIST_STACKING');
      return (await Promise.all(stack.reverse().map((id) => describe(id).catch(() => [])))).flat();
    },
  };
}

/**
 * Turns four bytes a pixel, blue first, into three, red first: 10, 20, 30, 0 becomes 30, 20, 10.
 * The loop fills the whole buffer, so it need not be cleared beforehand.
 */
function toRgb(bgrx: Buffer, pixels: number): Buffer {
  const rgb = Buffer.allocUnsafe(pixels * 3);
  for (let from = 0, to = 0; to < rgb.length; from += 4, to += 3) {
    rgb[to] = bgrx[from + 2] ?? 0;
    rgb[to + 1] = bgrx[from + 1] ?? 0;
    rgb[to + 2] = bgrx[from] ?? 0;
  }
  return rgb;
}

/** The server's picture of the screen has no pointer in it. */
function drawPointer(rgb: Buffer, area: Box, { x, y, width, height, xhot, yhot, cursorImage }: CursorImage): void {
  for (let pixel = 0; pixel < width * height; pixel++) {
    // The pointer's place is that of its hot spot, so the image's corner lies `xhot` to the left
    // of it and `yhot` above. Taking off the area's corner makes the place relative to the
    // picture.
    const column = x - xhot + (pixel % width) - area.x;
    const row = y - yhot + Math.floor(pixel / width) - area.y;
    // A pointer may hang over the edge. Without this check, column -1 would be painted at the end
    // of the row above.
    if (column < 0 || row < 0 || column >= area.width || row >= area.height) continue;
    const showsThrough = 1 - cursorImage.readUInt8(pixel * 4 + 3) / 255;
    for (let colour = 0, at = (row * area.width + column) * 3; colour < 3; colour++, at++) {
      // The pointer's colours are already multiplied by their alpha, so only what lies beneath is
      // weakened. Alpha 128 with colour 100 over 200 gives 100 + 200 * 127 / 255, which is stored
      // as 199. The image has blue first, so its bytes are read backwards.
      rgb[at] = Math.min(255, cursorImage.readUInt8(pixel * 4 + 2 - colour) + rgb.readUInt8(at) * showsThrough);
    }
  }
}

/**
 * Opens one connection, which all commands of the source share.
 */
export async function openX11Source(): Promise<ScreenSource> {
  const server = await calledBack<Server>((done) => x11.createClient({ shm: false }, done));
  const { client } = server;
  const { root } = server.screen[0];
  const manager = windowManager(server);
  // Asked for once and not waited for here. Where the extension is missing this becomes null, and
  // screenshots are taken without the pointer.
  const fixes = calledBack<{ GetCursorImage(done: Done<CursorImage>): void }>((done) =>
    client.require('fixes', done),
  ).catch(() => null);
  const pointerImage = async () => {
    const extension = await fixes;
    return extension && calledBack<CursorImage>(extension.GetCursorImage).catch(() => null);
  };

  return {
    async survey(scene) {
      const [all, active] = await Promise.all([manager.shownWindows(), manager.activeId()]);
      const others = all.filter(({ app }) => app !== scene.own.name);
      // Places go from pixels to logical units: at scale 2, x 200 becomes 100. The active window
      // is named only if it is among the others shown, so it is null while one of ours has the
      // keys.
      return {
        windows: others.map(({ bounds, ...window }) => ({ ...window, ...scaled(bounds, 1 / scaleOf(scene)) })),
        ownShown: all.length - others.length,
        activeId: others.some(({ id }) => id === active) ? active : null,
      };
    },

    async grab(scene, display, withPointer) {
      // Asked at each grab, so that a changed screen size is taken into account.
      const whole = await calledBack<{ width: number; height: number }>((done) => client.GetGeometry(root, done));
      // Clipped to the screen, because the server refuses an image that reaches beyond it. Whole
      // numbers are also needed for the row and column arithmetic of the pointer.
      const area = intersection(inWholeUnits(scaled(display.bounds, scaleOf(scene))), { ...whole, x: 0, y: 0 });
      if (!area) throw new Error('the display is not on the screen');
      const { x, y, width, height } = area;
      // The image and the pointer are asked for together, so that they belong to nearly the same
      // moment.
      const [{ depth, data }, pointer, sharp] = await Promise.all([
        calledBack<{ depth: number; data: Buffer }>((done) =>
          client.GetImage(2, root, x, y, width, height, 0xffffffff, done),
        ),
        withPointer && pointerImage(),
        loadSharp(),
      ]);
      // `toRgb` counts on four bytes a pixel, which screens of these depths deliver.
      if (depth !== 24 && depth !== 32) throw new Error(`a screen of depth ${depth} cannot be read`);
      const rgb = toRgb(data, width * height);
      if (pointer) drawPointer(rgb, area, pointer);
      return sharp(rgb, { raw: { width, height, channels: 3 } });
    },

    async refuseFocus({ own }) {
      // Has to be done before our window is shown, and lasts until `takeKeys` is called with true.
      await manager.takeKeys(await manager.windowsOf(own.name), false);
    },

    async giveFocusBack({ own }, windowId) {
      const ours = await manager.windowsOf(own.name);
      // Gives up after 75 looks with pauses of 20 ms, about 1.5 seconds and the time of the
      // questions, so a window that never returns cannot hold the command for good.
      for (let look = 0; look < RETURNING.looks && !(await manager.isAnyShown(ours)); look++) {
        await sleep(RETURNING.pauseMs);
      }
      // The hints change back only after this rest; sooner, our window could still be given the
      // keys it asks for on its return.
      await sleep(RETURNING.restMs);
      await manager.takeKeys(ours, true);
      // Ours has come back on top, where the next click would meet it; and not every manager heeds a window that wants
      // no keys. Whoever has gone on to a third window stays there.
      if ([windowId, ...ours].includes(await manager.activeId())) await manager.activate(windowId);
    },
  };
}
