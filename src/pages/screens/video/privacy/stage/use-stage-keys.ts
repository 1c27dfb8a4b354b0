// The review's keys: the arrows go from screen to screen, and Space, while it is held, moves a zoomed picture.

import { type RefObject, useEffect, useEffectEvent, useState } from 'react';
import type { ReviewDesk } from '../../../../state/privacy-review/desk.ts';
import { isField } from '../../../../ui/keys.ts';

/**
 * Listens on the window for the arrows and Space. `isForTheReview` first sorts out keys meant for
 * dialogs, menus and fields. An arrow then moves the desk, and Space sets the held state that
 * tells the stage to pan.
 */
const STEPS: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1 };

function isForTheReview(event: KeyboardEvent): boolean {
  const { target, ctrlKey, metaKey, altKey } = event;
  if (ctrlKey || metaKey || altKey || !(target instanceof Element)) return false;
  if (target.closest('dialog, select, [role="menu"], [role="listbox"]')) return false;
  // The screen itself has the focus: the arrows move the box in hand.
  if (target.matches('[role="application"]') && event.key !== ' ') return false;
  // The slider is let through, as its arrows are handled here too.
  return target.matches('[type="range"]') || !isField(target);
}

/** Answers whether Space is held. */
export function useStageKeys(desk: ReviewDesk, view: RefObject<HTMLElement | null>, isZoomed: boolean): boolean {
  const [isHeld, setHeld] = useState(false);

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!isForTheReview(event)) return;
    const step = STEPS[event.key];
    const isOnButton = event.target instanceof Element && event.target.matches('button, [role="button"]');
    // Space on a button normally presses it. It is taken over only if it is already held, or if
    // the picture is zoomed and the pointer is over it.
    const holdsSpace = event.key === ' ' && (isHeld || !isOnButton || (isZoomed && !!view.current?.matches(':hover')));
    if (step) desk.goTo(desk.get().index + step);
    if (holdsSpace) setHeld(true);
    // Keeps the slider from taking a second step of its own, and the page from scrolling.
    if (step || holdsSpace) event.preventDefault();
  });

  const onKeyUp = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== ' ' || !isHeld) return;
    // A button reacts when Space is let go, so this too must be stopped.
    event.preventDefault();
    setHeld(false);
  });

  // Capturing lets these run before handlers further in. Losing the window also ends the hold,
  // since the keyup may then never arrive.
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    addEventListener('keydown', (event) => onKeyDown(event), { signal, capture: true });
    addEventListener('keyup', (event) => onKeyUp(event), { signal, capture: true });
    addEventListener('blur', () => setHeld(false), { signal });
    return () => listening.abort();
  }, []);
  return isHeld;
}
