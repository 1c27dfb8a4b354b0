// For an answer that is worth only a short wait.

import type { Clock } from '../../shared/clock.ts';

/** Null when it takes longer. The work goes on all the same. */
export function within<T>(ms: number, work: Promise<T>, clock: Pick<Clock, 'after'>): Promise<T | null> {
  const late = Promise.withResolvers<null>();
  return Promise.race([work, late.promise]).finally(clock.after(ms, () => late.resolve(null)));
}
