/*
 * Checks how a person's position turns into rights and how those rights shape what the page
 * offers. The capabilities of a reader, a contributor and an editor pass through toLibraryRights
 * once, and the tests share the three frozen results. The contributor is the telling case in the
 * menu and version tests, holding some rights but not the one to change live text.
 */
import { expect, test } from 'vitest';
import { capabilitiesOf } from '../../../test/support/capabilities.ts';
import { filterMenuByRights, type Right, toLibraryRights, versionEditRight, visibleProposals } from './rights.ts';

const reader = toLibraryRights(capabilitiesOf('reader'));
const contributor = toLibraryRights(capabilitiesOf('contributor'));
const editor = toLibraryRights(capabilitiesOf('editor'));

test.each([
  [toLibraryRights(null), ''],
  [reader, 'known'],
  [contributor, 'known create newVersion'],
  [editor, 'known create newVersion editLive restructure move publish remove'],
])('what a $position may do', (rights, granted) => {
  // Filtering on true drops `position`, which is a string or null. The names come out in the order
  // toLibraryRights writes them, so the expected words must keep that order.
  expect(Object.entries(rights).flatMap(([name, value]) => (value === true ? name : []))).toEqual(
    granted.split(' ').filter(Boolean),
  );
});

test.each([
  ['- remove - open - -', 'open'],
  ['open - remove - create', 'open - create'],
  ['remove - move', ''],
])('a contributor sees the menu "%s" as "%s"', (menu, seen) => {
  // Labels missing here, such as "open" and "-", get an undefined need, which the filter lets
  // through.
  const needs: Record<string, Right> = { remove: 'remove', move: 'move', create: 'create' };
  const items = menu.split(' ').map((label) => ({ label, separator: label === '-', need: needs[label] }));
  expect(
    filterMenuByRights(items, contributor)
      .map(({ label }) => label)
      .join(' '),
  ).toBe(seen);
});

test.each([
  [{ version_pending: true }, true],
  [{ version_pending: true, pending_publish: true, parent_version_id: 'v1' }, true],
  [{ version_pending: true, pending_publish: false, parent_version_id: 'v1' }, false],
  [{ version_pending: false }, false],
])('a contributor may edit %o: %s', (doc, allowed) => {
  // The reader has neither right and the editor has both, so only the contributor's answer depends
  // on the document.
  expect([reader, contributor, editor].map((rights) => versionEditRight(rights, doc))).toEqual([false, allowed, true]);
});

test('proposals show only to those who may make versions', () => {
  expect(visibleProposals(contributor, [{ id: 'a' }, { id: 7 }])).toEqual([{ id: 'a' }]);
  expect(visibleProposals(reader, [{ id: 'a' }])).toEqual([]);
});
