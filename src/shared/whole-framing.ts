// The framing that shows a whole picture in a step's 16:9 frame, which would else cut off what is taller than it.

import type { CropHint } from './manifest.ts';
import { fieldsOf, finiteOrNull } from './plain.ts';
import type { CropView } from './sop-view.ts';

const FRAME_ASPECT = 16 / 9;
const WIDEST_FRAMING = 4;

/** The picture's whole height, centred, as far as a framing may be widened; null for a picture that needs none. */
export function wholeFraming(width: number, height: number): CropHint | null {
  const shownHeight = width / height / FRAME_ASPECT;
  if (!(width > 0 && height > 0) || shownHeight >= 1 - 1e-9) return null;
  const wide = Math.min(WIDEST_FRAMING, 1 / shownHeight);
  return { x: (1 - wide) / 2, y: 0, width: wide, height: shownHeight * wide };
}

/** What nobody has framed is shown whole. */
export function orWhole<Hint>(hint: Hint, size: { width: number; height: number } | null | undefined): Hint | CropHint {
  return (size && !isFramed(hint) && wholeFraming(size.width, size.height)) || hint;
}

/** A width that is not above 0 counts as 1. */
export function cropOf(hint: unknown) {
  const { x, y, width } = fieldsOf<CropView>(hint);
  const share = finiteOrNull(width) ?? 1;
  return { x: finiteOrNull(x) ?? 0, y: finiteOrNull(y) ?? 0, width: share > 0 ? share : 1 };
}

/** Screenshots were framed when they were taken. */
export function isFramed(hint: unknown): boolean {
  const { x, y, width } = cropOf(hint);
  const { source } = fieldsOf<CropView>(hint);
  return source === 'user' || source === 'capture' || x !== 0 || y !== 0 || width !== 1;
}
