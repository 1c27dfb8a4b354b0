// How one screen is hidden before it leaves the computer.

import type { Rect } from '../../../shared/rects.ts';
import { blurStill, coverExcept } from '../../privacy/hatch.ts';
import type { SensitiveItem } from '../../privacy/sensitive-values.ts';
import type { ScannedScreen } from './frame-scanner.ts';

export interface CoverPlan {
  boxes: Rect[];
  /** The whole screen is hatched. */
  whole: boolean;
  reason: 'blurred' | 'unread' | 'clear';
}

/**
 * `k` is the box's place in the full list of its frame, counted before any box is filtered out, so
 * it can serve as part of a key.
 */
type BoxOn = (item: string, t: number, k: number, redact: boolean) => boolean;

/** Without a screen, everything is hatched. */
export function coverFor(
  screen?: Pick<ScannedScreen, 't' | 'error'> | null,
  items: readonly SensitiveItem[] = [],
  boxOn: BoxOn = (_item, _t, _k, redact) => redact,
): CoverPlan {
  if (!screen) return { boxes: [], whole: true, reason: 'unread' };
  const boxes = items.flatMap(({ id, frames, redact }) =>
    (frames.find(({ t }) => t === screen.t)?.boxes ?? []).filter((_, k) => boxOn(id, screen.t, k, redact)),
  );
  // Boxes outrank an error: a screen with both is "blurred", and "unread" is left for an error
  // without boxes.
  return { boxes, whole: false, reason: boxes.length > 0 ? 'blurred' : screen.error ? 'unread' : 'clear' };
}

export function applyCover(png: Buffer, { boxes, whole }: CoverPlan): Promise<Buffer> {
  // With `whole` set, the boxes are ignored and no area is excepted from the hatching.
  return whole ? coverExcept(png, []) : blurStill(png, boxes);
}
