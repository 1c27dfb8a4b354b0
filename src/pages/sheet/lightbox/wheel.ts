// What a wheel event means. A mouse wheel and a pinch zoom, two fingers on a trackpad pan,
// and the browser does not say which device it was: that is read from the numbers.

export type WheelIntent = { type: 'zoom'; factor: number } | { type: 'pan'; px: number; py: number };

export type WheelFacts = Pick<WheelEvent, 'deltaX' | 'deltaY' | 'deltaMode' | 'ctrlKey' | 'metaKey' | 'timeStamp'> & {
  /** The old measure, in which a mouse's notch is 120. */
  wheelDeltaY?: number;
};

/** When the event before was a swipe, its time. */
export type WheelMemory = number | null;

const WHEEL_ZOOM_RATE = 0.0018;
const PINCH_ZOOM_RATE = 0.01;
const PINCH_DELTA_LIMIT = 50;
const SWIPE_MEMORY_MS = 160;
const NOTCH = 120;
/** By `deltaMode`: pixels, lines, pages. */
const PIXELS_PER_UNIT = [1, 33, 400];

export const wheelZoomFactor = (delta: number) => Math.exp(-delta * WHEEL_ZOOM_RATE);

function looksLikeSwipe({ deltaX, deltaY, deltaMode, wheelDeltaY = 0 }: WheelFacts): boolean {
  if (deltaMode !== 0) return false;
  if (deltaX !== 0) return true;
  if (wheelDeltaY === 0) return !Number.isInteger(deltaY);
  return Math.abs(wheelDeltaY + 3 * deltaY) < 1 || wheelDeltaY % NOTCH !== 0;
}

export function classifyWheel(
  event: WheelFacts,
  memory: WheelMemory,
): { intent: WheelIntent | null; memory: WheelMemory } {
  const unit = PIXELS_PER_UNIT[event.deltaMode] ?? 1;
  const [dx, dy] = [event.deltaX * unit, event.deltaY * unit];
  if (dx === 0 && dy === 0) return { intent: null, memory };

  const isSwiping = memory !== null && event.timeStamp - memory <= SWIPE_MEMORY_MS;
  if (!event.ctrlKey && !event.metaKey && (isSwiping || looksLikeSwipe(event))) {
    return { intent: { type: 'pan', px: -dx, py: -dy }, memory: event.timeStamp };
  }
  const isPinch = event.ctrlKey && unit === 1 && (!Number.isInteger(dy) || Math.abs(dy) < PINCH_DELTA_LIMIT);
  const factor = isPinch ? Math.exp(-dy * PINCH_ZOOM_RATE) : wheelZoomFactor(dy);
  return { intent: { type: 'zoom', factor }, memory: null };
}
