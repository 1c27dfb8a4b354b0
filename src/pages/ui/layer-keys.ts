// Exactly one layer has the keys: the page, or the dialog or popover that opened last.

import { type KeyboardEvent as ReactKeyboardEvent, type RefObject, useEffectEvent, useLayoutEffect } from 'react';

const TAB_STOPS = 'a[href], :is(button, input, select, textarea):enabled, [tabindex], [contenteditable]';

/** Bottom to top. */
const layers: HTMLElement[] = [];

export function tabStopsOf(layer: HTMLElement): HTMLElement[] {
  const candidates = [...layer.querySelectorAll<HTMLElement>(TAB_STOPS)];
  return candidates.filter((stop) => stop.tabIndex >= 0 && stop.checkVisibility({ visibilityProperty: true }));
}

/** Left alone, Tab would go from the last control out to the window's own frame. */
function keepTabInside(layer: HTMLElement, event: KeyboardEvent | ReactKeyboardEvent) {
  const stops = event.shiftKey ? tabStopsOf(layer).reverse() : tabStopsOf(layer);
  const focused = document.activeElement;
  if (focused !== stops.at(-1) && focused !== layer && layer.contains(focused)) return;
  event.preventDefault();
  stops[0]?.focus();
}

/** Makes `layer` the top layer while it is mounted. Its element must take the returned function as `onKeyDown`. */
export function useLayerKeys(layer: RefObject<HTMLElement | null>, onEscape: (() => void) | undefined) {
  function takeKey(event: KeyboardEvent | ReactKeyboardEvent) {
    event.stopPropagation();
    if (event.defaultPrevented || !layer.current) return;
    if (event.key === 'Tab') keepTabInside(layer.current, event);
    if (event.key !== 'Escape') return;
    // The browser would close a dialog by itself, even one that must stay.
    event.preventDefault();
    if (!event.repeat) onEscape?.();
  }
  const takeStrayKey = useEffectEvent(takeKey);

  useLayoutEffect(() => {
    const element = layer.current;
    if (!element) return;
    // When the focused control is removed or disabled, keys go to the body and would pass the layer by.
    const catchStray = (event: KeyboardEvent) => {
      const isInside = event.target instanceof Node && element.contains(event.target);
      if (layers.at(-1) === element && !isInside) takeStrayKey(event);
    };
    layers.push(element);
    window.addEventListener('keydown', catchStray, true);
    return () => {
      layers.splice(layers.indexOf(element), 1);
      window.removeEventListener('keydown', catchStray, true);
    };
  }, [layer]);

  return takeKey;
}
