// A draft in Review is edited like any SOP, but never finalised, forked or indexed.

import { globSync, readFileSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopsIn, stepsSaying } from '../../../test/support/documents-room.ts';
import { reviewTeam } from '../../../test/support/review-team.ts';
import { granted, HELD, startReviewer, textsUnder } from '../../../test/support/reviewer.ts';
import { startsPackage } from '../../../test/support/sop-in-room.ts';
import { pngPicture, readSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { failWith } from '../../../test/support/watched-files.ts';

// Follows one blank draft through its whole life in Review: made, edited, saved, cancelled, then
// left empty.
test('a blank draft takes text and a picture, is put back by Cancel, and stays when it is left empty', async () => {
  const { root, ann, start } = await reviewTeam();
  const made = granted(await ann.ask('document-create-blank', {}));
  const { id } = made;
  expect(made).toEqual({ ok: true, id, slug: id, title: 'Untitled SOP', held: true });
  await ann.ask('document-edit-begin', { slug: id });
  const steps = [
    { id: 'a', instruction: 'Look', image_data: `data:image/png;base64,${pngPicture().toString('base64')}` },
  ];
  // The save asks for finalising on purpose. The next checks show that the version is pending all
  // the same and that the index has no path for it.
  granted(await ann.save(await ann.open(id), { steps }, { finalize: true }));

  const { manifest, pictures } = await readSop(await ann.fileOf(id));
  expect([manifest.version_pending, pictures.size, ann.library.index.pathOf(id)]).toEqual([true, 1, null]);
  // The picture and step were saved after the edit began, so Cancel has to undo a finished save
  // and not just drop unsaved text.
  expect(await ann.ask('document-edit-cancel', { slug: id, check: false })).toMatchObject({ restored: true });
  expect(await ann.ask('document-discard-blank', id)).toMatchObject({ kept: true });
  // A freshly started Ann reads the draft from disk: it is still held and has no steps again. The
  // 1 is the team's own library SOP, so the draft is not counted among those.
  expect([await (await start('Ann')).open(id), (await sopsIn(root)).length]).toMatchObject([
    { held: true, steps: [] },
    1,
  ]);
});

test('a held draft gets a new fingerprint whoever saves it, and a proposal gets none', async () => {
  const { id, ann, cy } = await reviewTeam();
  const held = await cy.write('Vat');
  const proposal = await cy.propose(id);
  for (const user of [ann, cy]) {
    // Emptied in each round, so that the list holds nothing from making the drafts or from the
    // other user's saves.
    user.fingerprinted.length = 0;
    granted(await user.rewrite(held, 'other words'));
    granted(await user.rewrite(proposal, 'other words'));
    // Two saves but one entry: the held draft's file. An entry for the proposal would make the
    // list longer and fail the comparison.
    expect(user.fingerprinted).toEqual([await user.fileOf(held)]);
  }
});

test('a draft that somebody else has saved or discarded refuses the save, and nothing is written beside it', async () => {
  const { root, ann, bo, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  // Both views are opened before Bo saves, so both are out of date from here on. Ann's meets his
  // save first and his discarding later.
  const [anns, cys] = [await ann.open(id), await cy.open(id)];
  await bo.rewrite(id, 'Bo’s');
  expect(await ann.save(anns)).toMatchObject({ ok: false, notSealed: 'updated-at-moved' });
  // Exactly one text: Bo's is intact, and the refused save has left no copy.
  expect(await textsUnder(root, HELD)).toEqual(['Bo’s']);

  granted(await bo.discard(id));
  // Saving from an old view and loading by id must give the same answer, for the maker as well as
  // for a colleague.
  for (const reply of [await ann.save(anns), await cy.save(cys), await cy.ask('document-load', id)]) {
    expect(reply).toMatchObject({ ok: false, error: 'Already discarded by Bo.' });
  }
  // Nothing is held any more, and the library still has just the SOP it began with.
  expect([await textsUnder(root, HELD), (await sopsIn(root)).length]).toEqual([[], 1]);
});

test('whoever writes on in a draft that was approved writes in a copy beside it, and is told so', async () => {
  const { root, id: live, ann, cy } = await reviewTeam();
  // The first token is a held new SOP, the second a proposal for the live one. Both go through the
  // same steps.
  for (const token of [await cy.write('Vat'), await cy.propose(live)]) {
    // Opened before the decision, so this view still points to the draft that is about to be
    // approved.
    const view = await cy.open(token);
    // `held` tells the two apart: a held draft is approved, a proposal is published.
    granted(await (view.held ? ann.approve(token) : ann.publish(token)));
    const kept = granted(await cy.save(view, { steps: stepsSaying('more') }));
    expect(kept).toMatchObject({
      forked: true,
      forkNotice: expect.stringContaining('approved while you were writing'),
    });
    const copy = await cy.open(`${kept.id}`);
    // The second save goes to the copy's own token and must come back with the same id, so that
    // writing on does not fork again each time.
    expect(granted(await cy.save(copy, { steps: stepsSaying('and more') }))).toMatchObject({ id: kept.id });
  }
  // Neither 'more' nor 'and more' has reached the library; the two copies, one for each token,
  // wait in Review with the latest text.
  expect(await textsUnder(root, '*.ostrel')).toEqual(['Vat', 'first']);
  expect(await textsUnder(root, '.ostrel_library/{arrivals,pending}/*/*.ostrel')).toEqual(['and more', 'and more']);
});

test.each(['deletes it', 'makes a new version'])(
  'an edit of a freshly approved SOP is kept as a copy when a colleague %s meanwhile',
  async (deed) => {
    const { root, ann, bo } = await reviewTeam();
    const id = await ann.write('Vat');
    granted(await ann.approve(id));
    // Bo's index has to learn of the approved SOP before he can open it from the library.
    await bo.library.index.refresh();
    const view = await bo.open(id);
    const version = { token: id, version_kind: 'incremental', origin: 'existing' };
    granted(
      await (deed === 'deletes it' ? ann.ask('document-delete', id) : ann.ask('document-commit-version', version)),
    );
    // Now his index knows of the colleague's deed as well, while his view is still the one from
    // before it.
    await bo.library.index.refresh();

    expect(await bo.save(view, { steps: stepsSaying('his') })).toMatchObject({ ok: true, forked: true });
    // A reply that says `forked` is not enough: his text has to be found on disk, too.
    expect(await textsUnder(root, '*.ostrel')).toContain('his');
  },
);

test.each(['still waits', 'was approved', 'was discarded'])(
  'a contributor’s unsaved edits come back as a copy when the draft %s',
  async (fate) => {
    const { ann, cy, start } = await reviewTeam();
    const id = await cy.write('Vat');
    // Starting a package fails with a full disk, so the save is refused and the text remains only
    // as unsaved work.
    cy.set.onFileCall = failWith('ENOSPC', startsPackage);
    expect(await cy.rewrite(id, 'unsaved')).toMatchObject({ ok: false });
    if (fate !== 'still waits') granted(await (fate === 'was approved' ? ann.approve(id) : ann.discard(id)));

    // Started twice on purpose. The copy must come back once and not once for each start, which
    // the comparison with a one-element list checks below.
    await start('Cy', 'contributor');
    const again = await start('Cy', 'contributor');
    const copies = (await again.list()).items.filter(({ copy }) => copy);
    expect(copies).toMatchObject([{ docId: id }]);
    const view = await again.open(`${copies[0]?.id}`);
    expect(view.steps).toMatchObject([{ instruction: 'unsaved' }]);
    // Writing on in the recovered copy stays in that copy, as the unchanged id shows.
    expect(await again.save(view, { steps: stepsSaying('and more') })).toMatchObject({ ok: true, id: copies[0]?.id });
  },
);

test('unsaved edits of a proposal come back as a further one, and saved ones do not', async () => {
  const { root, id, cy, start } = await reviewTeam();
  const [saved, unsaved] = [await cy.propose(id), await cy.propose(id)];
  await cy.rewrite(saved, 'saved');
  // Set only after the first proposal was saved, so one proposal has its text on disk and the
  // other does not.
  cy.set.onFileCall = failWith('ENOSPC', startsPackage);
  await cy.rewrite(unsaved, 'unsaved');

  const again = await start('Cy', 'contributor');
  // Two proposals have become three: 'first' is the one whose save failed and which kept its old
  // text, 'saved' is the other, and 'unsaved' is the further one made from the recovered edits.
  expect(await textsUnder(root, '.ostrel_library/pending/*/*')).toEqual(['first', 'saved', 'unsaved']);
  expect((await again.review.waitingProposals()).get(id)).toHaveLength(3);
});

test('work on drafts follows a library that moves: into its Review, into no other library, and never among its SOPs', async () => {
  const { home, id, clock, ann, cy } = await reviewTeam();
  const [held, proposal] = [await cy.write('Vat'), await cy.propose(id)];
  granted(await ann.rewrite(proposal, 'mended'));
  // The live SOP moves on while the proposal still waits, so that the restart finds work based on
  // an earlier version.
  granted(await ann.ask('document-commit-version', { token: id, version_kind: 'incremental', origin: 'existing' }));
  cy.set.onFileCall = failWith('ENOSPC', startsPackage);
  await cy.rewrite(held, 'unsaved');

  const moved = path.join(tempFolder(), 'moved');
  const [library, elsewhere] = ['library', 'elsewhere'].map((name) => path.join(moved, name)) as [string, string];
  // Both users are started anew under the moved home, Ann before Cy, so that either one's leftover
  // work has its chance to land.
  const restart = async () => {
    await startReviewer({ home: moved, user: 'Ann', clock });
    await startReviewer({ home: moved, user: 'Cy', role: 'contributor', clock });
  };
  renameSync(home, moved);
  // The folder at the old name is now gone and the real library lies beside it. What the restart
  // finds under 'library' is therefore another one, and it must stay empty.
  renameSync(library, elsewhere);
  await restart();
  expect(await textsUnder(library, '{*,.ostrel_library/*/*/*}.ostrel')).toEqual([]);

  // Without `force` this throws if the folder is missing, so the restart must have made it. It has
  // to go before the real library can take its name back.
  rmSync(library, { recursive: true });
  renameSync(elsewhere, library);
  await restart();
  // Now the unsaved text comes back beside the held 'Vat', and the library itself has only
  // 'first'.
  expect([await textsUnder(library, HELD), await textsUnder(library, '*.ostrel')]).toEqual([
    ['Vat', 'unsaved'],
    ['first'],
  ]);
});

test('a name that is blurred in a draft’s title also leaves the group that the draft waits in', async () => {
  const { root, ann, cy } = await reviewTeam();
  const orders = await cy.write('Orders of Acme');
  const week = granted(
    await ann.ask('arrivals-process-group', { ids: [orders, await ann.write('Vat')], title: 'Week' }),
  );
  // Opened before the blurring, so this answer still has the old steps and the old time of change.
  // Both are sent back further down.
  const { process: openedBefore } = granted(await ann.ask('arrivals-process-open', { id: week.id }));
  granted(await cy.save(await cy.open(orders), { title: 'Orders of █████' }));
  const [group = ''] = globSync('.ostrel_library/arrivals/*/*.osproc', { cwd: root });
  // Reads the file anew at each call, since it is compared after the blurring and again after the
  // update.
  const written = () => readFileSync(path.join(root, group), 'utf8');
  const titles = /"title_snapshot": ?"[^"]*"/g;
  expect(written().match(titles)?.join()).toMatch(/Orders of █████.*Vat/);

  const { id, title, steps, updated_at: expectUpdatedAt } = openedBefore;
  const content = { title: `${title} 2`, intro: null, author: '', department: '', createdAt: '' };
  // The update must be granted although it expects the time from before the blurring, and its old
  // steps must not bring the blurred name back.
  granted(await ann.ask('arrivals-process-update', { ...content, id, steps, expectUpdatedAt, editor: 'Ann' }));
  expect(written()).toContain('Week 2');
  expect(written()).not.toContain('Acme');
});
