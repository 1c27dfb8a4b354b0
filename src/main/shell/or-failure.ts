// The shell's requests answer their own failures, so that a page never has to catch.

import { type Failure, failure } from '../../shared/reply.ts';
import { plainSentenceFor } from '../kit/disk-sentences.ts';

/** `fallback` holds the fields that the page reads from a failed reply, too. */
export async function orFailure<const Good, Fallback = unknown>(
  work: () => Good | Promise<Good>,
  fallback?: Fallback,
): Promise<Good | (Failure & Fallback)> {
  try {
    return await work();
  } catch (error) {
    return Object.assign(failure(plainSentenceFor(error)), fallback);
  }
}
