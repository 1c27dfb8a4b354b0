// The main window's frame. macOS and Windows hide the system's title bar and draw the window buttons over the page;
// on Windows their colours have to follow the page's theme.

import type { CaptionColours, DeskWindow, TitleBar } from '../../../desktop/desktop.ts';

const HEIGHT = 40;
const LIGHT: CaptionColours = { color: '#F5F4F1', symbolColor: '#5A5956', height: HEIGHT };
const DARK: CaptionColours = { color: '#222220', symbolColor: '#F0EFEC', height: HEIGHT };

/** Windows paints its own caption colours again after each of these. */
const CAPTION_RESET_EVENTS = [
  'shown',
  'focused',
  'blurred',
  'maximised',
  'unmaximised',
  'restored',
  'fullScreenEntered',
  'fullScreenLeft',
] as const;

export function titleBarFor(platform: NodeJS.Platform, isDark: boolean): TitleBar {
  if (platform === 'darwin') return { kind: 'insetButtons', at: { x: 12, y: 8 } };
  return platform === 'win32' ? { kind: 'captionOverlay', ...(isDark ? DARK : LIGHT) } : { kind: 'system' };
}

/** Returns the function that changes the caption's theme and says whether that was done. */
export function keepCaptionPinned(window: DeskWindow, platform: NodeJS.Platform, startsDark: boolean) {
  let isDark = startsDark;

  function applyTheme(dark: boolean): boolean {
    isDark = dark;
    if (platform !== 'win32' || window.destroyed) return false;
    try {
      window.setCaption(dark ? DARK : LIGHT);
      return true;
    } catch {
      return false;
    }
  }

  for (const event of CAPTION_RESET_EVENTS) window.on(event, () => applyTheme(isDark));
  return applyTheme;
}
