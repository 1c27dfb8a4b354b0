// How large the picture is shown. A zoom keeps the point in the middle of the view where it is.

import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { clamp } from '../../../../../shared/numbers.ts';
import type { Size } from '../../../../../shared/rects.ts';

const ZOOM_STEPS = [1, 1.5, 2, 3, 4];
export const MAX_ZOOM = 4;
const WHEEL_STEP = 1.2;
const MIN_WIDTH = 60;

type Ref = RefObject<HTMLElement | null>;

/** Where the middle of the view lies in the frame, in pixels, and the frame's size. */
function middleOf(view: HTMLElement, frame: HTMLElement) {
  const [outer, inner] = [view.getBoundingClientRect(), frame.getBoundingClientRect()];
  const [x, y] = [outer.left + view.clientWidth / 2 - inner.left, outer.top + view.clientHeight / 2 - inner.top];
  return { x, y, w: inner.width, h: inner.height };
}

/**
 * A zoom takes two passes: zoomTo notes where the middle of the view lies in the frame, then the
 * layout effect scrolls after the frame has its new size.
 */
export function useZoom(view: Ref, frame: Ref, picture: Size) {
  const [zoom, setZoom] = useState(1);
  const [room, setRoom] = useState<Size>({ w: 0, h: 0 });
  const toKeep = useRef<ReturnType<typeof middleOf>>(null);

  function zoomTo(wanted: number): void {
    const next = clamp(wanted, 1, MAX_ZOOM);
    // Measured before the state changes, while the frame still has its old size.
    if (next !== zoom && view.current && frame.current) toKeep.current = middleOf(view.current, frame.current);
    setZoom(next);
  }

  function step(direction: 1 | -1): void {
    // Steps must ascend, since the first one at or above the zoom is taken; 0.01 forgives
    // rounding. At zoom 2 the index is 2, so up gives 3 and down 1.5.
    const at = ZOOM_STEPS.findIndex((each) => each >= zoom - 0.01);
    zoomTo(ZOOM_STEPS[at + direction] ?? (direction > 0 ? MAX_ZOOM : 1));
  }

  useLayoutEffect(() => {
    const before = toKeep.current;
    // Cleared at once, so later drawings do not scroll again.
    toKeep.current = null;
    if (!before || !view.current || !frame.current) return;
    const now = middleOf(view.current, frame.current);
    // A point 200 px into an 800 px frame lies at 300 px once it is 1200 px wide. If the middle is
    // now at 200, the view scrolls by 100.
    view.current.scrollBy((before.x / before.w) * now.w - now.x, (before.y / before.h) * now.h - now.y);
  });

  const onWheel = useEffectEvent((event: WheelEvent) => {
    if (!event.ctrlKey && !event.metaKey) return;
    event.preventDefault();
    zoomTo(event.deltaY < 0 ? zoom * WHEEL_STEP : zoom / WHEEL_STEP);
  });

  useEffect(() => {
    const element = view.current;
    if (!element) return;
    // Scroll bars count as room: they come and go with the zoom.
    const observer = new ResizeObserver(() => setRoom({ w: element.offsetWidth, h: element.offsetHeight }));
    observer.observe(element);
    const listener = (event: WheelEvent) => onWheel(event);
    element.addEventListener('wheel', listener, { passive: false });
    return () => {
      observer.disconnect();
      element.removeEventListener('wheel', listener);
    };
  }, [view]);

  const aspect = picture.w && picture.h ? picture.w / picture.h : 16 / 9;
  // The picture fits the room before zooming: a room of 1000 by 450 at 16:9 gives 800, and zoom
  // 1.5 makes it 1200. Until the room is measured, MIN_WIDTH holds.
  const width = Math.max(MIN_WIDTH, Math.floor(Math.min(room.w, room.h * aspect))) * zoom;
  return { zoom, zoomTo, step, width, height: width / aspect };
}
