// The line between the two panes. It is dragged, or moved with the arrow keys.

import { type KeyboardEvent, type PointerEvent, useRef } from 'react';

/**
 * Turns drags and arrow keys into a wanted width for the left pane. The parent holds the width;
 * what is sent has passed `clamp`, except the null of a double-click.
 */
const KEY_STEPS: Record<string, number> = { ArrowLeft: -24, ArrowRight: 24 };

interface PaneDividerProps {
  /** Of the left pane. */
  width: number;
  clamp(wanted: number): number;
  /** Null for the default. */
  onChange(width: number | null): void;
}

export function PaneDivider({ width, clamp, onChange }: PaneDividerProps) {
  const grabbedAt = useRef(0);

  function grab({ currentTarget, pointerId, clientX }: PointerEvent) {
    // Capture keeps the moves coming when the pointer leaves the thin line, and tells `drag` that
    // a drag is on.
    currentTarget.setPointerCapture(pointerId);
    // Grabbed at 412 with a width of 400, it keeps 12; a move to 452 then gives 440, without a
    // jump.
    grabbedAt.current = clientX - width;
  }

  function drag({ currentTarget, pointerId, clientX }: PointerEvent) {
    if (currentTarget.hasPointerCapture(pointerId)) onChange(clamp(Math.round(clientX - grabbedAt.current)));
  }

  function onKeyDown({ key }: KeyboardEvent) {
    const step = KEY_STEPS[key];
    if (step) onChange(clamp(width + step));
  }

  return (
    <hr
      className="process-divider"
      tabIndex={0}
      aria-label="Resize the two panes"
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={clamp(0)}
      aria-valuemax={clamp(Number.POSITIVE_INFINITY)}
      title="Drag to resize. Double-click to reset."
      onPointerDown={grab}
      onPointerMove={drag}
      onDoubleClick={() => onChange(null)}
      onKeyDown={onKeyDown}
    />
  );
}
