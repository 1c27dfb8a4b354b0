// What a save notes about the standing of its file. A copy that somebody opens as one and writes on is then the later
// text of two with one id: it says that it is a copy, or it would pass for the SOP. A marked copy becomes the SOP itself
// once nothing is left beside which it stands; a file that is only on its way, or away for a moment, is not gone.

import { isLibraryCopyToken } from '../../../shared/listing.ts';
import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { pathExists } from '../../kit/files.ts';
import { isMarked, keptCopyMarker } from '../../packages/kept-copy.ts';
import type { DraftStates } from '../draft-state.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';

interface Saved {
  token: string;
  pkg: string;
  doc: StoredManifest;
}

export async function copyMarkFor(
  { library, files }: DocumentsSurroundings,
  drafts: DraftStates,
  { token, pkg, doc }: Saved,
): Promise<Pick<StoredManifest, 'kept_copy'>> {
  if (!isMarked(doc) && !isLibraryCopyToken(token)) return {};
  const isCopy = await drafts.isListedCopy(pkg, doc);
  if (isCopy === isMarked(doc)) return {};
  if (isCopy) return { kept_copy: keptCopyMarker({ of: doc.id, from: null, nowIso: textOr(doc.updated_at) }) };
  const original = textOr(fieldsOf(doc.kept_copy).of);
  const place = library.index.pathOf(original);
  const isAway = place ? !(await pathExists(place, files)) : library.index.lastKnownPathOf(original) !== null;
  if (isAway) return {};
  return (await library.lineageFiles(textOr(doc.lineage_id))).maybeSyncing ? {} : { kept_copy: null };
}
