// What the search for duplicates needs to know of an SOP, taken from its manifest.

import { isOurTitle, MAX_TAGS, type StoredManifest, stepsOf } from '../../../shared/manifest.ts';
import { listOf, textOr, textOrNull } from '../../../shared/plain.ts';
import type { SopCard } from '../../../shared/requests/duplicates.ts';
import { hasInlineImage } from '../../packages/step-image.ts';
import { contentHash } from '../embedding/vector.ts';
import { normalizeTitle } from '../ranking/rank.ts';
import { buildEmbedText } from './embed-text.ts';
import { matchingVector, vectorOfModel } from './fingerprint-cache.ts';

export type Described = ReturnType<typeof describe>;

export const lineageOf = (manifest: StoredManifest): string => textOrNull(manifest.lineage_id) ?? textOr(manifest.id);

export function describe(manifest: StoredManifest) {
  const [text, steps] = [buildEmbedText(manifest), stepsOf(manifest)];
  const hash = text.trim() === '' ? null : contentHash(text);
  const card: SopCard = {
    lineageId: lineageOf(manifest),
    id: textOr(manifest.id),
    title: textOr(manifest.title),
    stepCount: steps.filter((step) => step.step_number).length,
    author: textOrNull(manifest.author),
    createdAt: textOrNull(manifest.created_at),
    tags: listOf(manifest.tags)
      .filter((tag) => typeof tag === 'string')
      .slice(0, MAX_TAGS),
  };
  return {
    card,
    /** Empty for one that nobody has given it. */
    plainTitle: isOurTitle(card.title) ? '' : normalizeTitle(card.title),
    /** Null for an SOP without a word. */
    hash,
    /** The manifest's own fingerprint, when it is of this text. */
    ownVector: hash === null ? null : matchingVector(manifest.embedding_fingerprint, hash),
    /** The same when it may be of an older text, which is better than none. */
    olderVector: vectorOfModel(manifest.embedding_fingerprint),
    hasInlinePicture: steps.some(hasInlineImage),
  };
}
