// The 16:9 part of a screenshot that its step shows, worked out from the window, the display and the pointer.

import type { Point, Size } from '../../desktop/desktop.ts';
import type { Box } from '../../shared/capture.ts';
import { FRAME_ASPECT, framingOf, WHOLE_PICTURE } from '../../shared/framing.ts';
import type { CropHint } from '../../shared/manifest.ts';
import { fieldsOf, finiteOrNull } from '../../shared/plain.ts';

const CURSOR_FALLBACK_WIDTH_FRAC = 0.4;
/** Enough to hold all of a page that was captured from its top to its end. */
const USER_CROP_MAX = 64;

const rounded = (value: number) => Math.round(value * 10_000) / 10_000;
const atOrigin = ({ width, height }: Size): Box => ({ x: 0, y: 0, width, height });

export function intersection(a: Box, b: Box): Box | null {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  const width = Math.min(a.x + a.width, b.x + b.width) - x;
  const height = Math.min(a.y + a.height, b.y + b.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : null;
}

/** The largest 16:9 box that fits `room` and is no wider than `widest`, as near the pointer as it can be. */
export function cropAround(pointer: Point, room: Box, picture: Box, widest = room.width): Box {
  const width = Math.min(widest, room.height * FRAME_ASPECT);
  const height = width / FRAME_ASPECT;
  const x = Math.max(room.x, Math.min(pointer.x - width / 2, room.x + room.width - width));
  const y = Math.max(room.y, Math.min(pointer.y - height / 2, room.y + room.height - height));
  return {
    x: rounded((x - picture.x) / picture.width),
    y: rounded((y - picture.y) / picture.height),
    width: rounded(width / picture.width),
    height: rounded(height / picture.height),
  };
}

/** The pointer counts from the picture's corner. */
export const compute169Crop = (picture: Size, pointer: Point): Box =>
  cropAround(pointer, atOrigin(picture), atOrigin(picture));

/** For a display's picture: inside what shows of the window. */
export function computeIntersectionCropHint(window: Box, display: Box, pointer: Point): Box | null {
  const shown = intersection(window, display);
  return shown && cropAround(pointer, shown, display);
}

/** For a display's picture without a known window. */
export const computeCursorCenteredCrop = (display: Box, pointer: Point): Box =>
  cropAround(pointer, display, display, display.width * CURSOR_FALLBACK_WIDTH_FRAC);

export const contains = ({ x, y, width, height }: Box, point: Point): boolean =>
  point.x >= x && point.x <= x + width && point.y >= y && point.y <= y + height;

/** For a window's picture: a band around the pointer, or all of it when the pointer was elsewhere. */
export const windowModeCropHint = (grabbed: Box, pointer: Point): Box =>
  contains(grabbed, pointer) ? cropAround(pointer, grabbed, grabbed) : { ...WHOLE_PICTURE };

export function cropHintMagnitudeOk({ x, y, width, height }: Box): boolean {
  return width > 0 && height > 0 && [x, y, width, height].every((value) => Math.abs(value) <= USER_CROP_MAX);
}

export function readBox(value: unknown): Box | null {
  const given = fieldsOf<Box>(value);
  const [x, y, width, height] = [given.x, given.y, given.width, given.height].map(finiteOrNull);
  return x == null || y == null || width == null || height == null ? null : { x, y, width, height };
}

/** A user may frame beyond the picture's edge, within reason, or take the framing off. */
export function sanitizeUserCrop(candidate: unknown): CropHint | null {
  const box = readBox(candidate);
  return box && cropHintMagnitudeOk(box) ? { ...box, source: framingOf(candidate) ? 'user' : 'default' } : null;
}
