// Long work that was called off ends with this error. Whoever waits for it tells it from a failure by its mark.

import { fieldsOf } from '../../shared/plain.ts';

export const cancelledError = (message = 'The import was cancelled.') =>
  Object.assign(new Error(message), { cancelled: true });

export const isCancelled = (error: unknown): boolean => fieldsOf(error).cancelled === true;

/** Ends the wait at once when the work is called off. What `work` has begun goes on unheard. */
export async function unlessCancelled<Result>(signal: AbortSignal | undefined, work: Promise<Result>): Promise<Result> {
  if (!signal) return work;
  const { promise: calledOff, reject } = Promise.withResolvers<never>();
  const stop = () => reject(signal.reason);
  signal.addEventListener('abort', stop);
  if (signal.aborted) stop();
  return Promise.race([work, calledOff]).finally(() => signal.removeEventListener('abort', stop));
}

export function stopIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelledError();
}
