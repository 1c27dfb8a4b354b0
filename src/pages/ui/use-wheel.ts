import { useEffect, useEffectEvent } from 'react';

/**
 * Gives the element's wheel to `onWheel` alone: nothing behind it scrolls, and the browser does not zoom.
 * React's own `onWheel` is passive and could not prevent either.
 */
export function useWheel(element: HTMLElement | null, onWheel: (event: WheelEvent) => void): void {
  const take = useEffectEvent((event: WheelEvent) => {
    event.preventDefault();
    event.stopPropagation();
    onWheel(event);
  });
  useEffect(() => {
    const listener = (event: WheelEvent) => take(event);
    element?.addEventListener('wheel', listener, { capture: true, passive: false });
    return () => element?.removeEventListener('wheel', listener, { capture: true });
  }, [element]);
}
