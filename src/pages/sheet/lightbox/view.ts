// Zooming and panning inside the 16:9 frame, and which point of the picture a point of the frame shows.
// A picture is presented in two ways: by its step's framing, or whole and letterboxed for editing.

import { cropHeightFor, FRAME_ASPECT, type Framing } from '../../../shared/framing.ts';
import { clamp } from '../../../shared/numbers.ts';

/** The content is scaled about its corner, which lies at (x, y) in fractions of the frame. It always covers the frame. */
export interface View {
  scale: number;
  x: number;
  y: number;
}

/** Of a picture, in its own pixels. */
export interface ViewSize {
  w: number;
  h: number;
}

export type ViewRect = ViewSize & { x: number; y: number };

/** The frame's point (fx, fy) shows the picture's point (ox + kx·fx, oy + ky·fy), all in fractions. */
export interface Mapping {
  ox: number;
  oy: number;
  kx: number;
  ky: number;
}

export const HOME_VIEW: View = Object.freeze({ scale: 1, x: 0, y: 0 });
export const VIEW_SCALE_MAX = 8;
export const ZOOM_STEP = 1.25;

const clampScale = (scale: number) => clamp(Number.isFinite(scale) ? scale : 1, 1, VIEW_SCALE_MAX);

export function clampView(view: View): View {
  const scale = clampScale(view.scale);
  // Steps in and out again leave rounding dust, which must not count as zoomed.
  if (scale < 1 + 1e-9) return HOME_VIEW;
  const offset = (value: number) => clamp(Number.isFinite(value) ? value : 0, 1 - scale, 0);
  return { scale, x: offset(view.x), y: offset(view.y) };
}

/** What lies at the frame's point (fx, fy) stays there. */
export function zoomViewAt(view: View, factor: number, fx = 0.5, fy = 0.5): View {
  if (!(factor > 0)) return view;
  const scale = clampScale(view.scale * factor);
  const offset = (focus: number, was: number) => focus - ((focus - was) / view.scale) * scale;
  return clampView({ scale, x: offset(fx, view.x), y: offset(fy, view.y) });
}

export function panView({ scale, x, y }: View, dx: number, dy: number): View {
  return clampView({ scale, x: x + dx, y: y + dy });
}

export const viewTransform = ({ scale, x, y }: View) => `translate(${x * 100}%, ${y * 100}%) scale(${scale})`;

/** Where the whole picture lies in the frame. */
export function letterboxRect({ w, h }: ViewSize): ViewRect {
  const wide = w > 0 && h > 0 ? w / h / FRAME_ASPECT : 1;
  return wide >= 1 ? { x: 0, y: (1 - 1 / wide) / 2, w: 1, h: 1 / wide } : { x: (1 - wide) / 2, y: 0, w: wide, h: 1 };
}

export function letterboxMap({ x, y, w, h }: ViewRect): Mapping {
  return { ox: -x / w, oy: -y / h, kx: 1 / w, ky: 1 / h };
}

export function framingMap({ x, y, width }: Framing, { w, h }: ViewSize): Mapping {
  return { ox: x, oy: y, kx: width, ky: width * cropHeightFor(w, h) };
}

export function viewPointToPicture({ scale, x, y }: View, { ox, oy, kx, ky }: Mapping, fx: number, fy: number) {
  return { x: ox + (kx * (fx - x)) / scale, y: oy + (ky * (fy - y)) / scale };
}

/** The view that shows the same region under another mapping, as far as the limits allow. */
export function convertView(view: View, from: Mapping, to: Mapping): View {
  const centre = viewPointToPicture(view, from, 0.5, 0.5);
  const scale = clampScale((view.scale * to.kx) / from.kx);
  return clampView({
    scale,
    x: 0.5 - (scale * (centre.x - to.ox)) / to.kx,
    y: 0.5 - (scale * (centre.y - to.oy)) / to.ky,
  });
}

/** The view of the letterboxed picture that shows just this framing. */
export function viewOfFraming(framing: Framing, size: ViewSize): View {
  return convertView(HOME_VIEW, framingMap(framing, size), letterboxMap(letterboxRect(size)));
}

/** Where the pointer is in the frame, in fractions, with the frame's size in pixels. */
export function placeInFrame(frame: Element, { clientX, clientY }: { clientX: number; clientY: number }) {
  const { left, top, width, height } = frame.getBoundingClientRect();
  return { fx: (clientX - left) / width, fy: (clientY - top) / height, w: width, h: height };
}

export type FramePlace = ReturnType<typeof placeInFrame>;
