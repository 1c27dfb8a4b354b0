// The forms of the ids by which the program and the service name organisations and libraries.

const ORG_ID_RE = /^[0-9a-z-]{1,64}$/i;
const LIBRARY_ID_RE = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export const isOrgId = (value: unknown): value is string => typeof value === 'string' && ORG_ID_RE.test(value);

/** In lower case only: that is how it is sent, stored and compared. */
export const isLibraryId = (value: unknown): value is string => typeof value === 'string' && LIBRARY_ID_RE.test(value);

/** A library's id in any letter case, as it is compared; null for anything else. */
export function libraryIdOf(value: unknown): string | null {
  const id = typeof value === 'string' ? value.toLowerCase() : null;
  return isLibraryId(id) ? id : null;
}

/** Enough to tell two libraries apart, for a person and in a log. */
export const shortId = (id: string): string => id.slice(0, 8);
