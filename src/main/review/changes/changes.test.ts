// Held edits, versions and restores, and proposals.

import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopsIn, stepsSaying } from '../../../../test/support/documents-room.ts';
import { readProcess, sopStep, writeProcess } from '../../../../test/support/process-room.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { granted, HELD, type Reviewer, textsUnder } from '../../../../test/support/reviewer.ts';
import { readSop } from '../../../../test/support/sop-package.ts';
import { done, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { HELD_REFUSAL } from '../../versions/access.ts';
import { EDIT_MARKERS } from './change-record.ts';

/**
 * These tests drive one shared library through several people, each with a policy or role of their
 * own. Under the two-lane policy, or as a contributor, a person's change waits as a held or
 * proposed file. A reviewer then approves, publishes or discards it, and the tests look at both
 * the replies and the texts left in the live, archived, held and proposed folders. A file hook
 * lets a colleague's save fall in the middle of an approval. The last test uses a separate
 * versioned library to check numbering after deletions and merges.
 */
const ARCHIVED = '.ostrel_library/versions/*/*.ostrel';
const PROPOSED = '.ostrel_library/pending/*/*.ostrel';

/** Runs once, just before the reviewer's file would take the place of the live one. */
function beforeReplacing(reviewer: Reviewer, when: 'writing' | 'renaming', work: () => Promise<unknown>): void {
  // The hook sees the file calls of this reviewer alone, so it must be set on the person who
  // approves or publishes, not on the one who interferes.
  reviewer.set.onFileCall = async ({ name, file, writes }) => {
    // The temporary file is opened before the content is written and renamed once it is whole. So
    // "writing" strikes before the new bytes exist, and "renaming" after they are fixed but before
    // they are live.
    if (!writes || !file.includes('guide.ostrel.tmp.') || name !== (when === 'writing' ? 'open' : 'rename')) return;
    // Cleared before the work starts, so a second matching call cannot start it again.
    reviewer.set.onFileCall = undefined;
    await work();
  };
}

test('typing on makes one held edit, and the SOP changes only when that is approved', async () => {
  const { root, file, id, ann, bo, start } = await reviewTeam();
  // The raw bytes are kept, so that even a rewrite with equal content would show up later.
  const before = readFileSync(file);
  bo.set.policy = 'two-lane';
  const view = await bo.open(id);
  const held = `${granted(await bo.save(view, { title: 'Better' })).id}`;
  // Opening the held edit by its own id and saving it must answer with that same id, not with a
  // second held edit.
  expect(await bo.save(await bo.open(held), { overview: 'More' }, { finalize: true })).toMatchObject({
    ok: true,
    id: held,
  });
  // Starting Bo's side again must neither push the held edit into the live file nor add a second
  // SOP to the folder.
  await start('Bo');
  expect([readFileSync(file), (await sopsIn(root)).length]).toEqual([before, 1]);
  expect((await ann.list()).items).toMatchObject([{ id: held, kind: 'edit', editOf: id }]);

  // Only the id is sent here. An approval must also say which text the reviewer saw, in
  // expectUpdatedAt, or it is refused.
  expect(await ann.ask('arrivals-admit', { id: held })).toMatchObject({ why: 'open-again' });
  expect(await ann.approve(held)).toMatchObject({ ok: true, kind: 'edit', id, left: false });
  const { manifest, pictures } = await readSop(file);
  // Both saves arrive together, the title from the first and the overview from the second. The
  // version stays 1.0, because an edit makes no new version.
  expect(manifest).toMatchObject({ id, title: 'Better', overview: 'More', version: '1.0', manifest_rev: 1 });
  // The markers that made it a held edit must not reach the live manifest, and the picture must
  // survive.
  expect([EDIT_MARKERS.filter((key) => key in manifest), pictures.size]).toEqual([[], 1]);
  // The replaced text is kept as a backup, and the one trashed file is the held edit that has been
  // used up.
  expect([await textsUnder(root, '.ostrel_library/backups/*/*'), ann.trashed.length]).toEqual([['first'], 1]);
});

test('whoever blurs is told of the backup that an approval will make, or has made', async () => {
  const { id, ann, bo } = await reviewTeam();
  const told = async (text: string) => granted(await bo.rewrite(id, text)).warning;
  // A first direct save has no backup behind it yet, so there is nothing to warn about.
  expect(await told('█████')).toBeUndefined();
  bo.set.policy = 'two-lane';
  const held = granted(await bo.rewrite(id, '█████ and █████'));
  expect(held.warning).toMatch(/backups keep what you blurred.*once your edit is approved/);

  // This approval makes the backup that the last expectation below finds.
  granted(await ann.approve(`${held.id}`));
  bo.set.policy = 'current';
  // The backup exists by now, but a text without blurring still brings no warning.
  expect(await told('nothing hidden')).toBeUndefined();
  expect(await told('█████')).toContain(path.join('.ostrel_library', 'backups', id));
});

test('a title that a held edit blurs leaves the processes once the edit is approved', async () => {
  const { root, file, id, ann, bo } = await reviewTeam();
  const { manifest } = await readSop(file);
  // The process keeps its own copy of the title, so blurring the SOP alone would leave "Guide"
  // readable here.
  writeProcess(root, 'week', { steps: [{ ...sopStep(Object(manifest)), title_snapshot: 'Guide' }] });
  bo.set.policy = 'two-lane';
  const held = granted(await bo.save(await bo.open(id), { title: '█████' }));
  granted(await ann.approve(`${held.id}`));
  // The whole process is searched as text, so the old title may not survive in any field.
  expect(JSON.stringify(readProcess(root, 'week'))).not.toContain('Guide');
});

test('an edit that builds on the maker’s own earlier save leaves no copy on his computer', async () => {
  const { root, id, ann, bo, start } = await reviewTeam();
  // The direct save moves the live SOP on first, so the held edit starts from "direct" and is not
  // stale when approved.
  await bo.rewrite(id, 'direct');
  granted(await ann.approve(await bo.holdEdit(id, 'held')));
  await start('Bo');
  expect([await textsUnder(root, '*.ostrel'), await ann.cardIds()]).toEqual([['held'], []]);
});

test.each(['before the hold', 'after the hold', 'during the approval'])(
  'an edit that a colleague overtook %s never lands',
  async (when) => {
    const { root, id, ann, bo, start } = await reviewTeam();
    const di = await start('Di');
    const overtake = async () => granted(await di.rewrite(id, 'theirs'));
    // Opened before any overtaking, so this view rests on the original text in all three cases.
    const view = await bo.open(id);
    if (when === 'before the hold') {
      await overtake();
      // The working copy follows the colleague; the editor's text does not.
      await bo.open(id);
    }
    bo.set.policy = 'two-lane';
    const held = `${granted(await bo.save(view, { steps: stepsSaying('stale') })).id}`;
    if (when === 'after the hold') await overtake();
    // The hook sits on Ann, because it is her approval that writes the live file.
    if (when === 'during the approval') beforeReplacing(ann, 'writing', overtake);

    // "stale" means the live SOP had already moved when the approval began. "tip-moved" means it
    // moved while the replacement was being written.
    expect(await ann.approve(held)).toMatchObject({
      ok: false,
      why: when === 'during the approval' ? 'tip-moved' : 'stale',
    });
    // Neither text is lost: the colleague's stays live and the refused edit stays held, until it
    // is discarded below.
    expect([await textsUnder(root, '*.ostrel'), await textsUnder(root, HELD)]).toEqual([['theirs'], ['stale']]);
    granted(await ann.discard(held));
  },
);

test('a held version is applied over an edited SOP, says so, and is finished with its change text', async () => {
  const { root, file, id, ann, bo } = await reviewTeam();
  const held = await bo.holdVersion(id);
  // The maker cannot finish a held version himself. That happens through the approval.
  expect(await bo.ask('document-finalize-version', { token: held, aiChangelog: false })).toMatchObject({
    error: HELD_REFUSAL,
    held: true,
  });
  await bo.rewrite(held, 'second');
  // This changes the live 1.0 after the version was held. An edit would now be stale, but a
  // version still goes through.
  await ann.rewrite(id, 'edited meanwhile');

  expect(await ann.approve(held)).toMatchObject({
    id: held,
    version: '1.1',
    finalized: true,
    parentWasEdited: true,
    editedVersion: { id, version: '1.0' },
  });
  // The colleague's change is not lost under the new version: the edited 1.0 is what goes into the
  // archive.
  expect([await textsUnder(root, '*.ostrel'), await textsUnder(root, ARCHIVED)]).toEqual([
    ['second'],
    ['edited meanwhile'],
  ]);
  const { manifest } = await readSop(file);
  expect(manifest).toMatchObject({ id: held, parent_version_id: id, version_pending: false });
  // The entry must hold a real change text, not the default one for version 1.1.
  expect(manifest.changelog?.at(-1)?.change).not.toBe('Updated to v1.1');
  // The new version takes over the same file path, and the index no longer gives a path for the
  // old id.
  expect([ann.library.index.pathOf(held), ann.library.index.pathOf(id)]).toEqual([file, null]);
});

test('an approved restore brings the version back and takes it out of its old place', async () => {
  const { root, id, ann } = await reviewTeam();
  // Commits the next version and then writes its text, so each version can be told apart by its
  // content. Here that makes 1.1 "second" and 1.2 "third".
  async function nextVersion(token: string, text: string): Promise<string> {
    const made = granted(
      await ann.ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing' }),
    );
    await ann.rewrite(made.id, text);
    return made.id;
  }
  const second = await nextVersion(id, 'second');
  const third = await nextVersion(second, 'third');
  ann.set.policy = 'two-lane';
  const held = granted(await ann.ask('document-revert-to-version', { token: third, versionId: second }));
  // The restore counts on from the live 1.2 to 1.3, not from the restored 1.1, and until approval
  // the live text is still "third".
  expect([held, await textsUnder(root, '*.ostrel')]).toMatchObject([
    { heldForReview: true, version: '1.3' },
    ['third'],
  ]);
  expect((await ann.list()).items).toMatchObject([{ kind: 'version', restore: true }]);

  granted(await ann.approve(held.id));
  // "second" is live again and so is missing from the archive, while the replaced "third" has
  // joined "first" there.
  expect([await textsUnder(root, '*.ostrel'), await textsUnder(root, ARCHIVED)]).toEqual([
    ['second'],
    ['first', 'third'],
  ]);
});

test('a proposal is edited in place and published; its rival is stale then, and can only be discarded', async () => {
  const { root, file, id, ann, cy } = await reviewTeam();
  const [proposal, rival] = [await cy.propose(id), await cy.propose(id)];
  // Taken before the maker's next save, so it stands for a reviewer who looked at an older text.
  const seen = (await ann.open(proposal)).updated_at;
  granted(await cy.rewrite(proposal, 'proposed'));
  expect(await ann.ask('document-publish-version', { token: proposal, expectUpdatedAt: seen })).toMatchObject({
    changed: true,
  });
  expect(await textsUnder(root, '*.ostrel')).toEqual(['first']);

  expect(await ann.publish(proposal)).toEqual({ ok: true, id: proposal, version: '1.1' });
  const { manifest } = await readSop(file);
  // Once published, neither pending marker may remain, or the live SOP would still count as a
  // proposal.
  expect([manifest.version_pending, manifest.pending_publish, await textsUnder(root, ARCHIVED)]).toEqual([
    false,
    undefined,
    ['first'],
  ]);
  // The rival was built on the version just replaced, so it is listed under the new one as stale.
  expect((await ann.ask('library-list')).tree.rootDocs).toMatchObject([
    { id: proposal, proposals: [{ id: rival, stale: true }] },
  ]);
  expect(await ann.publish(rival)).toMatchObject({ stale: true });

  // The view is opened before the discard, so the save below comes from an editor still showing a
  // proposal that has gone. It must fail and not bring the file back.
  const view = await cy.open(rival);
  granted(await ann.ask('document-discard-proposal', { token: rival }));
  expect(await cy.save(view)).toMatchObject({ error: 'That proposed version no longer exists.' });
  expect(await textsUnder(root, PROPOSED)).toEqual([]);
});

test('publishing never goes over a colleague’s save', async () => {
  const { root, id, ann, bo, cy } = await reviewTeam();
  const proposal = await cy.propose(id);
  await cy.rewrite(proposal, 'proposed');
  beforeReplacing(ann, 'writing', () => bo.rewrite(id, 'theirs'));
  expect(await ann.publish(proposal)).toMatchObject({
    stale: true,
    error: expect.stringContaining('while it was being published'),
  });
  // The hook has cleared itself, so this second try meets Bo's text as the settled live version.
  // It publishes over it, says so, and archives it.
  expect(await ann.publish(proposal)).toMatchObject({ ok: true, parentWasEdited: true });
  expect(await textsUnder(root, ARCHIVED)).toContain('theirs');
});

test('what the maker saves while his proposal is published stays, as a further one', async () => {
  const { root, id, ann, cy } = await reviewTeam();
  const proposal = await cy.propose(id);
  await cy.rewrite(proposal, 'proposed');
  // At the rename the published content is already fixed, so "last words" can no longer be part of
  // it and must not be thrown away with the old draft.
  beforeReplacing(ann, 'renaming', () => cy.rewrite(proposal, 'last words'));
  granted(await ann.publish(proposal));
  expect([await textsUnder(root, '*.ostrel'), await textsUnder(root, PROPOSED)]).toEqual([
    ['proposed'],
    ['last words'],
  ]);
  expect((await ann.review.waitingProposals()).get(id)).toHaveLength(1);
});

test.each(['a held version', 'a proposal'])(
  '%s that lands late leaves deleted versions deleted, keeps newer notes and merges, and goes on counting',
  async (what) => {
    const { add, grow, note, ask, history, chain, rows, room } = await versionedLibrary();
    const other = await add('other', 'x');
    // The guide now has 1.0 "a", 1.1 "b" and 1.2 "c". The names stand for the last two.
    const [second = '', token = ''] = await grow(await add('guide', 'a'), 'b', 'c');
    // Both ways lead to a waiting version: a contributor's becomes a proposal, and an editor's
    // under the two-lane policy is held.
    Object.assign(room.set, what === 'a proposal' ? { role: 'contributor' } : { policy: 'two-lane' });
    const { id } = done(
      await ask('document-commit-version', { token, version_kind: 'incremental', origin: 'existing', author: 'Cy' }),
    );
    Object.assign(room.set, { role: 'editor', policy: 'current' });

    // The next three steps all happen after the waiting version was made, so its own copy of the
    // history is out of date when it lands.
    done(await ask('version-delete', { token, versionId: second }));
    done(await ask('lineage-merge', { keeperId: token, otherId: other }));
    await note(token, token, '', 'Written since');
    const expectUpdatedAt = (await room.open(id)).updated_at;
    const reply =
      what === 'a proposal'
        ? await ask('document-publish-version', { token: id, expectUpdatedAt })
        : await ask('arrivals-admit', { id, expectUpdatedAt });
    expect(reply).toMatchObject({ ok: true, version: '2.3' });

    // The merge puts "x" first as 1.0 and moves the guide's versions to 2.x, so the new one lands
    // as 2.3. Deleted "b" leaves a gap at 2.1 and does not come back.
    expect(await chain(id)).toEqual(['1.0 x', '2.0 a', '2.2 c', '2.3 c']);
    const { versions, isMerged } = await history(id);
    expect([isMerged, versions.map(({ change }) => change).slice(-2)]).toEqual([
      true,
      ['Written since', 'Updated to v2.3'],
    ]);
    expect(await rows()).toMatchObject([{ version: '2.3', versionCount: 4 }]);
    // With the new version deleted and the merge undone, the guide must be back at its own
    // numbers, 1.0 and 1.2, still without "b".
    done(await ask('version-delete-current', { token: id }));
    done(await ask('lineage-unmerge', { token }));
    expect(await chain(token)).toEqual(['1.0 a', '1.2 c']);
  },
);
