// Panning the view by dragging: with the primary button where the caller allows it, else with Space held or the middle button.

import { type PointerEvent, useEffect, useRef, useState } from 'react';
import { isField } from '../../ui/keys.ts';
import type { LayerKey } from '../../ui/layer-keys.ts';
import { panView, type View } from './view.ts';

export function useDragPan(frame: HTMLElement | null, changeView: (change: (view: View) => View) => void) {
  const last = useRef<{ clientX: number; clientY: number } | null>(null);
  const [panning, setPanning] = useState(false);
  const [spaceHeld, setSpaceHeld] = useState(false);

  useEffect(() => {
    const letGo = () => setSpaceHeld(false);
    const onKeyUp = ({ key }: KeyboardEvent) => key === ' ' && letGo();
    window.addEventListener('keyup', onKeyUp, true);
    window.addEventListener('blur', letGo);
    return () => {
      window.removeEventListener('keyup', onKeyUp, true);
      window.removeEventListener('blur', letGo);
    };
  }, []);

  return {
    panning,
    spaceHeld,
    /** Space stays with a field, and with a button that the keyboard has reached. */
    onSpace(event: LayerKey) {
      if (isField(event.target) || event.target instanceof HTMLButtonElement) return;
      event.preventDefault();
      setSpaceHeld(true);
    },
    startPan({ pointerId, clientX, clientY }: PointerEvent) {
      frame?.setPointerCapture(pointerId);
      last.current = { clientX, clientY };
      setPanning(true);
    },
    onPointerMove({ clientX, clientY }: PointerEvent) {
      if (!last.current || !frame) return;
      const { width, height } = frame.getBoundingClientRect();
      const [dx, dy] = [(clientX - last.current.clientX) / width, (clientY - last.current.clientY) / height];
      last.current = { clientX, clientY };
      changeView((view) => panView(view, dx, dy));
    },
    endPan() {
      last.current = null;
      setPanning(false);
    },
  };
}
