import type { Rect, Size } from './desktop.ts';

/** In the middle of `area`, and no larger than it. */
export function centred(size: Size, area: Rect): Rect {
  const width = Math.min(size.width, area.width);
  const height = Math.min(size.height, area.height);
  return { x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2, width, height };
}
