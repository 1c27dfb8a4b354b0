// What a session notes about a screenshot beside its picture.

import type { Display, Point } from '../../../desktop/desktop.ts';
import type { Box, CaptureFrame, CaptureMode } from '../../../shared/capture.ts';
import { WHOLE_PICTURE } from '../../../shared/framing.ts';
import {
  computeCursorCenteredCrop,
  computeIntersectionCropHint,
  intersection,
  windowModeCropHint,
} from '../../vision/crop-geometry.ts';
import { inWholeUnits, type VisibleWindow } from '../grabber/screen-source.ts';

/** What a screenshot is of. */
export interface CaptureAim {
  mode: CaptureMode;
  display: Display;
  /** The part of the display that the picture shows. */
  area: Box;
  pointer: Point;
  /** The one that the user was working in. */
  window?: VisibleWindow;
}

/** A window that is not there, or not on the display, leaves the whole display. */
export function aimAtWindow(display: Display, pointer: Point, window: VisibleWindow | undefined): CaptureAim {
  const area = window && intersection(window, display.bounds);
  return area
    ? { mode: 'window', display, area, pointer, window }
    : { mode: 'fullscreen', display, area: display.bounds, pointer };
}

function viewportOf({ mode, area, pointer, window }: CaptureAim, fullscreenAutoCrop: boolean): Box | null {
  if (mode === 'selection') return null;
  if (mode === 'window') return windowModeCropHint(area, pointer);
  if (!fullscreenAutoCrop) return WHOLE_PICTURE;
  return (window && computeIntersectionCropHint(window, area, pointer)) ?? computeCursorCenteredCrop(area, pointer);
}

export function describeFrame(
  aim: CaptureAim,
  fullscreenAutoCrop: boolean,
): Omit<CaptureFrame, 'index' | 'image_path' | 'preview_path' | 'captured_at'> {
  const { mode, display, pointer, window } = aim;
  const viewport = viewportOf(aim, fullscreenAutoCrop);
  const origin = mode === 'window' && window ? window : { x: 0, y: 0 };
  return {
    capture_mode: mode,
    captured_display: { ...display.bounds, scaleFactor: display.scaleFactor ?? 1 },
    ...(viewport && { crop_hint: { ...viewport, source: 'capture' } }),
    ...(window && {
      app_name: window.app,
      window_title: window.title || undefined,
      window_bounds: inWholeUnits(window),
    }),
    mouse_x: Math.round(pointer.x - origin.x),
    mouse_y: Math.round(pointer.y - origin.y),
  };
}
