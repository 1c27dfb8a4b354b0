/*
 * Checks the choice of the current version on small lineages written as short strings. Valid ids
 * are single letters here, so joining them spells out the order of contenders and leaves.
 */
import { expect, test } from 'vitest';
import { resolveCurrent, type VersionNode } from './current-version.ts';

/** "B<A 11 kept": B, made from A at 11 o'clock, a kept copy. */
function node(words: string): VersionNode {
  const [names = '', hour] = words.split(' ');
  const [id = '', parent_version_id] = names.split('<');
  const created_at = hour && `2026-01-01T${hour}:00:00.000Z`;
  return { id, parent_version_id, created_at, kept_copy: words.includes('kept'), archived: words.includes('archived') };
}

// In the fifth row K is taken out before the ends are sought, which makes its parent V an end; K
// then comes back behind V in the leaves.
test.each([
  ['nothing valid', ['.. 10'], '', ''],
  ['a child beats its parent, whatever the clocks say', ['A 12', 'B<A 10'], 'B', 'B'],
  ['of two branches the later', ['A 09', 'B<A 10', 'C<A 11'], 'CB', 'CB'],
  ['visible beats archived', ['A 12 archived', 'B 10'], 'BA', 'BA'],
  ['a kept copy gives way, even to its parent', ['V 10', 'K<V 11 kept'], 'V', 'VK'],
  ['but not to the archive', ['V 12 archived', 'K 11 kept'], 'KV', 'KV'],
  ['a kept copy that was built on is no leaf', ['K 10 kept', 'V<K 11'], 'V', 'V'],
  ['a circle', ['A<B 10', 'B<A 11'], 'BA', 'BA'],
  ['equal times go by id, no time comes last', ['C', 'B 10', 'A 10'], 'ABC', 'ABC'],
])('%s', (_what, nodes, contenders, leaves) => {
  const result = resolveCurrent(nodes.map(node));
  const ids = (list: VersionNode[]) => list.map(({ id }) => id).join('');
  // For an empty string `contenders[0]` is undefined, which matches the id of a missing tip.
  expect([result.tip?.id, ids(result.contenders), ids(result.leaves)]).toEqual([contenders[0], contenders, leaves]);
  expect(result.altVersionExists).toBe(leaves.length > 1);
});
