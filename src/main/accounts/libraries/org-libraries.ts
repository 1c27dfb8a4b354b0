// Which libraries of an organisation the user may see, where each lies on this computer, and which to land in.

import { type LibraryEntry, libraryRoleFor } from '../../../shared/capabilities.ts';
import type { OrgLibraryRow } from '../../../shared/requests/organisations.ts';
import { isNetworkPath } from '../../kit/network-guard.ts';
import { sameLibraryId } from '../../storage/identity/identity-file.ts';
import type { KnownRoot } from '../../storage/identity/known-roots.ts';
import { checkSuggestedFolder } from '../../storage/location/suggested-folder.ts';
import type { SuggestedFolder } from '../managed-settings/managed-settings.ts';

/** The folder stays in the main process. */
export type LocatedLibrary = OrgLibraryRow & { root: string | null };

export interface LibrariesHere {
  libraries: readonly LibraryEntry[];
  knownRoots: readonly KnownRoot[];
  suggested: readonly SuggestedFolder[];
  currentRoot: string;
  currentId: string | null;
  platform?: NodeJS.Platform;
}

type Whereabouts = Pick<LocatedLibrary, 'state' | 'root'>;

/** A share is not looked at until the user asks for it: it may hang, and it would be sent their credentials. */
async function locate(libraryId: string, candidates: Iterable<string>, here: LibrariesHere): Promise<Whereabouts> {
  // A folder that is 'active' or 'here' ends the search at once. Otherwise a share and a syncing
  // folder do not displace each other, so the kind met first stays: a share followed by a syncing
  // folder gives 'network'. Of several shares the first is kept, of several syncing folders the
  // last.
  let best: Whereabouts = { state: 'not-here', root: null };
  for (const root of candidates) {
    // The open library is in use already, so it counts as active without a check, even on a share.
    const isOpenOne = root === here.currentRoot && libraryId === here.currentId;
    if (isNetworkPath(root, here.platform) && !isOpenOne) {
      if (best.state === 'not-here') best = { state: 'network', root };
      continue;
    }
    const state = isOpenOne ? 'active' : await checkSuggestedFolder({ ...here, target: root, libraryId });
    if (state === 'active' || state === 'here') return { state, root };
    if (state === 'syncing' && best.state !== 'network') best = { state, root };
  }
  return best;
}

async function rowOf(entry: LibraryEntry, here: LibrariesHere): Promise<LocatedLibrary> {
  const { id, name, linked } = entry;
  // Both ids must match, so a folder suggested by another organisation for the same library is not
  // used.
  const suggestion = here.suggested.find((folder) => folder.libraryId === id && folder.orgId === entry.org.id);
  const suggested = suggestion?.path ? [suggestion.path] : [];
  // A lock without a path for this computer does not count; otherwise the row would have no
  // candidates at all.
  const pathLocked = suggested.length > 0 && suggestion?.locked === true;
  const known = here.knownRoots.flatMap((at) => (sameLibraryId(at.id, id) && !at.unlinkedAt ? [at.root] : []));
  // The open folder first: a copy that was opened once must not make the open library look closed.
  const open = id === here.currentId ? [here.currentRoot] : [];
  // A locked path shuts out even the open folder. The Set keeps the order and drops repeats, so a
  // folder that is both known and suggested is checked once.
  const whereabouts = await locate(id, new Set(pathLocked ? suggested : [...open, ...known, ...suggested]), here);
  const mode = entry.mode === 'open' ? 'open' : 'managed';
  return {
    libraryId: id,
    name,
    mode,
    role: libraryRoleFor(entry),
    ...whereabouts,
    suggested: suggested.length > 0,
    pathLocked,
    linked,
  };
}

export async function orgLibrariesView(orgId: string, here: LibrariesHere): Promise<LocatedLibrary[]> {
  const rows = await Promise.all(
    here.libraries.filter(({ org }) => org.id === orgId).map((entry) => rowOf(entry, here)),
  );
  // Nameless libraries count as '' and come first; the id settles equal names, so the order stays
  // the same from call to call.
  return rows.sort((a, b) => (a.name ?? '').localeCompare(b.name ?? '') || a.libraryId.localeCompare(b.libraryId));
}

export type Landing = { action: 'stay' | 'choose' } | { action: 'open'; row: LocatedLibrary };

/**
 * A sole candidate is opened whatever mruId says. With Lab and Plant both here, mruId must be one
 * of them; if it is null or names a library that has gone, the user chooses.
 */
export function landingFor(list: readonly LocatedLibrary[], mruId: string | null): Landing {
  if (list.some(({ state }) => state === 'active')) return { action: 'stay' };
  // A syncing folder counts only when its path is locked, as no other folder may then stand in for
  // it.
  const openable = list.filter(({ state, pathLocked }) => state === 'here' || (state === 'syncing' && pathLocked));
  const row = openable.length === 1 ? openable[0] : openable.find(({ libraryId }) => libraryId === mruId);
  return row ? { action: 'open', row } : { action: 'choose' };
}
