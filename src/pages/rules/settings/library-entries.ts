// How an organisation's libraries are named in the settings' lists.

import type { GovernedPosition } from '../../../shared/capabilities.ts';
import type { LibraryWhereabouts, OrgLibraries, OrgLibraryRow } from '../../../shared/requests/organisations.ts';

/**
 * One row of the library picker, either a library or an action such as adding one.
 */
export interface PickerItem {
  value: string;
  name: string;
  /** Tells two entries of one name apart. */
  idTag?: string;
  /**
   * Follows the name directly, so a note that isn't empty brings its own leading dash.
   */
  note?: string;
  tag?: string;
  disabled?: boolean;
  /** It does something, rather than naming something. */
  action?: boolean;
}

/**
 * These share the `value` field with library ids, so whoever handles a choice must compare it with
 * them before taking it for an id.
 */
export const PICK = Object.freeze({
  addNew: '__add-library__',
  addCurrent: '__add-current-folder__',
  remove: '__remove-library__',
});

export const LIBRARY_ROLE_LABELS: Record<GovernedPosition, string> = {
  owner: 'Owner',
  admin: 'Admin',
  editor: 'Editor',
  contributor: 'Contributor',
  reader: 'Reader',
};

export const LIBRARY_STATE_LABELS: Record<LibraryWhereabouts, string> = {
  active: 'open now',
  here: 'on this computer',
  syncing: 'in your cloud',
  network: 'network folder',
  'not-here': 'not on this computer',
};

/**
 * Enough to tell namesakes apart on screen; the full id stays in `value`.
 */
export const shortLibraryId = (id: string): string => id.slice(0, 8);

export const libraryName = ({ name }: OrgLibraryRow): string => name || 'Untitled library';

/**
 * Splits at both kinds of slash and takes the last part that isn't empty, so "C:\Work\SOPs\" gives
 * "SOPs". A path of slashes alone gives an empty string.
 */
export const folderNameOf = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? '';

function libraryEntries(libraries: readonly OrgLibraryRow[], personalOrg: boolean): PickerItem[] {
  // Names that differ only in case or outer spaces count as the same, and so do all libraries
  // without a name, which share "Untitled library".
  const keyOf = (library: OrgLibraryRow) => libraryName(library).trim().toLowerCase();
  const namesakes = Map.groupBy(libraries, keyOf);
  return libraries.map((library) => {
    const { libraryId, state, linked, mode } = library;
    // Shown only outside a personal organisation, and only when the library isn't linked, because
    // "Shared" takes its place below.
    const managedTag = !personalOrg && mode === 'managed' ? 'Managed' : undefined;
    return {
      value: libraryId,
      name: libraryName(library),
      idTag: namesakes.get(keyOf(library))?.length === 1 ? undefined : shortLibraryId(libraryId),
      note: state === 'active' || state === 'here' ? '' : ` — ${LIBRARY_STATE_LABELS[state]}`,
      tag: linked ? 'Shared' : managedTag,
      disabled: state === 'not-here',
    };
  });
}

/**
 * Offers the ways to add a library, from none to two. The checks run from the strictest down: no
 * right to add hides the entries, while a block keeps "New library…" visible but disabled, with
 * the reason as its note.
 */
function addEntries({ canAdd, addBlocked, current }: OrgLibraries): PickerItem[] {
  const addNew = { value: PICK.addNew, name: 'New library…', action: true };
  if (!canAdd) return [];
  if (addBlocked) return [{ ...addNew, note: ` — ${addBlocked}`, disabled: true }];
  // The open folder is offered only while it is unregistered, and then ahead of a new library.
  if (current.registration !== 'unregistered') return [addNew];
  return [{ value: PICK.addCurrent, name: 'Add this folder as a library', action: true }, addNew];
}

/**
 * Puts the libraries first in their given order, then the ways to add one, then removal. An empty
 * list has nothing to remove, so that entry is left out.
 */
export function libraryPickerEntries(listed: OrgLibraries, personalOrg: boolean): PickerItem[] {
  const remove = listed.libraries.length > 0 ? [{ value: PICK.remove, name: 'Remove library…', action: true }] : [];
  return [...libraryEntries(listed.libraries, personalOrg), ...addEntries(listed), ...remove];
}
