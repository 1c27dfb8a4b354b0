// What follows from the state of a blur session, and the arithmetic of boxes. Boxes are in fractions of their picture.

import { clamp } from '../../../shared/numbers.ts';
import { type Rect, turnBox } from '../../../shared/rects.ts';
import type { BlurCover, StepBlurOp, StepBlurView } from '../../../shared/requests/step-blur.ts';

type View = StepBlurView | null;
type Point = { x: number; y: number };

export const hasAppliedBlurs = (view: View): boolean =>
  view?.rows.some(({ on, steps }) => on && steps.length > 0) ?? false;

/** Where some blur has to cover can't be told yet. One that hides its own place alone needs no reading. */
export const isReadingBlurs = (view: View): boolean => view?.rows.some(({ on, matching }) => on && matching) ?? false;

/** There are pictures that nobody could read, and something is to be hidden wherever it stands. */
export const hasUnreadPictures = (view: View): boolean =>
  view !== null && view.unread.length > 0 && view.rows.some(({ on, mode }) => on && mode === 'everywhere');

/** From 0 to 1; null when nothing is being loaded or read. */
export function photoLoadProgress(view: View): number | null {
  if (!view || (!view.loading && view.load.done >= view.load.of)) return null;
  return view.load.done / (view.load.of || 1);
}

export const coversOn = (view: View, key: string): BlurCover[] =>
  view && Object.hasOwn(view.covers, key) ? (view.covers[key] ?? []).filter(({ on }) => on) : [];

/** Names the picture and what is covered on it; null when nothing is. */
export function blurBoxesSignature(view: View, key: string): string | null {
  const boxes = coversOn(view, key).map(({ box }) => box);
  return boxes.length > 0 ? JSON.stringify([view?.sigs[key], boxes]) : null;
}

export function boxFromDrag(a: Point, b: Point, min: Point = { x: 0, y: 0 }): Rect | null {
  const onPicture = (value: number) => clamp(value, 0, 1);
  const [left, top] = [onPicture(Math.min(a.x, b.x)), onPicture(Math.min(a.y, b.y))];
  const [width, height] = [onPicture(Math.max(a.x, b.x)) - left, onPicture(Math.max(a.y, b.y)) - top];
  return width > 0 && height > 0 && width >= min.x && height >= min.y ? [left, top, width, height] : null;
}

export function coverBoxStyle([x, y, w, h]: Rect) {
  return { left: `${x * 100}%`, top: `${y * 100}%`, width: `${w * 100}%`, height: `${h * 100}%` };
}

export const turnCoverBox = (box: Rect, quarters: number): Rect => turnBox(box, { w: 1, h: 1 }, quarters);

export type BlurOpPair = Record<'do' | 'undo', StepBlurOp>;

export function removeHereOps({ id, key, box }: { id: string; key: string; box: Rect }): BlurOpPair {
  return { do: { op: 'remove-at', id, key, box }, undo: { op: 'restore-at', id, key, box } };
}
