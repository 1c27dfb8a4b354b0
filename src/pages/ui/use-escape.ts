import { useEffect, useEffectEvent } from 'react';

/** Dialogs and menus keep their keys to themselves, so this hears only an Escape that is meant for the screen. */
export function useEscape(onEscape: (() => unknown) | null): void {
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'Escape' && !event.defaultPrevented && !event.repeat) onEscape?.();
  });
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}
