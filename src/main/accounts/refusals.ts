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
