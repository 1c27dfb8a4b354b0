/*
 * Puts texts of 2 ** 20 characters into the files of a library and checks that the answers built
 * from those files stay short. The files are first made through ordinary requests, so that their
 * places and ids are right, and then rewritten on disk with the huge fields. After the index has
 * been refreshed, the list, the history, the waiting cards and one process are asked for.
 */
import { randomUUID } from 'node:crypto';
import { globSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { addProcessRequests, noteStep, writeProcess } from '../../../test/support/process-room.ts';
import { reviewTeam } from '../../../test/support/review-team.ts';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { allDocs } from '../../shared/listing.ts';

/**
 * That is 1,048,576 characters, so a single one that reached an answer uncut would pass the limit
 * of 300,000 more than three times over.
 */
const HUGE = 'x'.repeat(2 ** 20);
const ENDLESS = {
  title: HUGE,
  author: HUGE,
  department: HUGE,
  category: HUGE,
  overview: HUGE,
  version: HUGE,
  created_at: HUGE,
  updated_at: HUGE,
  version_note: HUGE,
  modified_by: HUGE,
  proposed_by: HUGE,
  parent_opened_updated_at: HUGE,
  tags: [HUGE],
  warnings: [HUGE],
  changelog: [{ version: HUGE, date: HUGE, change: HUGE }],
};

test('files with endless texts make neither the list nor Review, the history or a process answer with them', async () => {
  const { root, ann, id } = await reviewTeam();
  const { openProcess } = addProcessRequests(ann);
  await ann.write('Vat');
  await ann.holdEdit(id, 'second');
  await ann.propose(id);
  for (const name of globSync('{*,.ostrel_library/{arrivals,pending}/*/*}.ostrel', { cwd: root })) {
    const file = path.join(root, name);
    // The huge fields come last and win. The ids and the pending mark are not among them and stay,
    // or the files would no longer be found.
    await writeSop(file, { ...(await readSop(file)).manifest, ...ENDLESS });
  }
  const old = randomUUID();
  await writeSop(path.join(root, `.ostrel_library/versions/${id}/${old}.ostrel`), {
    ...ENDLESS,
    id: old,
    lineage_id: id,
  });
  const place = writeProcess(root, 'week', { title: HUGE, author: HUGE, steps: [noteStep(HUGE, HUGE)] });
  await ann.library.index.refresh();

  const [listing, history] = [await ann.ask('library-list'), await ann.ask('lineage-history', id)];
  const waiting = await ann.list();
  const sizes = [listing, history, waiting].map((reply) => JSON.stringify(reply).length);
  expect(sizes.filter((size) => size > 300_000)).toEqual([]);
  // A short answer could also mean that the files were left out, so the counts show that they are
  // still there.
  expect([allDocs(listing.tree).length, history.ok && history.versions.length, waiting.items.length]).toEqual([
    1, 2, 2,
  ]);
  expect((await openProcess(place)).steps).toHaveLength(1);
});
