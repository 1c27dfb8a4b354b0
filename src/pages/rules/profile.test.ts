/*
 * Checks how the organisation's value and the user's own are weighed for author and department,
 * and what fills in when both are missing. The table gives both fields the same input, so two
 * different results in a row show where their rules part.
 */
import { expect, test } from 'vitest';
import type { ManagedField } from '../../shared/requests/accounts.ts';
import { assumedOf, defaultAuthor, defaultDepartment } from './profile.ts';

test.each<[string, Partial<ManagedField>, string | null, [string, string]]>([
  ['the user’s own', {}, 'Mine', ['Mine', 'Mine']],
  ['nothing but blanks', {}, '  ', ['Author', 'General']],
  ['a suggestion yields to the user', { value: 'Theirs' }, 'Mine', ['Mine', 'Mine']],
  ['a suggestion fills a gap', { value: 'Theirs' }, null, ['Theirs', 'Theirs']],
  ['a locked value wins', { value: 'Theirs', locked: true }, 'Mine', ['Theirs', 'Theirs']],
  ['only the department can be locked empty', { locked: true, blank: true }, 'Mine', ['Mine', '']],
])('%s', (_name, given, own, expected) => {
  // `given` is spread last, so a row names only what differs from an unlocked field without a
  // value.
  const field = { key: '', locked: false, value: null, ...given };
  const managed = {
    orgId: 'o',
    orgName: 'Org',
    fields: { 'profile.display_name': field, 'profile.department': field },
  };
  const user = { display_name: own, department: own };
  expect([defaultAuthor(managed, user), defaultDepartment(managed, user)]).toEqual(expected);
});

test('an account without a name signs with what stands before the @, and a document may know better', () => {
  const user = { display_name: null, department: 'Lab', email: 'ines.duarte@lab.example' };
  // The address supplies a name to sign with, yet the author still counts as assumed, because only
  // a set name settles it.
  expect([defaultAuthor(null, user), assumedOf(null, user)]).toEqual(['ines.duarte', ['author']]);
  expect(assumedOf(null, { ...user, display_name: 'Ines' })).toBeUndefined();
});
