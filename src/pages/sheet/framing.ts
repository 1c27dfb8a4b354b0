// A framing is the window of a picture that fills the 16:9 frame, in fractions of the picture.
// A width above 1 shows the picture smaller than the frame, and nothing bounds the corner.

import { clamp } from '../../shared/numbers.ts';
import type { CropView } from '../../shared/sop-view.ts';

export interface Framing {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const WHOLE_PICTURE: Framing = Object.freeze({ x: 0, y: 0, width: 1, height: 1 });
export const FRAME_ASPECT = 16 / 9;

const FRAME_ZOOM_MIN = 0.25;
const FRAME_ZOOM_MAX = 5;
const WHEEL_ZOOM_STEP = 0.1;
const FIELDS = ['x', 'y', 'width', 'height'] as const;

const widthAtZoom = (zoom: number) => 1 / clamp(zoom, FRAME_ZOOM_MIN, FRAME_ZOOM_MAX);

/** A width that is not above 0 counts as 1, as it is drawn. */
export function normalizeCrop(crop?: CropView | null): Framing {
  const width = crop?.width ?? 1;
  return { x: crop?.x ?? 0, y: crop?.y ?? 0, width: width > 0 ? width : 1, height: crop?.height ?? 1 };
}

export function cropsDiffer(a: Framing | null, b: Framing | null, tol = 1e-9): boolean {
  return a && b ? FIELDS.some((field) => Math.abs(a[field] - b[field]) > tol) : a !== b;
}

/** The form in which a step stores the framing that a person chose. */
export function userCrop({ x, y, width, height }: Framing): Framing & { source: 'user' } {
  return { x, y, width, height, source: 'user' };
}

/** The share of the picture's height in a window as wide as the picture. */
export function cropHeightFor(pictureWidth: number, pictureHeight: number): number {
  return (pictureWidth || 1) / (pictureHeight || 1) / FRAME_ASPECT;
}

/** One step for each wheel event, whatever its size. The picture's corner stays where it is in the frame. */
export function wheelZoomCrop(framing: Framing, deltaY: number, pictureWidth: number, pictureHeight: number): Framing {
  const width = widthAtZoom(1 / framing.width + (deltaY > 0 ? -WHEEL_ZOOM_STEP : WHEEL_ZOOM_STEP));
  const ratio = width / framing.width;
  return {
    x: framing.x * ratio,
    y: framing.y * ratio,
    width,
    height: cropHeightFor(pictureWidth, pictureHeight) * width,
  };
}

/** The picture's point at (fx, fy), in fractions of the frame, stays there. */
export function zoomCropAt(
  framing: Framing,
  factor: number,
  fx: number,
  fy: number,
  pictureWidth: number,
  pictureHeight: number,
): Framing {
  const tall = cropHeightFor(pictureWidth, pictureHeight);
  const width = widthAtZoom((Number.isFinite(factor) && factor > 0 ? factor : 1) / framing.width);
  const narrowed = framing.width - width;
  return { x: framing.x + fx * narrowed, y: framing.y + fy * tall * narrowed, width, height: tall * width };
}

/** The picture follows a pointer that has moved (dx, dy) pixels since the corner was at (x0, y0). */
export function panCrop(
  framing: Framing,
  x0: number,
  y0: number,
  dx: number,
  dy: number,
  frameWidth: number,
  pictureWidth: number,
  pictureHeight: number,
): Framing {
  const shownHeight = (frameWidth * (pictureHeight || frameWidth / FRAME_ASPECT)) / (pictureWidth || frameWidth);
  return { ...framing, x: x0 - (dx * framing.width) / frameWidth, y: y0 - (dy * framing.width) / shownHeight };
}
