// How the user's hand changes a framing. Null stands for a picture that nobody has framed: it starts as it is shown.

import { cropHeightFor, type Framing, wholeFraming } from '../../shared/framing.ts';
import { clamp } from '../../shared/numbers.ts';

const FRAME_ZOOM_MIN = 0.25;
const FRAME_ZOOM_MAX = 5;
const WHEEL_ZOOM_STEP = 0.1;
const FIELDS = ['x', 'y', 'width', 'height'] as const;

export function cropsDiffer(a: Framing | null, b: Framing | null, tol = 1e-9): boolean {
  return a && b ? FIELDS.some((field) => Math.abs(a[field] - b[field]) > tol) : a !== b;
}

/** Out as far as a quarter, or until all of the picture shows. */
function widthAtZoom(zoom: number, pictureWidth: number, pictureHeight: number): number {
  const whole = 1 / wholeFraming(pictureWidth, pictureHeight).width;
  return 1 / clamp(zoom, Math.min(FRAME_ZOOM_MIN, whole), FRAME_ZOOM_MAX);
}

/** One step for each wheel event, whatever its size. The picture's corner stays where it is in the frame. */
export function wheelZoomCrop(
  framing: Framing | null,
  deltaY: number,
  pictureWidth: number,
  pictureHeight: number,
): Framing {
  const from = framing ?? wholeFraming(pictureWidth, pictureHeight);
  const zoom = 1 / from.width + (deltaY > 0 ? -WHEEL_ZOOM_STEP : WHEEL_ZOOM_STEP);
  const width = widthAtZoom(zoom, pictureWidth, pictureHeight);
  const ratio = width / from.width;
  return {
    x: from.x * ratio,
    y: from.y * ratio,
    width,
    height: cropHeightFor(pictureWidth, pictureHeight) * width,
  };
}

/** The picture's point at (fx, fy), in fractions of the frame, stays there. */
export function zoomCropAt(
  framing: Framing | null,
  factor: number,
  fx: number,
  fy: number,
  pictureWidth: number,
  pictureHeight: number,
): Framing {
  const from = framing ?? wholeFraming(pictureWidth, pictureHeight);
  const tall = cropHeightFor(pictureWidth, pictureHeight);
  const zoom = (Number.isFinite(factor) && factor > 0 ? factor : 1) / from.width;
  const width = widthAtZoom(zoom, pictureWidth, pictureHeight);
  const narrowed = from.width - width;
  return { x: from.x + fx * narrowed, y: from.y + fy * tall * narrowed, width, height: tall * width };
}

/** The picture follows a pointer that has moved (dx, dy) pixels since the framing was `pressed`. */
export function panCrop(
  framing: Framing | null,
  dx: number,
  dy: number,
  frameWidth: number,
  pictureWidth: number,
  pictureHeight: number,
  pressed = framing,
): Framing {
  const from = framing ?? wholeFraming(pictureWidth, pictureHeight);
  const { x, y } = pressed ?? from;
  const shownHeight = (frameWidth * pictureHeight) / pictureWidth;
  return { ...from, x: x - (dx * from.width) / frameWidth, y: y - (dy * from.width) / shownHeight };
}
