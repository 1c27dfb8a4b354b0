// A name that somebody else chose, as one line that is safe to show.

import { textOr } from '../../../shared/plain.ts';

const NAME_MAX = 200;
/** The two joiners stay: some scripts and many emoji need them. */
const UNSHOWN = /(?:(?![\u200c\u200d])[\p{Cc}\p{Cf}\s])+/gu;

export function shortText(value: unknown): string | null {
  return [...textOr(value).replace(UNSHOWN, ' ').trim()].slice(0, NAME_MAX).join('') || null;
}
