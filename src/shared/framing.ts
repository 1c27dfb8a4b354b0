// Which part of its picture a step shows. A framing is the window of the picture that fills the step's 16:9 frame, in
// fractions of the picture. Its corner and its width place it, and it may reach beyond the picture.
// All of the picture is no framing: what nobody has framed is shown whole, whatever its shape.

import type { CropHint } from './manifest.ts';
import { fieldsOf, finiteOrNull } from './plain.ts';

export const FRAME_ASPECT = 16 / 9;

export type Framing = Omit<CropHint, 'source'>;

/** How a step says that nobody has framed its picture. */
export const WHOLE_PICTURE: Readonly<Framing> = Object.freeze({ x: 0, y: 0, width: 1, height: 1 });

/** The share of the picture's height in a window as wide as the picture. */
export const cropHeightFor = (pictureWidth: number, pictureHeight: number): number =>
  pictureWidth / pictureHeight / FRAME_ASPECT;

/** Holds a tall picture from its top to its bottom, in the middle. */
export function wholeFraming(pictureWidth: number, pictureHeight: number): Framing {
  const across = cropHeightFor(pictureWidth, pictureHeight);
  const width = Math.max(1, 1 / across);
  return { x: (1 - width) / 2, y: 0, width, height: across * width };
}

/**
 * The framing that a step has stored; null when there is none. A user's always counts: earlier releases wrote the top
 * of a tall picture as all of it. A width that is not above 0 counts as 1.
 */
export function framingOf(hint: unknown): Framing | null {
  const { source, ...stored } = fieldsOf<CropHint>(hint);
  const [x, y] = [finiteOrNull(stored.x) ?? 0, finiteOrNull(stored.y) ?? 0];
  const [width, height] = [finiteOrNull(stored.width) ?? 1, finiteOrNull(stored.height) ?? 1];
  if (source !== 'user' && x === 0 && y === 0 && width === 1 && height === 1) return null;
  return { x, y, width: width > 0 ? width : 1, height };
}

/** The form in which a step stores what the user chose. */
export const userCrop = (framing: Framing | null): CropHint =>
  framing ? { ...framing, source: 'user' } : { ...WHOLE_PICTURE };
