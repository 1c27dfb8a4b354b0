/*
 * Checks that archive membership ignores letter case, covers both places for versions and matches
 * whole folder names only.
 */
import { expect, test } from 'vitest';
import { isInsideVersionArchive } from './library-store.ts';

test.each([
  ['/lib/.ostrel_library/Versions/l/a.ostrel', true],
  ['/lib/.versions/l/a.ostrel', true],
  ['/lib/.ostrel_library/versions-old/a.ostrel', false],
])('%s is archived: %s', (file, archived) => {
  expect(isInsideVersionArchive('/lib', file)).toBe(archived);
});
