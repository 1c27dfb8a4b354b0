// What the pages are told of a library's identity, and the notice on its surroundings.

import type { RegistrationState } from '../../../shared/capabilities.ts';
import type { IdentityNotice, LibraryIdentityView, LocationFlag } from '../../../shared/library-identity.ts';
import type { IdentityResult } from './library-identity.ts';
import type { LocationFlags } from './location-flags.ts';

/**
 * The length is counted in UTF-16 units after the unfit characters are gone, so removed characters
 * do not use it up.
 */
const LIMITS = Object.freeze({ labelLength: 120, flags: 20 });
// Folder names come from anybody: line breaks, direction marks and separators must not shape the notice.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const UNFIT = /[\u0000-\u001f\u007f\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
/**
 * Separators are dropped, not replaced: a label `a/b` becomes `ab`.
 */
const SEPARATORS = /[/\\]/g;

/**
 * The labels and `movedTo` are still raw here. They are cleaned in `rendererIdentity`, so anything
 * else that shows them to people has to clean them itself.
 */
export type FlaggedIdentity = IdentityResult & LocationFlags;

/**
 * The freeze covers the fields but not the arrays in them. Whoever holds this shared object must
 * leave those unchanged.
 */
export const PENDING_VIEW: LibraryIdentityView = Object.freeze({
  id: null,
  state: 'pending',
  reason: null,
  minted: false,
  duplicates: [],
  nesting: [],
  registration: null,
  notice: null,
  movedTo: null,
});

/**
 * Empty labels are dropped before the list is cut to 20, so a folder name made up of nothing but
 * unfit characters takes no place from a readable one. The result consists of new objects, and the
 * given flags stay as they were.
 */
function cleanFlags(flags: LocationFlag[]): LocationFlag[] {
  return flags
    .map(({ kind, label }) => ({
      kind,
      label: label.replace(UNFIT, '').replace(SEPARATORS, '').slice(0, LIMITS.labelLength),
    }))
    .filter(({ label }) => label !== '')
    .slice(0, LIMITS.flags);
}

const EMPTIED: IdentityNotice = {
  title: 'Your library isn’t in this folder any more',
  detail:
    'The folder is empty, so Ostrel has started a new library in it. If you renamed or moved the old folder, nothing in it has changed: choose it under Library Location in the settings. If you deleted it, look in the Trash.',
};

/**
 * Puts the labels into the text as they are, so the flags must have been through `cleanFlags`.
 * Gives null when there is nothing to report.
 */
export function locationNotice(flags: LocationFlag[], registration: RegistrationState | null): IdentityNotice | null {
  const labelsOf = (kind: LocationFlag['kind']) =>
    flags.filter((flag) => flag.kind === kind).map(({ label }) => `“${label}”`);
  // Stays a list because the opening sentence depends on the count. The three below are joined to
  // strings, and an empty one is falsy, which keeps its paragraph out.
  const copies = labelsOf('library-copy');
  const around = labelsOf('inside-library').join(', ');
  const inside = labelsOf('contains-library').join(', ');
  const identityCopies = labelsOf('identity-copy').join(', ');
  const copiesOpening =
    copies.length === 1
      ? 'A folder next to this library holds a copy of it'
      : 'Folders next to this library hold copies of it';

  // Several causes can hold at once, and each adds its own paragraph. The order here is the order
  // in which people read them.
  const paragraphs = [
    copies.length > 0 &&
      `${copiesOpening}: ${copies.join(', ')}. Copies of one library share its identity, so a change to who can use one would apply to every copy. Check which folder is the one you use, then delete or move the other. Ostrel won’t change either.`,
    registration === 'elsewhere' &&
      'This library belongs to another organization in Ostrel. That usually means the folder was copied from someone else’s library, and copies share its identity. Ostrel hasn’t changed anything. To work on these SOPs separately, start a new library and add them to it as files.',
    registration === 'barred' &&
      'Your organization doesn’t allow personal libraries, so this one is read-only. Ask your admin to add this library to the organization.',
    around &&
      `This library is inside another Ostrel library (${around}). Libraries can’t be nested, so each keeps its own SOPs and neither shows the other’s. Move this library’s folder out of it, or use that library instead.`,
    inside &&
      `This library has another Ostrel library inside it: ${inside}. Libraries can’t be nested, so its SOPs aren’t shown here. Move that folder out of this library, or switch to it to work in it.`,
    identityCopies &&
      `This library’s identity file has a duplicate copy (${identityCopies}), usually left by a sync conflict. It is harmless; you can delete it from the hidden .ostrel_library folder.`,
  ].filter(Boolean);
  if (paragraphs.length === 0) return null;

  const detail = paragraphs.join('\n\n');
  // The title names one cause while the text keeps them all. With a copy next door and the answer
  // 'elsewhere', the title is 'Duplicate library' and both paragraphs follow.
  if (copies.length > 0) return { title: 'Duplicate library', detail };
  if (registration === 'elsewhere') return { title: 'Registered to another organization', detail };
  return { title: around || inside ? 'Nested library' : 'Library identity conflict', detail };
}

/**
 * `answer` is the registry's word on this result's id, or null while there is none.
 */
export function rendererIdentity(
  result: FlaggedIdentity,
  answer: RegistrationState | null = null,
): LibraryIdentityView {
  // Lower case is also the form in which a run hands the id to the registration, so both sides can
  // be compared directly.
  const id = result.id?.toLowerCase() ?? null;
  // Duplicates and the registration speak about an id, so they are dropped without one. Nesting is
  // about the folder and stays, which is how a refused folder still gets its notice.
  const duplicates = id ? cleanFlags(result.duplicates) : [];
  const nesting = cleanFlags(result.nesting);
  const registration = id ? answer : null;
  // An emptied folder takes the place of any other notice: flags and registration are still in the
  // view, but the text is about the library that has gone.
  return Object.freeze({
    id,
    state: result.state,
    // The reason of an error is its message, which may hold paths; that stays in the log.
    reason: result.state === 'error' ? null : result.reason,
    minted: result.minted,
    duplicates,
    nesting,
    registration,
    notice: result.emptied ? EMPTIED : locationNotice([...duplicates, ...nesting], registration),
    movedTo: result.movedTo?.replace(UNFIT, '') ?? null,
  });
}
