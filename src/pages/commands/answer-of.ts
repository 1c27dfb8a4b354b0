import { errorMessage } from '../../shared/errors.ts';
import { type Failure, failure } from '../../shared/reply.ts';

/** The request's reply. One that breaks, or refuses without a word, becomes a refusal with `fallback`. */
export async function answerOf<Answer extends { ok?: boolean; error?: string }>(
  request: Promise<Answer>,
  fallback: string,
): Promise<Answer | Failure> {
  try {
    const reply = await request;
    return reply.ok === false && !reply.error ? failure(fallback) : reply;
  } catch (error) {
    console.error(fallback, `(${errorMessage(error)})`);
    return failure(fallback);
  }
}
