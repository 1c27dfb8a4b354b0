// A press on the stage becomes one of three things: a click on a box, a new box, or a move of the zoomed picture.

import { type PointerEvent, type RefObject, useRef, useState } from 'react';
import { clamp } from '../../../../../shared/numbers.ts';
import type { Rect } from '../../../../../shared/rects.ts';
import type { ReviewDesk } from '../../../../state/privacy-review/desk.ts';
import { useEscape } from '../../../../ui/use-escape.ts';

const DRAG_FROM_PX = 4;
const SMALLEST_PX = { w: 8, h: 6 };

interface Point {
  x: number;
  y: number;
}

interface Press {
  /** In the window. */
  at: Point;
  /** In fractions of the picture; `to` once it has become a drag. */
  from: Point;
  to?: Point;
  /** The box under it. */
  box: HTMLElement | null;
  /** Where the view stood, when it moves the picture. */
  scroll?: Point;
}

const spanned = (a: Point, b: Point): Rect => [
  Math.min(a.x, b.x),
  Math.min(a.y, b.y),
  Math.abs(a.x - b.x),
  Math.abs(a.y - b.y),
];

type Ref = RefObject<HTMLElement | null>;

export function useStagePointer(desk: ReviewDesk, view: Ref, frame: Ref, pans: boolean) {
  const press = useRef<Press>(null);
  const [live, setLive] = useState<Rect | null>(null);
  const frameRect = () => frame.current?.getBoundingClientRect() ?? new DOMRect(0, 0, 1, 1);

  function pointOf({ clientX, clientY }: PointerEvent): Point {
    const { left, top, width, height } = frameRect();
    return { x: clamp((clientX - left) / width, 0, 1), y: clamp((clientY - top) / height, 0, 1) };
  }

  function take(): Press | null {
    const taken = press.current;
    press.current = null;
    setLive(null);
    return taken;
  }

  function onPointerDown(event: PointerEvent): void {
    const { target, clientX: x, clientY: y } = event;
    if (event.button !== 0 || !view.current || !(target instanceof Element) || target.closest('.privacy-tools')) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    const scroll = pans ? { x: view.current.scrollLeft, y: view.current.scrollTop } : undefined;
    press.current = { at: { x, y }, from: pointOf(event), box: target.closest('button'), scroll };
  }

  function onPointerMove(event: PointerEvent): void {
    if (!press.current) return;
    const { at, from, to, scroll } = press.current;
    const [dx, dy] = [event.clientX - at.x, event.clientY - at.y];
    if (scroll) view.current?.scrollTo(scroll.x - dx, scroll.y - dy);
    else if (to || Math.hypot(dx, dy) >= DRAG_FROM_PX) {
      press.current.to = pointOf(event);
      setLive(spanned(from, press.current.to));
    }
  }

  function finishBox(rect: Rect): void {
    const { t } = desk.get();
    const { width, height } = frameRect();
    if (rect[2] * width >= SMALLEST_PX.w && rect[3] * height >= SMALLEST_PX.h) desk.edits.draw(t, rect);
    else {
      desk.toast('Too small to blur. Drag a bigger box.');
      desk.edits.note(t, 'too-small');
    }
  }

  function onPointerUp(event: PointerEvent): void {
    onPointerMove(event);
    const ended = take();
    if (ended?.to) finishBox(spanned(ended.from, ended.to));
    // The stage has caught the pointer, so the box gets no click by itself.
    else if (!ended?.scroll) ended?.box?.click();
  }

  function onPointerCancel(): void {
    const ended = take();
    if (ended?.to) finishBox(spanned(ended.from, ended.to));
  }

  useEscape(take);
  return { live, handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel } };
}
