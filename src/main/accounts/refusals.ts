// How a call that came to nothing is put to the person.

import { textOrNull } from '../../shared/plain.ts';
import { type Failure, failure } from '../../shared/reply.ts';
import type { ServiceAnswer } from './service-client.ts';

export const NOT_AUTHENTICATED = failure('Not authenticated');
export const NETWORK_ERROR = failure('Network error');
export const CHECK_CONNECTION = failure('Network error — check your connection');

/** The service's own sentence, when it gave one. */
export const refusalOf = ({ fields }: ServiceAnswer, otherwise: string): Failure =>
  failure(textOrNull(fields.error) ?? otherwise);

/** For every failure of a call about organisations and libraries that has no sentence of its own. */
export const OFFLINE = 'Couldn’t reach Ostrel. Check your connection and try again.';

/** A refusal that names its case in a word, with the sentence that `sentences` has for it. */
export function refusedAs<Word extends string>(status: Word, sentences: Readonly<Record<string, string>>) {
  return { ...failure(sentences[status] ?? OFFLINE), status };
}
