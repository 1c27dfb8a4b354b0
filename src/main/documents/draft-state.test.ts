// Which file an action reaches when a sync has left a lineage with two visible ones.

import { copyFileSync, existsSync } from 'node:fs';
import { expect, test } from 'vitest';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { done, versionedLibrary } from '../../../test/support/versioned-library.ts';

/**
 * Lies ahead of the system clock, so sorting by creation time alone would take the first version
 * for the newest.
 */
const AHEAD = '2031-01-01T00:00:00.000Z';

test('an early version that comes back does not pass for the current one, though its clock was ahead', async () => {
  const { room, add, grow, commit, slot, visible } = await versionedLibrary();
  const first = await add('guide', 'a', { created_at: AHEAD });
  // The ids come back in the order of the added texts; only the last, the current version, is
  // needed.
  const [, third = ''] = await grow(first, 'b', 'c');
  const lineage = `${(await readSop(visible('guide'))).manifest.lineage_id}`;
  // Puts the archived first version back among the visible files, as a sync could; the refresh
  // then lets the index see two files of one lineage.
  copyFileSync(slot(lineage, first), visible('back again'));
  await room.library.index.refresh();

  const targetOf = async (token: string) => done(await room.documents.resolveActionTargetFor(token)).target;
  expect(await targetOf(third)).toMatchObject({ tipPath: visible('guide'), redirected: false });
  expect(await targetOf(first)).toMatchObject({ tipPath: visible('guide'), redirected: true });

  // Committing under the old token must continue from the third version, and must leave the
  // returned file where it is.
  const fourth = await commit(first);
  expect((await readSop(visible('guide'))).manifest).toMatchObject({ id: fourth, parent_version_id: third });
  expect(existsSync(visible('back again'))).toBe(true);
});

test('an action stays on the opened file when the newest version lies in the archive', async () => {
  const { room, add, slot, visible } = await versionedLibrary();
  const first = await add('guide', 'a');
  const lineage_id = `${(await readSop(visible('guide'))).manifest.lineage_id}`;
  // Naming the first version as parent makes this second visible file its successor in the same
  // lineage.
  const second = await add('other', 'b', { lineage_id, parent_version_id: first });
  const id = crypto.randomUUID();
  // The newest link is written only into the archive slot, so the chain ends in a file that no
  // action may write to.
  await writeSop(slot(lineage_id, id), { id, lineage_id, parent_version_id: second });

  const { target } = done(await room.documents.resolveActionTargetFor(first));
  // The target is the file that was named, not the visible second version, and the log gives the
  // reason.
  expect(target).toMatchObject({ tipPath: visible('guide'), redirected: false });
  expect(room.lines.at(-1)).toContain('refusing rather than writing into the archive');
});
