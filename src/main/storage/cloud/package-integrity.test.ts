/*
 * Feeds errors and sizes to `classifyPackageFailure`, without `state` or `atRest`.
 */
import { expect, test } from 'vitest';
import { codedError } from '../../../shared/errors.ts';
import { classifyPackageFailure } from './package-integrity.ts';

test.each([
  [new Error('incorrect data check'), 1, 'zip-structure', true],
  [codedError('EPKGDAMAGED', 'Damaged.'), 2, 'damaged', false],
  [new Error('odd'), 2, 'changed-during-read', true],
  [new Error('odd'), 1, 'other', false],
])('a read that failed with %s and left size %i is %s', (err, size, reason, syncing) => {
  // `before` has size 1, so size 2 means the file changed. The EPKGDAMAGED row shows that this
  // code outranks such a change.
  const verdict = classifyPackageFailure({ err, before: { mtimeMs: 1, size: 1 }, after: { mtimeMs: 1, size } });
  expect(verdict).toMatchObject({ reason, syncing });
});
