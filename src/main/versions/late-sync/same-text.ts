// Which of two files of one SOP could go, because the other holds all that a person wrote in it.

import { isDeepStrictEqual } from 'node:util';
import { holdsSave } from '../../documents/working/ancestry.ts';
import type { SeenPackage } from '../../packages/package-reader.ts';
import { isUserNote, logWithNotes } from '../changes/change-log.ts';
import { hasSameContent } from '../commit/version-fields.ts';

const notesIn = ({ manifest }: SeenPackage) =>
  logWithNotes(manifest)
    .filter(isUserNote)
    .map(({ version_id, change }) => ({ version_id, change }));

/** Beside `other`, which is the same version or has gone on from it, the package holds no text that would be missed. */
export function addsNothing(seen: SeenPackage, other: SeenPackage): boolean {
  const known = notesIn(other);
  return (
    (hasSameContent(seen, other) || holdsSave(seen.manifest, other.manifest)) &&
    notesIn(seen).every((note) => known.some((one) => isDeepStrictEqual(one, note)))
  );
}
