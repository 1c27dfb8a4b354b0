// Lets the user pick a window, an area or the whole display. Our windows can't be transparent, so the overlay is a
// full-screen window that shows a picture of the screen.

import type { Display, Windows } from '../../../desktop/desktop.ts';
import type { Box, CaptureMode } from '../../../shared/capture.ts';
import type { OverlayQuestion } from '../../../shared/capture-overlay.ts';
import type { Clock } from '../../../shared/clock.ts';
import { fieldsOf, integerOrNull, parseJson } from '../../../shared/plain.ts';
import { APP_ORIGIN, APP_SCHEME } from '../../shell/pages/app-scheme.ts';
import { readBox } from '../../vision/crop-geometry.ts';
import type { VisibleWindow } from '../grabber/screen-source.ts';

const TIMES = Object.freeze({ lookMs: 25, longestMs: 60_000 });

export interface OverlayScene {
  mode: CaptureMode;
  display: Display;
  windows: VisibleWindow[];
  /** The file of the display's picture. The window opens while it is being written. */
  backdrop: Promise<string>;
  isWanted(): boolean;
}

/** On the screen. A click has no size. */
export interface Picked {
  area: Box;
  window?: VisibleWindow;
}

/** Null when the user cancels, closes it, or does nothing for a minute. */
export async function createCaptureOverlay(
  { windows, clock }: { windows: Pick<Windows, 'open'>; clock: Clock },
  scene: OverlayScene,
): Promise<Picked | null> {
  const { x, y, width, height } = scene.display.bounds;
  const overlay = windows.open({
    at: { x, y },
    width,
    height,
    fullScreen: true,
    background: '#1A1A18',
    scheme: APP_SCHEME.name,
    page: {},
  });
  overlay.page.on('navigationAsked', (ask) => ask.stop());
  const until = clock.elapsed() + TIMES.longestMs;
  try {
    const boxes = scene.windows.map((window) => ({
      x: window.x - x,
      y: window.y - y,
      width: window.width,
      height: window.height,
    }));
    const question: OverlayQuestion = {
      mode: scene.mode,
      backdrop: await scene.backdrop,
      width,
      height,
      windows: boxes,
    };
    await overlay.page.load(`${APP_ORIGIN}/capture-overlay/index.html#${encodeURIComponent(JSON.stringify(question))}`);
    overlay.focus();

    while (!overlay.destroyed && scene.isWanted() && clock.elapsed() < until) {
      const answer = parseJson(overlay.page.title);
      const box = readBox(answer);
      if (answer === 'cancel') break;
      if (box)
        return {
          area: { ...box, x: box.x + x, y: box.y + y },
          window: scene.windows[integerOrNull(fieldsOf(answer).window) ?? -1],
        };
      await clock.sleep(TIMES.lookMs);
    }
    return null;
  } catch (error) {
    if (overlay.destroyed) return null;
    throw error;
  } finally {
    overlay.destroy();
  }
}
