// A small floating layer at the pointer or under a button. It stays inside the window, takes the keys, and closes
// on a press outside it, on Escape, on a scroll and on a resize.

import { type ComponentProps, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import { classes } from './classes.ts';
import { tabStopsOf, useLayerKeys } from './layer-keys.ts';
import './Popover.css';

const WINDOW_MARGIN = 8;
const BUTTON_GAP = 4;

/** A point of the window, or the button it hangs under. A press on that button is left to the button. */
export type Anchor = { x: number; y: number } | HTMLElement;

export interface PopoverProps extends Omit<ComponentProps<'div'>, 'ref' | 'popover'> {
  /** Its name for screen readers. */
  label: string;
  anchor: Anchor;
  onClose(): void;
}

function cornerUnder(button: HTMLElement) {
  const { left, bottom } = button.getBoundingClientRect();
  return { x: left, y: bottom + BUTTON_GAP };
}

function place(popover: HTMLElement, anchor: Anchor) {
  const { x, y } = anchor instanceof HTMLElement ? cornerUnder(anchor) : anchor;
  const inside = (wanted: number, room: number) =>
    `${Math.max(WINDOW_MARGIN, Math.min(wanted, room - WINDOW_MARGIN))}px`;
  popover.style.left = inside(x, window.innerWidth - popover.offsetWidth);
  popover.style.top = inside(y, window.innerHeight - popover.offsetHeight);
}

function useDismissal(popover: RefObject<HTMLElement | null>, anchor: Anchor, onClose: () => void) {
  const dismiss = useEffectEvent(({ target, type }: Event) => {
    const isWithin = (area: unknown) => area instanceof Node && target instanceof Node && area.contains(target);
    if (!isWithin(popover.current) && !(type === 'mousedown' && isWithin(anchor))) onClose();
  });
  useEffect(() => {
    const listening = new AbortController();
    const listen = (type: string) =>
      window.addEventListener(type, dismiss, { capture: true, signal: listening.signal });
    listen('mousedown');
    listen('resize');
    // A scroll is reported with the next frame; one from before the opening must not close it.
    const frame = requestAnimationFrame(() => listen('scroll'));
    return () => {
      cancelAnimationFrame(frame);
      listening.abort();
    };
  }, []);
}

/** The focus starts on the element with `data-autofocus`, else on the first control, and goes back afterwards. */
export function Popover({ label, anchor, onClose, onKeyDown, className, ...rest }: PopoverProps) {
  const popover = useRef<HTMLDivElement>(null);
  const takeKey = useLayerKeys(popover, onClose);
  useDismissal(popover, anchor, onClose);

  useLayoutEffect(() => {
    const element = popover.current;
    if (!element) return;
    const opener = document.activeElement;
    element.showPopover();
    const first = element.querySelector<HTMLElement>('[data-autofocus]') ?? tabStopsOf(element)[0] ?? element;
    first.focus({ preventScroll: true });
    return () => {
      const hasFocus = element.contains(document.activeElement) || document.activeElement === document.body;
      if (hasFocus && opener instanceof HTMLElement) opener.focus({ preventScroll: true });
    };
  }, []);

  // After every drawing, since the content may have grown.
  useLayoutEffect(() => {
    if (popover.current) place(popover.current, anchor);
  });

  return (
    <div
      ref={popover}
      popover="manual"
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      className={classes('popover', className)}
      onKeyDown={(event) => {
        onKeyDown?.(event);
        takeKey(event);
      }}
      {...rest}
    />
  );
}
