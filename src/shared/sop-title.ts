// The title that a user gives an SOP which is made from another: usable, and not one the library already has.

import { textOr } from './plain.ts';
import { failure, type Reply } from './reply.ts';

/** In code points. */
export const MAX_SOP_TITLE = 200;

/** Characters that take no room or turn the text round: with them, two titles could look alike and differ. */
export const INVISIBLE_RE = /[\p{Cc}\u00ad\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/u;

export const titleKey = (title: string): string =>
  title.normalize('NFC').split(INVISIBLE_RE).join('').trim().toLowerCase();

export function checkNewSopTitle(given: unknown, existing: readonly string[]): Reply<{ title: string }> {
  const title = textOr(given).normalize('NFC').trim();
  if (title === '') return failure('Give the new SOP a name.');
  if ([...title].length > MAX_SOP_TITLE) return failure(`Use ${MAX_SOP_TITLE} characters or fewer.`);
  if (INVISIBLE_RE.test(title)) return failure('The name has a character that can’t be used.');
  if (existing.map(titleKey).includes(titleKey(title))) {
    return failure('An SOP with this name already exists. Choose another name.');
  }
  return { ok: true, title };
}
