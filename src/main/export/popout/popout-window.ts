// The window of a pop-out: placed in cascade, and registered and hardened before its page loads.

import path from 'node:path';
import type { Desktop, DeskWindow, Rect } from '../../../desktop/desktop.ts';
import type { Theme } from '../../../shared/requests/shell.ts';
import type { WindowRegistry } from '../../gate/window-registry.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { APP_ORIGIN, APP_SCHEME } from '../../shell/pages/app-scheme.ts';
import { hardenNavigation } from '../../shell/pages/navigation.ts';
import { isRendererAsset, isSchemePage } from '../../shell/pages/trusted-pages.ts';

/**
 * Opens the window of a pop-out, hidden, and leaves loading its page to the caller. The place is
 * worked out from the primary screen and the number of pop-outs already open. The window is then
 * registered and its navigation restricted, both by the same page test, before it is returned, so
 * these rules hold by the time an address is loaded.
 */
export interface PopoutWindowDeps {
  desktop: Pick<Desktop, 'life' | 'screens' | 'system' | 'windows'>;
  registry: WindowRegistry;
  log: LogLine;
}

export const BACKGROUNDS: Readonly<Record<Theme, string>> = { dark: '#1A1A18', light: '#EEECEA' };

const PAGE = 'popout/index.html';
const SIZE = Object.freeze({ width: 720, height: 880 });
const CASCADE = Object.freeze({ step: 32, places: 6 });

const isPopoutPage = (address: string) => isSchemePage(address, APP_ORIGIN, PAGE);
export const popoutAddress = (theme: Theme): string => `${APP_ORIGIN}/${PAGE}?theme=${theme}`;

/** Where a new one goes while `others` are open. */
export function cascadePlace(area: Rect, others: number): Rect {
  // Capped at the work area, so the room left over is never negative.
  const [width, height] = [Math.min(SIZE.width, area.width), Math.min(SIZE.height, area.height)];
  const nudge = (others % CASCADE.places) * CASCADE.step;
  // With 1200 points of room across and 160 down, the first window goes to 600,53. With four
  // others open the nudge is 128: x becomes 728, while y would be 181 and stops at 160, the last
  // place where the window still fits.
  const along = (start: number, room: number, share: number) =>
    start + Math.min(Math.round(room * share) + nudge, room);
  return {
    x: along(area.x, area.width - width, 1 / 2),
    y: along(area.y, area.height - height, 1 / 3),
    width,
    height,
  };
}

export function openPopoutWindow(
  { desktop, registry, log }: PopoutWindowDeps,
  { title, theme, others }: { title: string; theme: Theme; others: number },
): DeskWindow {
  const { life } = desktop;
  const { width, height, ...at } = cascadePlace(desktop.screens.primary().workArea, others);
  const window = desktop.windows.open({
    width,
    height,
    at,
    minSize: { width: 420, height: 360 },
    title,
    background: BACKGROUNDS[theme],
    visible: false,
    scheme: APP_SCHEME.name,
    page: { bridge: path.join(life.folder('app'), 'dist', 'preload', 'popout.js'), devTools: !life.packaged },
  });
  registry.register(window, { surface: 'popout', isTrustedUrl: isPopoutPage });
  hardenNavigation(window.page, {
    isTrustedPage: isPopoutPage,
    isAppAsset: isRendererAsset,
    openExternal: (url) => desktop.system.openUrl(url),
    log,
  });
  // Shown once it is ready, so no empty window appears first.
  window.on('readyToShow', () => window.show());
  return window;
}
