// Drawing a blur box with the keys, for whatever picture has the focus.

import { type KeyboardEvent, useState } from 'react';
import { clamp } from '../../../shared/numbers.ts';
import type { Rect } from '../../../shared/rects.ts';
import { arrowOf } from '../../ui/keys.ts';

const FIRST_BOX: Rect = [0.4, 0.4, 0.2, 0.1];
const LEAST_SHARE = 0.01;
const KEYS_HINT = 'Enter begins a blur box and draws it. The arrows move it, and with Shift they size it.';

function changedByKey([x, y, w, h]: Rect, by: { x: number; y: number }, sizes: boolean): Rect {
  const [dx, dy] = [by.x / 100, by.y / 100];
  if (sizes) return [x, y, clamp(w + dx, LEAST_SHARE, 1 - x), clamp(h + dy, LEAST_SHARE, 1 - y)];
  return [clamp(x + dx, 0, 1 - w), clamp(y + dy, 0, 1 - h), w, h];
}

/** A box that is made with the keys. Leaving it draws it: whoever has placed it believes that something is hidden. */
export function useKeyedBox(onDraw: (box: Rect) => void) {
  const [box, setBox] = useState<Rect | null>(null);

  function finish() {
    setBox(null);
    if (box) onDraw(box);
  }

  function onKeyDown(event: KeyboardEvent) {
    if (event.target !== event.currentTarget) return;
    const by = arrowOf(event.key);
    if (event.key === 'Enter') {
      // Held down, it would draw one box after another.
      if (!event.repeat) box ? finish() : setBox(FIRST_BOX);
    } else if (box && event.key === 'Escape') setBox(null);
    else if (box && by) setBox(changedByKey(box, by, event.shiftKey));
    else return;
    event.preventDefault();
    event.stopPropagation();
  }

  return { box, props: { tabIndex: 0, role: 'application', 'aria-label': KEYS_HINT, onKeyDown, onBlur: finish } };
}
