// Displays, the pointer and the system's theme. Displays are asked for synchronously, so they are the browser's
// last answer, which is renewed every few seconds.

/// <reference path="./x11.d.ts" />
import type { Protocol } from 'devtools-protocol';
import type { Session } from '../browser/devtools.ts';
import type { Display, Point, Rect, Screens } from '../desktop.ts';
import type { Tool } from './tool.ts';

export interface ScreensHost extends Screens {
  follow(browser: Session): Promise<void>;
}

const RENEW_MS = 3000;
const ASSUMED: Rect = { x: 0, y: 0, width: 1920, height: 1080 };

export function createScreens(deps: { env: NodeJS.ProcessEnv; platform: NodeJS.Platform; tool: Tool }): ScreensHost {
  let primary: Display = { id: 0, bounds: ASSUMED, workArea: ASSUMED, size: { width: 1920, height: 1080 } };
  let all = [primary];

  async function renew(browser: Session): Promise<void> {
    const { screenInfos } = await browser.send('Emulation.getScreenInfos');
    const displays = screenInfos.map(toDisplay);
    primary = displays[screenInfos.findIndex((screen) => screen.isPrimary)] ?? displays[0] ?? primary;
    all = displays.length > 0 ? displays : [primary];
  }

  return {
    async follow(browser) {
      // A browser that is too old for the question, or has ended, leaves us with what we have.
      const again = () => void setTimeout(() => renew(browser).then(again, () => {}), RENEW_MS).unref();
      await renew(browser).then(again, () => {});
    },
    all: () => [...all],
    primary: () => primary,
    nearest: (point) => all.toSorted((a, b) => distance(point, a.bounds) - distance(point, b.bounds))[0] ?? primary,
    async pointer() {
      const { bounds, scaleFactor = 1 } = primary;
      const pixel = deps.env.DISPLAY ? await x11Pointer(deps.env.DISPLAY).catch(() => null) : null;
      if (pixel) return { x: Math.round(pixel.x / scaleFactor), y: Math.round(pixel.y / scaleFactor) };
      return { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2 };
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
  const outside = (at: number, from: number, length: number) => Math.max(from - at, at - (from + length - 1), 0);
  return Math.hypot(outside(x, area.x, area.width), outside(y, area.y, area.height));
}

async function x11Pointer(display: string): Promise<Point> {
  const { default: x11 } = await import('x11');
  return new Promise((resolve, reject) => {
    const client = x11.createClient({ display }, (error, server) => {
      if (error) return reject(error);
      server.client.QueryPointer(server.screen[0].root, (failure, at) => {
        server.client.terminate();
        if (failure) reject(failure);
        else resolve({ x: at.rootX, y: at.rootY });
      });
    });
    client.on('error', reject);
  });
}

function prefersDark(platform: NodeJS.Platform, tool: Tool): boolean {
  if (platform === 'darwin') return tool('defaults', 'read', '-g', 'AppleInterfaceStyle') === 'Dark';
  if (platform === 'win32') {
    const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize';
    return tool('reg', 'query', key, '/v', 'AppsUseLightTheme')?.endsWith('0x0') ?? false;
  }
  return tool('gsettings', 'get', 'org.gnome.desktop.interface', 'color-scheme') === "'prefer-dark'";
}
