import { useEffect, useReducer } from 'react';
import { useApp } from '../../commands/context.ts';

/** The time; while `ticking`, the component is drawn again every second. */
export function useNow(ticking: boolean): number {
  const { clock } = useApp();
  const [ticks, tick] = useReducer((count: number) => count + 1, 0);
  // Each tick sets the next.
  useEffect(() => (ticking ? clock.after(1000, tick) : undefined), [clock, ticking, ticks]);
  return clock.now();
}
