// The frame's view, and all that the pointer and the wheel do to it.

import { type MouseEvent, type PointerEvent, type RefObject, useRef, useState } from 'react';
import { classes } from '../../ui/classes.ts';
import { useWheel } from '../../ui/use-wheel.ts';
import type { DragKind, ToolHandle } from './tool.ts';
import { useDragPan } from './use-drag-pan.ts';
import { HOME_VIEW, panView, placeInFrame, zoomViewAt } from './view.ts';
import { classifyWheel, type WheelMemory } from './wheel.ts';

const DOUBLE_CLICK_ZOOM = 2;
const [PRIMARY, MIDDLE] = [0, 1];

/** `tool` is null when the lightbox hosts none. */
export function useStage(tool: RefObject<ToolHandle | null> | null) {
  const [frameEl, setFrameEl] = useState<HTMLElement | null>(null);
  const [view, setView] = useState(HOME_VIEW);
  const [drag, setDrag] = useState<DragKind>('pan');
  const pan = useDragPan(frameEl, setView);
  const wheelMemory = useRef<WheelMemory>(null);
  const zoomed = view.scale > 1;
  const isInFrame = (target: EventTarget | null) => target instanceof Node && frameEl?.contains(target);

  // On the whole dialog: beside the picture, too, the wheel must neither scroll the page nor zoom the browser.
  useWheel(frameEl?.closest('dialog') ?? null, (event) => {
    const { intent, memory } = classifyWheel(event, wheelMemory.current);
    wheelMemory.current = memory;
    if (!intent || !frameEl || !isInFrame(event.target)) return;
    const place = placeInFrame(frameEl, event);
    if (drag === 'frame') tool?.current?.onFrameWheel(intent, place);
    else if (intent.type === 'zoom') setView((now) => zoomViewAt(now, intent.factor, place.fx, place.fy));
    else setView((now) => panView(now, intent.px / place.w, intent.py / place.h));
  });

  function onPointerDownCapture(event: PointerEvent) {
    const pans = event.button === MIDDLE || (event.button === PRIMARY && (!tool || pan.spaceHeld));
    // React hands the frame the presses on the tool's bars as well.
    if (!pans || drag === 'frame' || !isInFrame(event.target)) return;
    event.stopPropagation();
    pan.startPan(event);
  }

  // A second click, not `dblclick`: that also comes when the first click was the one that opened the lightbox.
  function onClick(event: MouseEvent) {
    if (tool || event.detail !== 2) return;
    const { fx, fy } = placeInFrame(event.currentTarget, event);
    setView(zoomed ? HOME_VIEW : zoomViewAt(view, DOUBLE_CLICK_ZOOM, fx, fy));
  }

  const isReadyToPan = zoomed && drag !== 'frame' && (!tool || pan.spaceHeld);
  return {
    frameEl,
    view,
    setView,
    drag,
    setDrag,
    startPan: pan.startPan,
    endPan: pan.endPan,
    onSpace: pan.onSpace,
    frameProps: {
      ref: setFrameEl,
      className: classes(
        'lightbox-frame',
        isReadyToPan && 'lightbox-ready',
        zoomed && pan.panning && 'lightbox-panning',
      ),
      onPointerDownCapture,
      onPointerMove: pan.onPointerMove,
      onLostPointerCapture: pan.endPan,
      onClick,
    },
  };
}
