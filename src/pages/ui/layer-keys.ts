// Exactly one layer has the keys: the page, or the dialog or popover that opened last.

import { type KeyboardEvent as ReactKeyboardEvent, type RefObject, useEffectEvent, useLayoutEffect } from 'react';

const CONTROLS = 'a[href], button, input, select, textarea, [tabindex]';
const TAB_STOPS = `:is(${CONTROLS}):not(:disabled, [type="radio"]:not(:checked, :indeterminate))`;

export type LayerKey = KeyboardEvent | ReactKeyboardEvent;

/** Bottom to top. */
const layers: HTMLElement[] = [];

export function tabStopsOf(layer: HTMLElement): HTMLElement[] {
  const candidates = [...layer.querySelectorAll<HTMLElement>(TAB_STOPS)];
  return candidates.filter((stop) => stop.tabIndex >= 0 && stop.checkVisibility({ visibilityProperty: true }));
}

/** Left alone, Tab would go from the last control out to the window's own frame. */
function keepTabInside(layer: HTMLElement, event: LayerKey) {
  const stops = event.shiftKey ? tabStopsOf(layer).reverse() : tabStopsOf(layer);
  const ahead = event.shiftKey ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING;
  const focused = layer.querySelector(':focus');
  if (focused && stops.some((stop) => focused.compareDocumentPosition(stop) & ahead)) return;
  event.preventDefault();
  stops[0]?.focus();
}

/**
 * Makes `layer` the top layer while it is mounted. Its element must take the returned function as `onKeyDown`.
 * `onKey` hears each key that the layer gets, wherever the focus is.
 */
export function useLayerKeys(
  layer: RefObject<HTMLElement | null>,
  onEscape: (() => void) | undefined,
  onKey?: (event: LayerKey) => void,
) {
  function takeKey(event: LayerKey) {
    event.stopPropagation();
    if (event.defaultPrevented || !layer.current) return;
    onKey?.(event);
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
