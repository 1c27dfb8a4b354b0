// A kept copy becomes the SOP itself once nothing is left beside which it stands. A file that is only on its way, or
// away for a moment while a sync client moves it, is not gone.

import type { StoredManifest } from '../../../shared/manifest.ts';
import { fieldsOf, textOr } from '../../../shared/plain.ts';
import { isMarked } from '../../packages/kept-copy.ts';
import type { DraftStates } from '../draft-state.ts';
import type { Surroundings } from '../surroundings.ts';

export async function isPromoted({ library }: Surroundings, drafts: DraftStates, pkg: string, doc: StoredManifest) {
  if (!isMarked(doc) || (await drafts.isListedCopy(pkg, doc))) return false;
  const original = textOr(fieldsOf(doc.kept_copy).of);
  if (library.index.pathOf(original) === null && library.index.lastKnownPathOf(original) !== null) return false;
  return !(await library.lineageFiles(textOr(doc.lineage_id))).maybeSyncing;
}
