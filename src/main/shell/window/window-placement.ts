// Brings an existing window back to where the user can reach it, after a display was unplugged
// or the window was dragged off the screen.

import type { DeskWindow, Rect, Screens } from '../../../desktop/desktop.ts';

// So much of a window's title strip must be on one screen for the mouse to get hold of it.
const GRAB_W = 120;
const GRAB_H = 40;

function overlap(a: Rect, b: Rect) {
  return {
    width: Math.max(0, Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)),
    height: Math.max(0, Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)),
  };
}

function canBeGrabbedOn(area: Rect, bounds: Rect): boolean {
  const strip = { ...bounds, height: Math.min(GRAB_H, bounds.height) };
  const seen = overlap(strip, area);
  return seen.width >= Math.min(GRAB_W, strip.width) && seen.height >= strip.height;
}

/** New bounds, or null when the window may stay. The primary display's work area comes first. */
export function placeOnScreen(bounds: Rect, workAreas: readonly Rect[]): Rect | null {
  const areas = workAreas.filter(({ width, height }) => width > 0 && height > 0);
  if (areas.length === 0 || areas.some((area) => canBeGrabbedOn(area, bounds))) return null;

  const shared = (area: Rect) => overlap(bounds, area).width * overlap(bounds, area).height;
  const target = areas.reduce((best, area) => (shared(area) > shared(best) ? area : best));
  const width = Math.min(bounds.width, target.width);
  const height = Math.min(bounds.height, target.height);
  return {
    x: Math.round(target.x + (target.width - width) / 2),
    y: Math.round(target.y + (target.height - height) / 3),
    width,
    height,
  };
}

/** Never fails: the answer tells how far it came. */
export function bringBack(window: DeskWindow, screens: Screens): { restored: boolean; moved: boolean } {
  const done = { restored: false, moved: false };
  try {
    if (window.minimised) {
      window.restore();
      done.restored = true;
    }
    const displays = [screens.primary(), ...screens.all()];
    const placed = placeOnScreen(
      window.bounds,
      displays.map(({ workArea }) => workArea),
    );
    if (placed) {
      window.bounds = placed;
      done.moved = true;
    }
    window.show();
    window.focus();
  } catch {
    // The window was closed meanwhile.
  }
  return done;
}
