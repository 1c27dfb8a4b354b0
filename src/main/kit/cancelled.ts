// Long work that was called off ends with this error. Whoever waits for it tells it from a failure by its mark.

import { fieldsOf } from '../../shared/plain.ts';

export const cancelledError = (message = 'The import was cancelled.') =>
  Object.assign(new Error(message), { cancelled: true });

export const isCancelled = (error: unknown): boolean => fieldsOf(error).cancelled === true;

export function stopIfCancelled(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw cancelledError();
}
