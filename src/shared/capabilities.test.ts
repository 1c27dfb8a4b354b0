/*
 * Checks the rules that turn a library's standing into permissions, as tables of input and
 * expected result. `entry` builds the library records, and the four strings of granted actions
 * build on each other in the way the sets do. The first table covers the full decision with its
 * reason, the second the shorter label for lists, which can differ from it. The last test covers
 * finding an entry by id.
 */
import { expect, test } from 'vitest';
import {
  ACTIONS,
  capabilitiesFor,
  type LibraryEntry,
  type LibraryStanding,
  libraryEntry,
  libraryRoleFor,
} from './capabilities.ts';

/**
 * By default a managed library, not linked and without a role of its own, so a case names only
 * what departs from that.
 */
function entry(orgRole: string, more: Partial<LibraryEntry> = {}): LibraryEntry {
  const org = { id: 'o', name: 'Plant', role: orgRole };
  return { id: 'abc', name: null, mode: 'managed', org, role: null, linked: false, ...more };
}

/**
 * The words must stand in the order of ACTIONS, as the test below filters that list and joins the
 * result with spaces.
 */
const READ = 'read';
const CONTRIBUTE = `${READ} createSop newVersion`;
const EDIT = `${CONTRIBUTE} replaceTip publish delete`;
const MANAGE = `${EDIT} manageLibrary`;

// Several rows pin which rule wins: a link beats the owner's role, a listed library beats the
// registration 'elsewhere', and an admin beats the library role 'reader'. 'Editor' and 'owner' are
// not known library roles, so both fall back to reading.
test.each<[LibraryStanding, string, string, string]>([
  [{ library: entry('owner', { linked: true, mode: 'open' }) }, 'ungoverned', 'linked-personal-library', EDIT],
  [{ library: entry('owner', { mode: 'open' }) }, 'ungoverned', 'open-library', EDIT],
  [{ library: entry('owner'), registration: 'elsewhere' }, 'owner', 'org-owner', MANAGE],
  [{ library: entry('admin', { role: 'reader' }) }, 'admin', 'org-admin', MANAGE],
  [{ library: entry('member', { role: 'editor' }) }, 'editor', 'library-role', EDIT],
  [{ library: entry('member', { role: 'contributor' }) }, 'contributor', 'library-role', CONTRIBUTE],
  [{ library: entry('member', { role: 'Editor' }) }, 'reader', 'member-without-role', READ],
  [{ library: entry('member', { role: 'owner' }) }, 'reader', 'member-without-role', READ],
  [{ registration: 'member-of-owner' }, 'reader', 'member-without-role', READ],
  [{ registration: 'elsewhere' }, 'reader', 'registered-to-another-org', READ],
  [{ registration: 'barred' }, 'reader', 'personal-libraries-disallowed', READ],
  [{ registration: 'unregistered' }, 'reader', 'not-added-to-an-org', READ],
  [{}, 'ungoverned', 'roles-not-yet-known', EDIT],
  [{ registration: 'registered', rolesKnown: true }, 'ungoverned', 'not-registered-to-your-orgs', EDIT],
  [{ registration: 'registered', rolesEverFetched: true }, 'reader', 'registration-unsettled', READ],
  [{ registration: 'offline', rolesKnown: true }, 'reader', 'registration-unsettled', READ],
])('case %#: $1 because $2', (standing, position, reason, granted) => {
  const { can, ...rest } = capabilitiesFor(standing);
  expect(rest).toEqual({ governed: position !== 'ungoverned', position, reason });
  expect(ACTIONS.filter((action) => can[action]).join(' ')).toBe(granted);
});

// The second row is where label and position part: the owner of an open library is labelled
// 'owner', though the table above calls the same library ungoverned.
test.each([
  [entry('owner', { linked: true }), 'editor'],
  [entry('owner', { mode: 'open' }), 'owner'],
  [entry('member', { mode: 'open', role: 'reader' }), 'editor'],
  [entry('member', { role: 'contributor' }), 'contributor'],
  [entry('member'), 'reader'],
])('label %# in a list of libraries is $1', (library, label) => {
  expect(libraryRoleFor(library)).toBe(label);
});

// A null id matches nothing and gives null, not undefined.
test('an entry is found by its id in any case', () => {
  const libraries = [entry('owner')];
  expect([libraryEntry(libraries, 'ABC'), libraryEntry(libraries, null)]).toEqual([libraries[0], null]);
});
