// Review as this user sees it at this moment. Role, account and library are asked anew every time.

import type { Reply } from '../../shared/reply.ts';
import type { MarkerNote } from '../../shared/requests/review.ts';
import type { SeenPackage } from '../packages/package-reader.ts';
import type { Tip } from '../versions/store.ts';
import { isFresh, readClaim } from './arrivals/claim.ts';
import { findHeld, firstNote, heldReplacementFor } from './arrivals/held-sops.ts';
import { createKnownCards, listHeld } from './arrivals/listing.ts';
import { writeOwnerName } from './arrivals/markers.ts';
import { EVERY_OWNER, type OwnerKeys, ownHeldDir } from './arrivals/owner-folders.ts';
import { findProposalPath } from './proposals/pending-area.ts';
import { reviewScope } from './scope.ts';
import type { ReviewSurroundings } from './surroundings.ts';

export type Lookups = ReturnType<typeof createLookups>;

export function createLookups({
  area,
  library,
  documents,
  versions,
  capabilities,
  owner,
  reviewerName,
}: ReviewSurroundings) {
  const { index } = library;
  const known = createKnownCards();
  const scope = () => reviewScope(capabilities());
  const ownHeldKeys = () => owner.keys(capabilities().libraryId);
  const ownReadKeys = () => [...new Set([...ownHeldKeys(), ...owner.legacyKeys()])];

  function visibleKeys(): OwnerKeys {
    const { see } = scope();
    if (see === 'all') return EVERY_OWNER;
    return see === 'own' ? ownReadKeys() : [];
  }

  /** An id that the library has is never one of Review's, whatever files lie there. */
  const unlessInLibrary =
    <T>(find: (token: string) => Promise<T | null>) =>
    async (token: string): Promise<T | null> =>
      index.pathOf(token) === null ? find(token) : null;

  const decidedBy = (id: string): Promise<MarkerNote | null> => firstNote(area(), visibleKeys(), id);

  /** A decision takes the package away before it leaves its note; until then its claim says who it is. */
  async function handledBy(id: string): Promise<MarkerNote | null> {
    const claimed = await firstNote(area(), visibleKeys(), id, readClaim);
    const done = await decidedBy(id);
    return done ?? (claimed && isFresh(claimed, area().clock.now()) ? claimed : null);
  }

  /** The lineage's current version; null when the library has no such SOP. */
  async function currentOf(lineageId: string, tag = 'review'): Promise<Reply<Tip> | null> {
    if (index.siblingsOf(lineageId).length === 0) await index.refreshAfterMiss();
    const [listed] = index.siblingsOf(lineageId);
    const found = listed && (await documents.resolveActionTargetFor(listed.id, { hydrate: true, tag }));
    if (!found) return null;
    return found.ok ? { ok: true, ...found.target } : found;
  }

  /** The same with its bytes on this disk. The caller holds the lineage's lock. */
  async function seeCurrent(lineageId: string): Promise<Reply<{ tip: SeenPackage }, { inCloud?: true }> | null> {
    const found = await currentOf(lineageId, 'publish-version');
    if (!found?.ok) return found;
    const download = await versions.download(found.tipPath);
    return download.ok
      ? { ok: true, tip: await area().packages.seePackage(found.tipPath) }
      : { ...download, inCloud: true };
  }

  return {
    scope,
    ownHeldKeys,
    ownReadKeys,
    visibleKeys,
    decidedBy,
    handledBy,
    currentOf,
    seeCurrent,
    isVisible: () => scope().see !== 'none',
    listVisible: () => listHeld(area(), visibleKeys(), index.pathOf, known),
    listEverybodys: () => listHeld(area(), EVERY_OWNER, index.pathOf, known),
    heldFor: unlessInLibrary((token) => findHeld(area(), visibleKeys(), token)),
    heldByAnybody: unlessInLibrary((token) => findHeld(area(), EVERY_OWNER, token)),
    doneFor: unlessInLibrary((token) => firstNote(area(), visibleKeys(), token)),
    replacementFor: unlessInLibrary((token) => heldReplacementFor(area(), visibleKeys(), token)),
    proposalPathFor: unlessInLibrary((token) => findProposalPath(area(), token)),
    ownDir: () => ownHeldDir(area(), ownHeldKeys()),
    /** Never fails: a card can do without its maker's name. */
    nameOwner: (dir: string) => writeOwnerName(area(), dir, reviewerName()).catch(() => false),
  };
}
