// Judges a folder that is meant to hold a library: is it free, a library already, or in the way of one?

import { checkNetworkPath } from '../../kit/network-guard.ts';
import { isLexicallyUnder } from '../../kit/path-confine.ts';
import { MARKER_MESSAGES, type MarkerAnswer } from '../download/marker-download.ts';
import { hasNotArrived, readIdentity, sameLibraryId } from '../identity/identity-file.ts';
import { findAncestorLibrary, realFolder, scanBelow } from '../library-bounds.ts';

/**
 * The keys are also part of the verdict type: a verdict added here is refused with its text at
 * once, with no other change in this file.
 */
const REFUSALS = Object.freeze({
  'inside-library':
    'Libraries can’t be nested here — this folder is inside another Ostrel library. Choose a folder outside it.',
  'contains-library':
    'Libraries can’t be nested here — this folder already contains another Ostrel library inside it. Choose a different folder.',
  'overlaps-current':
    'That folder is inside your current library, or contains it. Choose a folder outside your current library.',
  syncing: 'This folder’s library isn’t on this computer yet. Download the folder from your cloud, then try again.',
  'download-failed': MARKER_MESSAGES.other,
  unreadable: 'This folder has a Ostrel library file that can’t be read. Choose a different folder.',
  'too-large':
    'That folder is too large to check for other libraries. Choose an empty folder, or create a new one for your library.',
});

export type DestinationVerdict =
  keyof typeof REFUSALS | 'unchanged' | 'download-cancelled' | 'same-library' | 'other-library' | 'clear';

export interface DestinationScan {
  verdict: DestinationVerdict;
  /** The library that is in the way. */
  at?: string;
  /** Who the library in the folder is. */
  id?: string;
  /** Why the download failed. */
  error?: string;
}

interface Destination {
  target: string;
  sourceRoot: string;
  sourceId: string | null;
  dirLimit?: number;
  /** Brings down an identity file that is still in the cloud; without it such a folder is "syncing". */
  fetchMarker?: ((folder: string) => Promise<MarkerAnswer>) | null;
}

/** Null for a verdict that may be accepted. */
export function refusalMessage(verdict: DestinationVerdict): string | null {
  // The wider type allows a lookup by any verdict. One without a text, such as "clear" or
  // "unchanged", comes out as null.
  const texts: Partial<Record<DestinationVerdict, string>> = REFUSALS;
  return texts[verdict] ?? null;
}

/**
 * True when either folder lies within the other. It compares the paths as text, so both must be
 * resolved first.
 */
export const overlap = (a: string, b: string): boolean => isLexicallyUnder(a, b) || isLexicallyUnder(b, a);

async function judgeContent(folder: string, dirLimit?: number): Promise<DestinationScan> {
  const { verdict, own, at } = await scanBelow(folder, { dirLimit });
  // `own` outweighs the rest: a folder that is itself a library is "other-library" even if the
  // scan below it found a nested one or hit its limit.
  if (own || verdict === 'documents') return { verdict: 'other-library' };
  return { verdict, ...(at && { at }) };
}

export async function scanDestination(destination: Destination): Promise<DestinationScan> {
  const { sourceId, fetchMarker } = destination;
  // Comes before `realFolder`, which is the first step here to touch the disk at the target.
  if (!(await checkNetworkPath(destination.target)).ok) return { verdict: 'unreadable' };
  const [target, source] = await Promise.all([realFolder(destination.target), realFolder(destination.sourceRoot)]);
  // Tested before the overlap, so that choosing the current folder again is reported as no change
  // and not as a refusal.
  if (target === source) return { verdict: 'unchanged' };
  if (overlap(target, source)) return { verdict: 'overlaps-current' };
  // Looks only above the target; a library in the target itself is judged by its identity further
  // down.
  const at = await findAncestorLibrary(target);
  if (at) return { verdict: 'inside-library', at };

  let identity = await readIdentity(target);
  if (fetchMarker && hasNotArrived(identity)) {
    const fetched = await fetchMarker(target);
    // A cancelled answer may also carry `ok: false`, so it must be caught before the failure, or
    // it would be shown as an error.
    if ('canceled' in fetched) return { verdict: 'download-cancelled' };
    if (!fetched.ok) return { verdict: 'download-failed', error: fetched.error };
    // The download changed only the disk, so the identity is read again. If it is still
    // "deferred", the scan ends as "syncing".
    identity = await readIdentity(target);
  }
  if (identity.state === 'ready') {
    // Without a source id nothing can be the same, so any readable identity counts as another
    // library.
    const isSame = sourceId !== null && sameLibraryId(sourceId, identity.id);
    return { verdict: isSame ? 'same-library' : 'other-library', id: identity.id };
  }
  // No identity file doesn't mean a free folder: it can hold documents, a bare hidden folder or
  // libraries further down, so its content decides.
  if (identity.state === 'absent') return judgeContent(target, destination.dirLimit);
  return { verdict: identity.state === 'deferred' ? 'syncing' : 'unreadable' };
}
