// Displays, the pointer and the system's theme. Displays are asked for synchronously, so they are the browser's
// last answer, which is renewed every few seconds.

import type { Protocol } from 'devtools-protocol';
import type { Session } from '../browser/devtools.ts';
import type { Display, Point, Rect, ScreenAccess, Screens } from '../desktop.ts';
import type { Input } from '../hotkeys/input.ts';
import type { Tool } from './tool.ts';

export interface ScreensHost extends Screens {
  /**
   * Settles after the first answer or failure, and does not reject when the browser fails.
   */
  follow(browser: Session): Promise<void>;
}

const RENEW_MS = 3000;
/**
 * Stands in until a browser has answered.
 */
const ASSUMED: Rect = { x: 0, y: 0, width: 1920, height: 1080 };

export function createScreens(deps: {
  access: ScreenAccess;
  input: Input;
  platform: NodeJS.Platform;
  tool: Tool;
}): ScreensHost {
  let primary: Display = { id: 0, bounds: ASSUMED, workArea: ASSUMED, size: { width: 1920, height: 1080 } };
  let all = [primary];

  async function renew(browser: Session): Promise<void> {
    const { screenInfos } = await browser.send('Emulation.getScreenInfos');
    const displays = screenInfos.map(toDisplay);
    // Without a primary screen `findIndex` gives -1, which selects nothing, so the first display
    // is taken; an empty answer keeps the earlier primary.
    primary = displays[screenInfos.findIndex((screen) => screen.isPrimary)] ?? displays[0] ?? primary;
    all = displays.length > 0 ? displays : [primary];
  }

  return {
    // The next question is timed only after an answer, so questions never overlap, and the first
    // failure ends the chain. `unref` lets the process exit while a timer is waiting.
    async follow(browser) {
      // A browser that is too old for the question, or has ended, leaves us with what we have.
      const again = () => void setTimeout(() => renew(browser).then(again, () => {}), RENEW_MS).unref();
      await renew(browser).then(again, () => {});
    },
    access: deps.access,
    // A copy, so that a caller who sorts or empties the list does not change ours.
    all: () => [...all],
    primary: () => primary,
    // The sort is stable: of two equally near displays, the earlier one wins.
    nearest: (point) => all.toSorted((a, b) => distance(point, a.bounds) - distance(point, b.bounds))[0] ?? primary,
    // When the input cannot tell, the answer is the middle of the primary display, 960,540 for the
    // assumed one.
    async pointer() {
      const { bounds, scaleFactor = 1 } = primary;
      return (
        (await deps.input.pointer(scaleFactor)) ?? { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2 }
      );
    },
    darkColours: () => prefersDark(deps.platform, deps.tool),
  };
}

function toDisplay(screen: Protocol.Emulation.ScreenInfo): Display {
  const size = { width: screen.width, height: screen.height };
  return {
    id: Number(screen.id),
    size,
    bounds: { x: screen.left, y: screen.top, ...size },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    scaleFactor: screen.devicePixelRatio,
  };
}

function distance({ x, y }: Point, area: Rect): number {
  // Zero within the area, otherwise the pixels beyond its edge. With `from` 0 and `length` 1920
  // the last pixel is 1919, so 1920 is 1 outside and belongs to a neighbour that starts there.
  const outside = (at: number, from: number, length: number) => Math.max(from - at, at - (from + length - 1), 0);
  return Math.hypot(outside(x, area.x, area.width), outside(y, area.y, area.height));
}

/**
 * A tool that fails counts as light on each platform. macOS has no such setting in light mode, so
 * null is the usual answer there.
 */
function prefersDark(platform: NodeJS.Platform, tool: Tool): boolean {
  if (platform === 'darwin') return tool('defaults', 'read', '-g', 'AppleInterfaceStyle') === 'Dark';
  if (platform === 'win32') {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize';
    // The value is the last thing that `reg` prints, and the tool has already trimmed the line
    // end.
    return tool('reg', 'query', key, '/v', 'AppsUseLightTheme')?.endsWith('0x0') ?? false;
  }
  // `gsettings` prints strings with their single quotes, so these are part of the comparison.
  return tool('gsettings', 'get', 'org.gnome.desktop.interface', 'color-scheme') === "'prefer-dark'";
}
