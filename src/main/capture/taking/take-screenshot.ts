// Takes one frame of a session: grabs the display under the pointer, cuts out what was meant, and files it.

import { rm } from 'node:fs/promises';
import type { Desktop, Display, Point } from '../../../desktop/desktop.ts';
import type { CaptureFrameEvent, CaptureMode } from '../../../shared/capture.ts';
import type { Clock } from '../../../shared/clock.ts';
import type { Preferences } from '../../../shared/preferences.ts';
import type { SendEvent } from '../../gate/handle.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import { contains } from '../../vision/crop-geometry.ts';
import type { Shot } from '../grabber/commands.ts';
import type { Grabber } from '../grabber/grabber.ts';
import type { VisibleWindow } from '../grabber/screen-source.ts';
import type { PictureFolder, ShotFiles } from '../session/picture-folder.ts';
import type { SessionStore } from '../session/session-store.ts';
import { aimAtWindow, type CaptureAim, describeFrame } from './frame-record.ts';
import { createCaptureOverlay } from './overlay.ts';

/**
 * Read and write for the owner of the file, nothing for group or others. All three kinds of file a
 * shot can write get it: backdrop, preview and image.
 */
const OWNER_ONLY = Object.freeze({ mode: 0o600 });

export interface ScreenshotDeps {
  desktop: Pick<Desktop, 'screens' | 'windows'>;
  grabber: Pick<Grabber, 'ask'>;
  store: SessionStore;
  folder: PictureFolder;
  preferences(): Preferences;
  send: SendEvent;
  clock: Clock;
  log: LogLine;
}

export interface Wish {
  mode: CaptureMode;
  /** The user picks on the overlay; otherwise it is what lies under the pointer. An area is always picked. */
  interactive: boolean;
  /** The session that ran when the key was pressed: the frame lands in that one or nowhere. */
  sessionId: string | undefined;
}

interface Screen {
  display: Display;
  pointer: Point;
  windows: VisibleWindow[];
}

/**
 * Finds what a shot is of. Windows are searched in list order, so the first that contains the
 * pointer wins. In window mode no hit leaves the whole display. In fullscreen mode no hit falls
 * back to the first window of the list, and in selection mode that first window is taken straight
 * away, since the area is not known here.
 */
function aimAt(mode: CaptureMode, { display, pointer, windows }: Screen): CaptureAim {
  const under = windows.find((window) => contains(window, pointer));
  if (mode === 'window') return aimAtWindow(display, pointer, under);
  return { mode, display, pointer, area: display.bounds, window: (mode === 'fullscreen' && under) || windows[0] };
}

