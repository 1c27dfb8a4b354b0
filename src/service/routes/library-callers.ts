// How the caller must stand to the library that a path names. The route table says which for each route.

import { type Answer, type Records, refusal, type UserCall } from '../call.ts';
import type { SeenLibrary } from '../teams/libraries.ts';
import { manages } from '../teams/orgs.ts';

export interface LibraryCall extends UserCall {
  library: SeenLibrary;
}

/** Also for one that exists and is none of the caller's business: knowing an id gives nothing. */
const NO_SUCH_LIBRARY = refusal(404, 'The service doesn’t know that library.');
const FOR_MANAGERS = refusal(403, 'Only the library’s owner or an admin can do this.');

/** A linker is "owner" in his own list, and manages nothing. */
export const managesLibrary = ({ linked, orgRole }: SeenLibrary): boolean => !linked && manages(orgRole);

/** Each answers the refusal, or null. */
const STANDINGS = {
  'whoever sees it': () => null,
  'a linker': ({ linked }) => (linked ? null : NO_SUCH_LIBRARY),
  'its owner or an admin': (library) => (managesLibrary(library) ? null : FOR_MANAGERS),
  'its personal owner': ({ linked, orgId }, userId) =>
    !linked && orgId === userId ? null : refusal(403, 'not_personal'),
} satisfies Record<string, (library: SeenLibrary, userId: string) => Answer | null>;

export function onlyFor(
  standing: keyof typeof STANDINGS,
  answer: (records: Records, call: LibraryCall) => Answer | Promise<Answer>,
) {
  return (records: Records, call: UserCall) => {
    const library = records.libraries.oneSeenBy(call.user.id, call.id.toLowerCase());
    if (!library) return NO_SUCH_LIBRARY;
    return STANDINGS[standing](library, call.user.id) ?? answer(records, { ...call, library });
  };
}
