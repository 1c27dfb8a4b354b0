// Text that was written for an SOP which has gone meanwhile.

import { readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { textsIn } from '../../../test/support/documents-room.ts';
import { type LoggedComputer, loggedComputer } from '../../../test/support/logged-library.ts';
import { reviewTeam } from '../../../test/support/review-team.ts';
import { granted, HELD, textsUnder } from '../../../test/support/reviewer.ts';
import { slowSync } from '../../../test/support/slow-sync.ts';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';

/**
 * One folder for each lineage, with the proposals for that SOP in it.
 */
const PENDING = '.ostrel_library/pending/*/*.ostrel';

test('a proposal whose SOP was deleted is a card for editors, and can become an SOP of its own', async () => {
  const { root, id: live, ann, bo, cy } = await reviewTeam();
  const proposal = await cy.propose(live);
  granted(await cy.rewrite(proposal, 'proposed'));
  // While the SOP is there, its proposal is no card among the arrivals.
  expect(await ann.cardIds()).toEqual([]);
  granted(await ann.ask('document-delete', live));
  // Each computer has an index of its own, and each has to notice that the SOP is gone.
  await Promise.all([ann, bo, cy].map((one) => one.library.index.refresh()));

  const { items } = await bo.list();
  expect(items).toMatchObject([{ id: proposal, title: 'Guide', madeBy: 'Bo', review: { code: 'sop-gone' } }]);
  // The one who wrote the proposal gets no card: withOrphans adds them only for those who may add
  // SOPs to the library.
  expect(await cy.cardIds()).toEqual([]);
  // Stands in for the image decoder with a picture of a single pixel, as only the access to the
  // thumbnail is tested here.
  bo.set.decode = async () => ({ data: Buffer.alloc(4), width: 1, height: 1 });
  granted(await bo.ask('arrivals-thumb', { id: proposal, stepId: `${items[0]?.thumbs[0]}` }));
  expect(await bo.open(proposal)).toMatchObject({ held: true, steps: [{ instruction: 'proposed' }] });
  granted(await bo.rewrite(proposal, 'mended'));
  expect(await bo.ask('arrivals-process-group', { ids: [proposal, await bo.write('Vat')], title: '' })).toMatchObject({
    error: 'Only new SOPs can be grouped.',
  });

  // The time is from the list that was read before the text became "mended", so the approval is
  // refused as changed. The next one, without the old time, goes through.
  expect(await bo.ask('arrivals-admit', { id: proposal, expectUpdatedAt: `${items[0]?.updatedAt}` })).toMatchObject({
    changed: true,
  });
  expect(await bo.approve(proposal)).toMatchObject({ ok: true, finalized: true });
  expect([await textsIn(root), await textsUnder(root, PENDING)]).toEqual([{ 'guide.ostrel': ['mended'] }, []]);
  const { manifest } = await readSop(`${root}/guide.ostrel`);
  // It starts over as a first version: no parent, and below, a lineage other than that of the
  // deleted SOP.
  expect(manifest).toMatchObject({ version: '1.0', version_pending: false, parent_version_id: null });
  // `in` is used because the two fields must be absent from the manifest, not just empty.
  expect([manifest.lineage_id === live, 'pending_publish' in manifest, 'proposed_by' in manifest]).toEqual([
    false,
    false,
    false,
  ]);
});

test('discarded, it goes to the Trash', async () => {
  const { root, id: live, ann, cy } = await reviewTeam();
  const proposal = await cy.propose(live);
  granted(await ann.ask('document-delete', live));
  // Tried first by somebody who may not, so that the later success also shows that the refusal
  // left the proposal in place.
  expect(await cy.discard(proposal)).toMatchObject({ ok: false });
  granted(await ann.discard(proposal));
  // Two texts in the Trash: the deleted SOP and the discarded proposal, which was never rewritten
  // and so has the same text.
  expect([await ann.cardIds(), await textsUnder(root, PENDING), await textsUnder(ann.bin, '*')]).toEqual([
    [],
    [],
    ['first', 'first'],
  ]);
});

test('an SOP that was only late gets its proposal back', async () => {
  const { file, id: live, ann, cy } = await reviewTeam();
  const proposal = await cy.propose(live);
  // The file disappears without anybody deleting the SOP, as when a sync client is late. The card
  // is there at once, without a wait of seven days.
  renameSync(file, `${file}.late`);
  await ann.library.index.refresh();
  expect(await ann.cardIds()).toEqual([proposal]);
  // Comes before the file is back, so the index has just walked the library and still believes the
  // SOP gone. The approval is refused only because `find` refreshes the index itself before it
  // answers.
  await ann.library.index.refreshAfterMiss();
  writeFileSync(file, readFileSync(`${file}.late`));
  expect(await ann.approve(proposal)).toMatchObject({ ok: false });
  expect([await ann.cardIds(), (await ann.open(proposal)).held]).toEqual([[], undefined]);
  // With its SOP back, the proposal can be published as a version again.
  granted(await ann.publish(proposal));
});

test('an SOP that a sync client brings after its proposal is not taken for a deleted one', async () => {
  // Bo's home folder is made here and kept, so that he can be started a second time on the same
  // files.
  const [here, there] = [await loggedComputer(), tempFolder()];
  const { id } = await writeSop(path.join(here.root, 'guide.ostrel'), { steps: ['first'] });
  await here.library.index.refresh();
  // As a contributor the commit becomes a proposal. The editor role is needed afterwards to delete
  // the SOP.
  here.set.role = 'contributor';
  const proposal = await here.commit(id);
  here.set.role = 'editor';
  const startBo = () => loggedComputer({ home: there, user: 'Bo' });
  const bo = await startBo();
  const sync = slowSync(here.root, bo.root);
  // Only the library's own folder is brought over: Bo has the proposal, but not yet the file of
  // the SOP.
  sync((name) => name.startsWith('.ostrel_library'));
  await bo.library.index.refresh();
  const cards = async ({ ask }: LoggedComputer) => granted(await ask('arrivals-list')).items.map((item) => item.id);
  // The lineage has no file at Bo's, which looks just like a deletion. The proposal is too young
  // for the seven days, so it must not become a card yet.
  expect([await cards(bo), (await bo.open(proposal)).held]).toEqual([[], undefined]);
  expect(await bo.ask('arrivals-admit', { id: proposal })).toMatchObject({ ok: false });

  granted(await here.ask('document-delete', id));
  await here.eventLog.leaveLibrary();
  sync();
  // Bo starts anew after the deletion has reached him. The proposal is still younger than seven
  // days, so the card cannot come from its age.
  expect(await cards(await startBo())).toEqual([proposal]);
});

test.each(['holdEdit', 'holdVersion'] as const)('what waits by %s outlives its SOP, too', async (hold) => {
  const { root, id: live, ann, bo } = await reviewTeam();
  const held = await bo[hold](live, 'changed');
  granted(await ann.ask('document-delete', live));
  // The change keeps its id and its place among the held items; it is only marked with the note
  // that its SOP is gone.
  expect((await ann.list()).items).toMatchObject([{ id: held, review: { code: 'sop-gone' } }]);
  granted(await ann.approve(held));
  // The deleted SOP no longer takes up the file name, so the new one gets it, and nothing is left
  // waiting.
  expect([Object.keys(await textsIn(root)), await textsUnder(root, HELD)]).toEqual([['guide.ostrel'], []]);
});