export function createScreenshots(deps: ScreenshotDeps) {
  const { desktop, grabber, store, folder, clock, log } = deps;

  // Compares the id as well as the flag: a session started meanwhile is active too, but is not the
  // one the key was pressed for.
  function isWanted({ sessionId }: Wish): boolean {
    const { active, session_id } = store.read();
    return active && session_id === sessionId;
  }

  /**
   * A frame that knows nothing of its window is better than none. But a window that was not looked for is not missing:
   * whoever wants it alone gets no whole screen in its place.
   */
  async function lookAtScreen(mode: CaptureMode): Promise<Screen> {
    const seen = await desktop.screens.pointer();
    // Both questions run together, and one failure fails both. Outside window mode the shot then
    // goes on with the pointer as first seen and an empty window list, so the frame carries no app
    // name, title or bounds.
    const [pointer, survey] = await Promise.all([grabber.ask('locate', seen), grabber.ask('survey')]).catch((error) => {
      if (mode === 'window') throw error;
      return [seen, null] as const;
    });
    // The display is chosen from the same pointer that is handed on, so the two always belong
    // together.
    return { pointer, display: desktop.screens.nearest(pointer), windows: survey?.windows ?? [] };
  }

  async function pickOnOverlay(wish: Wish, screen: Screen, files: ShotFiles): Promise<CaptureAim | null> {
    const { mode } = wish;
    // Started without waiting, so that the overlay can open while the file is written. The picture
    // itself was grabbed before, when no overlay covered the display.
    const backdrop = grabber.ask('backdrop').then(async (bytes) => {
      await writeFileSafely(files.backdrop, bytes, OWNER_ONLY);
      return files.backdrop;
    });
    const scene = { ...screen, mode, backdrop, isWanted: () => isWanted(wish) };
    // The write must have settled before the file is removed, or a late write would put it back
    // after a quick cancel. Its error is swallowed here only because the overlay awaits the same
    // promise and fails with it.
    const picked = await createCaptureOverlay({ windows: desktop.windows, clock }, scene).finally(async () => {
      await backdrop.catch(() => {});
      await rm(files.backdrop, { force: true });
    });
    if (!picked) return null;
    // The corner of the pick stands in for the pointer. For a click, which has no size, that is
    // the very point clicked.
    const pointer = { x: picked.area.x, y: picked.area.y };
    if (mode === 'window') return aimAtWindow(screen.display, pointer, picked.window);
    const aim = aimAt(mode, { ...screen, pointer });
    if (mode === 'fullscreen') return aim;
    // An area belongs to the window under its middle, as its corner may lie on a neighbour. A pick
    // at 100, 200 of 300 by 100 has its middle at 250, 250. With no window there, the first of the
    // list stays.
    const middle = { x: pointer.x + picked.area.width / 2, y: pointer.y + picked.area.height / 2 };
    return {
      ...aim,
      area: picked.area,
      window: screen.windows.find((window) => contains(window, middle)) ?? aim.window,
    };
  }

  async function shoot(wish: Wish, files: ShotFiles): Promise<{ aim: CaptureAim; shot: Shot } | null> {
    const screen = await lookAtScreen(wish.mode);
    // Here the helper's own selection replaces grab, overlay and cut. The picked area does not
    // come back with the shot, so the aim keeps the bounds of the whole display; no crop hint is
    // made from it in selection mode. An empty answer ends the shot with null.
    if (wish.mode === 'selection' && desktop.screens.access === 'darwin') {
      const shot = await grabber.ask('select');
      return shot && { shot, aim: aimAt(wish.mode, screen) };
    }
    const picks = wish.interactive || wish.mode === 'selection';
    // Before a pick the pointer rests wherever our own button was, which would only mislead.
    await grabber.ask('grab', screen.display, !picks);
    const aim = picks ? await pickOnOverlay(wish, screen, files) : aimAt(wish.mode, screen);
    // A cancelled pick gives a null aim, and then nothing is cut.
    return aim && { aim, shot: await grabber.ask('cut', aim.area) };
  }

  async function take(wish: Wish, files: ShotFiles): Promise<CaptureFrameEvent | null> {
    const taken = await shoot(wish, files);
    if (!taken) return null;
    const { png, preview } = taken.shot;
    // Both files are written at once. A preview that can't be written costs only itself: its path
    // becomes null and the frame is still recorded.
    const previewing =
      preview &&
      writeFileSafely(files.preview, preview, OWNER_ONLY).then(
        () => files.preview,
        () => null,
      );
    // Waits for the preview even when the image fails, so that no write is still running when the
    // error leaves this method.
    await writeFileSafely(files.image, png, OWNER_ONLY).finally(() => previewing);

    // A preference that was never set counts as on; only an explicit false turns the framing off.
    const described = describeFrame(taken.aim, deps.preferences().fullscreenAutoCrop !== false);
    const filed = {
      image_path: files.image,
      preview_path: await previewing,
      captured_at: new Date(clock.now()).toISOString(),
    };
    // The session is checked again at the moment of recording, because it may have ended during
    // the pick or the writes. The files are complete by then, so a recorded frame never points at
    // a half-written picture.
    const index = store.commitCaptureFrame({ ...described, ...filed }, wish.sessionId);
    if (index === null) {
      log('frame not recorded — the session ended while it was being captured');
      return null;
    }
    // The window title is stored with the frame but kept out of the log; the app name and the
    // positions do go in.
    const { window_title, ...loggable } = described;
    log(`frameEntry saved: ${JSON.stringify({ index, ...loggable })}`);
    const { capture_mode, crop_hint = null, app_name = '' } = described;
    // The new frame is the last one, so its index, counted from 1, is also the number of frames.
    const event = { ...filed, index, frame_count: index, capture_mode, crop_hint, app_name };
    deps.send('capture-frame', event);
    return event;
  }

  /** Null when nothing was recorded, and then no file is left. */
  return function takeScreenshot(wish: Wish): Promise<CaptureFrameEvent | null> {
    // An error matters only while its session still runs. Once that has stopped or been replaced,
    // a failed shot is answered with null, like one that was cancelled.
    return folder
      .withNewShot((files) => take(wish, files))
      .catch((error) => (isWanted(wish) ? Promise.reject(error) : null));
  };
}
