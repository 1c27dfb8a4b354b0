/*
 * Pins what withNewDefaults fills in for a bare draft and what it leaves alone in one already
 * placed in a lineage.
 */
import { expect, test } from 'vitest';
import { withNewDefaults } from './new-manifest.ts';

test('a new SOP starts a lineage as a draft, unless it brings its place in one', () => {
  // 'a..b' is no valid id, so one is minted; ' A ' and 'a' count as one tag, and five are kept.
  const fresh = withNewDefaults({ id: 'a..b', tags: [' A ', 'a', '', 7, 'B', 'C', 'D', 'E', 'F'] }, 'now');
  expect(fresh).toEqual({
    id: expect.stringMatching(/^[0-9a-f-]{36}$/),
    lineage_id: fresh.id,
    parent_version_id: null,
    version_seq: 1,
    version_pending: true,
    created_at: 'now',
    updated_at: 'now',
    tags: ['A', 'B', 'C', 'D', 'E'],
  });
  const placed = { id: 'b', lineage_id: 'a', parent_version_id: 'a', version_seq: 3, created_at: 'then' };
  expect(withNewDefaults(placed, 'now')).toEqual({ ...placed, updated_at: 'now', tags: ['General'] });
});
