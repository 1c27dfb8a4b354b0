/*
 * Feeds short invented histories to fold and checks which version of each lineage comes out as
 * current. Each history is a list of type and subject pairs, and recordsOf turns it into records
 * whose clock value and hash come from the position in the list. The histories are folded once in
 * order and then shuffled with duplicates, and the whole state must stay equal. Two further tests
 * check the reasons that fold gives for dropped records, and those that compare gives where the
 * log and the files differ.
 */
import { expect, test } from 'vitest';
import { currentVersions } from '../../../../test/support/current-versions.ts';
import { seeded } from '../../../../test/support/seeded.ts';
import { atOnce } from '../../kit/in-turns.ts';
import { compare } from '../check/disagreement.ts';
import { fold } from './fold.ts';

type Told = [type: string, subject: object];

const version = (lineage_id: string, version_id: string, parent_version_id: string | null = null, seq = 1): Told => [
  'version',
  { lineage_id, version_id, parent_version_id, seq },
];
const deleted = (target_id: string, target_kind = 'version'): Told => ['tombstone', { target_kind, target_id }];
const edge = (version_id: string, parent_version_id: string | null, seq: number) => ({
  version_id,
  parent_version_id,
  seq,
});
/**
 * The position gives both lc and hash, so the fifth pair becomes lc 4 and hash h4. Inserting a
 * pair into a story shifts the hashes of those behind it.
 */
const recordsOf = (told: Told[]) =>
  told.map(([type, subject], lc) => ({ hash: `h${lc}`, lc, type, subject, device_id: 'dev' }));

const CHAIN = [version('a', 'a1'), version('a', 'a2', 'a1', 2), version('a', 'a3', 'a2', 3)];
/**
 * CHAIN takes h0 to h2, b1 is h3 and the merge is h4, the hash that the unmerge story names. The
 * edge hangs b1 below a3 with number 4, which makes b1 current in a.
 */
const MERGED: Told[] = [
  ...CHAIN,
  version('b', 'b1'),
  ['merge', { keeper_lineage: 'a', consumed_lineage: 'b', edges: [edge('b1', 'a3', 4)] }],
];
/**
 * Called without edges, this gives a split that fold does not carry out on the source: a2 stays in
 * a.
 */
const split = (edges?: object[]): Told => [
  'split',
  { source_lineage: 'a', version_id: 'a2', new_lineage_id: 'n', edges },
];

/**
 * The last part is the expected current version by lineage. A lineage that was deleted or merged
 * away is absent there, while one that stands but has no connected version has null. Where x and y
 * share number 2, y wins by its higher lc. Where a1 is told twice, the telling with lc 0 holds, so
 * the parent 'gone' never counts.
 */
const STORIES: [string, Told[], Record<string, string | null>][] = [
  ['the tip is deleted', [...CHAIN, deleted('a3')], { a: 'a2' }],
  ['a middle version is deleted', [...CHAIN, deleted('a2')], { a: 'a3' }],
  ['the lineage is deleted', [...CHAIN, deleted('a', 'lineage')], {}],
  ['a parent has not arrived', [version('a', 'a1'), version('a', 'a3', 'a2', 3)], { a: 'a1' }],
  [
    'two computers made a second version',
    [version('a', 'a1'), version('a', 'x', 'a1', 2), version('a', 'y', 'a1', 2)],
    { a: 'y' },
  ],
  ['versions name each other', [version('a', 'x', 'y'), version('a', 'y', 'x')], { a: null }],
  [
    'deleted versions name each other',
    [version('a', 'x', 'y'), version('a', 'y', 'x'), version('a', 'z', 'y'), deleted('x'), deleted('y')],
    { a: null },
  ],
  ['a version is told twice', [version('a', 'a1'), version('a', 'a1', 'gone')], { a: 'a1' }],
  ['a merge', MERGED, { a: 'b1' }],
  ['a merge is undone', [...MERGED, ['unmerge', { merge_record: 'h4' }]], { a: 'a3', b: 'b1' }],
  ['a split', [...CHAIN, split([edge('a3', 'a1', 3)]), deleted('a3')], { a: 'a1', n: null }],
  ['a split without edges', [...CHAIN, split(), deleted('a3')], { a: 'a2', n: null }],
];

test.each(STORIES)('%s: one state, in any order and with any duplicates', (_, told, currents) => {
  const [records, random] = [recordsOf(told), seeded(told.length)];
  const state = fold(records);
  expect(Object.fromEntries(currentVersions(state))).toEqual(currents);
  for (let round = 0; round < 20; round++) {
    // Every record stays in at least once and about half come twice, so the set of hashes is the
    // same in each round.
    const shuffled = [...records, ...records.filter(() => random() < 0.5)].sort(() => random() - 0.5);
    expect(fold(shuffled)).toEqual(state);
  }
});

test('what cannot be applied is dropped with its reason', () => {
  const { dropped } = fold([
    {},
    { hash: 'x', lc: 1 },
    { hash: 'y', lc: -1, subject: {} },
    ...recordsOf([['later', {}], version('', 'v')]),
  ]);
  // The first three reasons come while the records are being sorted out, the last two only when
  // they are applied. The empty record lacks everything but is reported once, for the first check
  // that it fails.
  expect(dropped.map(({ reason }) => reason)).toEqual([
    'no-hash',
    'no-subject',
    'bad-lc',
    'unhandled-type:later',
    'version-missing-ids',
  ]);
});

test('each way in which the log can differ from the files has its reason', () => {
  const state = fold(
    recordsOf([
      ...MERGED,
      version('gap', 'g2', 'g1'),
      version('gone', 'x'),
      deleted('gone', 'lineage'),
      version('old', 'o1'),
      version('lost', 'l1'),
    ]),
  );
  // Of the six files only a agrees with the log. The other five and the lineage lost, which has no
  // file, make the six disagreements.
  const files = Object.entries({ a: 'b1', b: 'b1', gap: 'g2', gone: 'x', old: 'o2', new: 'n1' });
  const { lines, ...totals } = atOnce(compare(new Map(files.map(([lineageId, id]) => [lineageId, { id }])), state));
  expect(totals).toMatchObject({ total: 6, agreed: 1, disagreed: 6 });
  expect(lines.map(({ lineage_id, reason, engine }) => `${lineage_id} ${reason} ${engine}`)).toEqual([
    'b engine-sees-merged null',
    'gap engine-pending-gap null',
    'gone engine-sees-tombstoned null',
    'old different-version o1',
    'new engine-has-no-record null',
    'lost resolver-has-no-answer l1',
  ]);
});
