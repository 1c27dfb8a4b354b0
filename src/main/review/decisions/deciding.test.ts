/*
 * Runs Review from end to end with several people on one library folder on disk, each with a role:
 * Ann and Bo decide, Cy can only contribute. Most tests write held drafts, send requests as one of
 * them, and then compare the replies with the files in the library, the held folder and the Trash.
 * Races and disk faults are made through `set.onFileCall`, a hook that sees a person's file calls
 * and can delay one by returning a promise or fail it by throwing. The room begins with one
 * published SOP, which is why untouched libraries count 1.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sopsIn, stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { granted, HELD, textsUnder } from '../../../../test/support/reviewer.ts';
import { placesPackage } from '../../../../test/support/sop-in-room.ts';
import { writeSop } from '../../../../test/support/sop-package.ts';
import { type FileCall, failWith, systemError } from '../../../../test/support/watched-files.ts';
import { WRITTEN_BY_RULE } from '../../../shared/prompt-kinds.ts';
import { CHANGED_SINCE_SEEN, NOT_WAITING, NOT_YOURS } from '../replies.ts';

test('a contributor sends an SOP, and an editor approves it into its folder, finished and under a free name', async () => {
  const { root, ann, cy } = await reviewTeam();
  // Takes the name vat in Lab beforehand, so the approval has to land as `vat_01`.
  await writeSop(path.join(root, 'Lab', 'vat.ostrel'), { steps: ['older'] });
  // Text equal to `WRITTEN_BY_RULE` is a placeholder that the approval must strip: the overview
  // ends up empty and only the real warning is left.
  const id = await cy.write('Vat', 'Lab', { overview: WRITTEN_BY_RULE, warnings: [WRITTEN_BY_RULE, 'It is hot.'] });
  await ann.review.notes.set(id, { code: 'split-unsettled', notice: 'Look twice.' });

  // Asking for `finalize` does not help a contributor: the request only marks the SOP as waiting.
  expect(await cy.ask('arrivals-admit', Object.assign({ id }, { finalize: true }))).toEqual({
    ok: true,
    waiting: true,
    id,
  });
  expect((await ann.list()).items).toMatchObject([
    {
      id,
      madeBy: 'Cy',
      mine: false,
      stepCount: 1,
      waiting: { by: 'Cy' },
      folder: { state: 'ok', rel: 'Lab' },
      review: { notice: 'Look twice.' },
    },
  ]);
  // Looked up before the approval, because afterwards there is no held file to find the folder by.
  const dir = path.dirname(await ann.fileOf(id));
  expect(await ann.approve(id)).toEqual({ ok: true, id, slug: 'vat_01', finalized: true, unfinished: false });
  expect((await sopsIn(root)).find(({ name }) => name === 'Lab/vat_01.ostrel')?.manifest).toMatchObject({
    id,
    version_pending: false,
    overview: '',
    warnings: ['It is hot.'],
  });
  // The package, the claim and the waiting marker are gone. The done note stays, and it is what
  // lets the later discard by Cy be told who approved.
  expect(readdirSync(dir).sort()).toEqual([`${id}.done.json`, 'owner.json'].sort());
  expect(ann.trashed.map((file) => path.basename(file))).toEqual(['vat.ostrel']);
  expect([(await ann.open(id)).held, ann.review.notes.get(id)]).toEqual([undefined, null]);
  expect(await cy.discard(id)).toMatchObject({ error: 'Already approved by Ann.' });
});

test('an SOP that an approval left as a draft is finished at the next start, and its maker’s no more', async () => {
  const { root, ann, cy, start } = await reviewTeam();
  const id = await cy.write('Vat');
  // Moving the held file into the library by hand leaves what an approval stopped halfway would
  // leave: a package in place whose manifest still says `version_pending`.
  renameSync(await ann.fileOf(id), path.join(root, 'vat.ostrel'));
  const bo = await start('Bo');
  await bo.list();
  expect((await sopsIn(root)).find(({ name }) => name === 'vat.ostrel')?.manifest.version_pending).toBe(false);
  // Cy's index has to learn of the package first; only then is his rewrite judged against a
  // finished SOP and refused with `replaceTip`.
  await cy.library.index.refresh();
  expect(await cy.rewrite(id, 'unseen')).toMatchObject({ ok: false, code: 'replaceTip' });
});

test('an approval that was killed on the way to the Trash leaves no text behind', async () => {
  const { root, ann, start } = await reviewTeam();
  const id = await ann.write('Vat');
  const dir = path.dirname(await ann.fileOf(id));
  const killed = Promise.withResolvers<void>();
  ann.set.onFileCall = ({ name }) => {
    if (name !== 'trash') return;
    killed.resolve();
    // A promise that never settles stops the approval at this call for good, as a killed process
    // would. For the same reason the approval below is not awaited.
    return new Promise(() => {});
  };
  void ann.approve(id);
  await killed.promise;
  // A second draft shows that the clean-up at Bo's start takes only the leftover and not what
  // still waits.
  const other = await ann.write('Other');
  const bo = await start('Bo');
  expect(await bo.cardIds()).toEqual([other]);
  expect(readdirSync(dir).filter((name) => name.endsWith('.ostrel'))).toEqual([`${other}.ostrel`]);
  expect((await textsIn(root))['vat.ostrel']).toEqual(['Vat']);
});

test('a draft that claims to be a published SOP is approved as one of its own', async () => {
  const { root, id: live, ann, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  // The draft names the live SOP as its own lineage, as its prior one and as one it has merged.
  // Any of these, if kept, could put it in the live SOP's place.
  const past = { lineage_id: live, prior_lineage_id: live, merge_layers: [{ seq: 1, consumed_lineage_id: live }] };
  await writeSop(await ann.fileOf(id), { id, title: 'Guide', version_pending: true, created_at: '2031', ...past });
  granted(await ann.approve(id));
  await ann.library.index.refresh();
  // The live SOP is still the current one of its lineage, and that lineage means nothing but
  // itself, so the forged merge layer was dropped too.
  expect([ann.library.index.currents().get(live)?.id, ann.library.index.lineagesMeaning(live)]).toEqual([live, [live]]);
  // Of the two SOPs exactly one carries the live lineage. Sorting makes the answer independent of
  // the order in which the files are read.
  expect((await sopsIn(root)).map(({ manifest }) => manifest.lineage_id === live).sort()).toEqual([false, true]);
});

test('an SOP whose folder is gone goes to the top', async () => {
  const { root, ann } = await reviewTeam();
  // Lab is named in the draft but was not created in this room, so `folderGone` is reported and
  // the SOP lands in the root.
  expect(await ann.approve(await ann.write('Vat', 'Lab'))).toMatchObject({ ok: true, folderGone: true });
  expect((await textsIn(root))['vat.ostrel']).toEqual(['Vat']);
});

test('of two who approve at once one wins, and the other reads who', async () => {
  const { root, ann, bo } = await reviewTeam();
  // Repeated because the timing differs from round to round: the loser may meet the claim while it
  // is held, "being approved", or the done note afterwards.
  for (let round = 0; round < 8; round++) {
    const id = await ann.write(`Vat ${round}`);
    const replies = await Promise.all([ann, bo].map((one) => one.ask('arrivals-admit', { id })));
    const told = replies.flatMap((reply) => (reply.ok ? [] : reply.error));
    expect(told).toEqual([expect.stringMatching(/^Already (being )?approved by /)]);
  }
  // Eight rounds with one winner each, plus the SOP that was there from the start.
  expect(await sopsIn(root)).toHaveLength(9);
});

test('an approval overtakes a discard that has begun', async () => {
  const { root, ann, bo } = await reviewTeam();
  const id = await ann.write('Vat');
  // Two gates fix the order. Bo's discard stops just before it moves the package aside until Ann's
  // approval has its claim, and Ann's reading of the package stops until Bo's side makes a `link`
  // call.
  const [claimed, movedAside] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  let approval: Promise<unknown> | undefined;
  ann.set.onFileCall = ({ name, file }) => {
    // Opens of the held file pass freely until the claim beside it, the same name ending in
    // `claim`, says "approve". Only then does Ann really hold the item, and only then may Bo go
    // on.
    if (
      name !== 'open' ||
      !file.endsWith(`${id}.ostrel`) ||
      !readFileSync(file.replace(/ostrel$/, 'claim'), 'utf8').includes('"approve"')
    )
      return;
    claimed.resolve();
    return movedAside.promise;
  };
  bo.set.onFileCall = async ({ name, to }) => {
    if (name === 'link') movedAside.resolve();
    if (!to.includes('.discarding.')) return;
    // Started but not awaited: it cannot finish before Bo's discard goes on, so waiting for it
    // here would lock both.
    approval = ann.ask('arrivals-admit', { id });
    await claimed.promise;
  };

  // Bo hears that Ann was faster, and his Trash stays empty, so the text exists once and in the
  // library.
  expect(await bo.discard(id)).toMatchObject({ ok: false, error: expect.stringMatching(/approved by Ann/) });
  expect(await approval).toMatchObject({ ok: true });
  expect([(await textsIn(root))['vat.ostrel'], bo.trashed]).toEqual([['Vat'], []]);
});

test('a reviewer never approves text that he has not seen', async () => {
  const { root, ann, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  // The time stamp from opening stands for what the reviewer has on his screen; the rewrite that
  // follows makes it stale.
  const seen = (await ann.open(id)).updated_at;
  await cy.rewrite(id, 'rewritten');
  expect(await ann.ask('arrivals-admit', { id, expectUpdatedAt: seen })).toEqual({
    ok: false,
    changed: true,
    error: CHANGED_SINCE_SEEN,
  });
  expect(await sopsIn(root)).toHaveLength(1);
});

test('what the maker saves while the copy is made stays, as a card', async () => {
  const { root, ann, cy } = await reviewTeam();
  const id = await cy.write('Vat');
  ann.set.onFileCall = async (call) => {
    if (!placesPackage(call)) return;
    // The hook removes itself before it acts, so the rewrite happens once, while Ann's copy is
    // held up at this call.
    ann.set.onFileCall = undefined;
    granted(await cy.rewrite(id, 'last words'));
  };
  granted(await ann.approve(id));
  // The library has the text that was approved, and the later words remain in the held folder.
  // They show as a copy, since the SOP they belong to is already decided.
  expect([(await textsIn(root))['vat.ostrel'], await textsUnder(root, HELD)]).toEqual([['Vat'], ['last words']]);
  expect((await ann.list()).items).toMatchObject([{ copy: true, docId: id }]);
});

// The failures hit three different stages: writing the temporary copy, taking the held file away,
// and making the claim. The last argument is the part of the sentence that the reviewer has to
// read.
test.each([
  [
    'the copy',
    failWith('ENOSPC', ({ name, file }) => name === 'open' && file.includes('.ostrel.tmp.')),
    /still waiting here/,
  ],
  [
    'removing the held file',
    failWith('EIO', ({ name, file }) => ['trash', 'unlink'].includes(name) && file.includes('arrivals')),
    /still waiting here/,
  ],
  ['the claim', failWith('EROFS', ({ file, writes }) => writes && file.endsWith('.claim')), /read-only/],
])('when %s fails, the SOP still waits and the library is as it was', async (_, watcher, sentence) => {
  const { root, ann } = await reviewTeam();
  const id = await ann.write('Vat');
  ann.set.onFileCall = watcher;
  expect(await ann.approve(id)).toMatchObject({ ok: false, error: expect.stringMatching(sentence) });
  // One SOP in the library means that a copy already made was taken back. The card must still be
  // there, or the draft would be out of reach.
  expect([(await sopsIn(root)).length, await ann.cardIds()]).toEqual([1, [id]]);
  // The second try shows that the failure left nothing blocking, and also that an approval works
  // where hard links are refused with EPERM.
  ann.set.onFileCall = failWith('EPERM', ({ name }) => name === 'link');
  expect(await ann.approve(id)).toMatchObject({ ok: true });
});

test('what is written into an approved SOP stays, also when its draft cannot be removed', async () => {
  const { root, ann } = await reviewTeam();
  const id = await ann.write('Vat');
  // The edit lands in the approved SOP at the very moment its draft should go, and then the
  // removal fails. Taking the copy back now would destroy the edit.
  ann.set.onFileCall = async ({ name, file }) => {
    if (!['trash', 'unlink'].includes(name) || !file.includes('arrivals')) return;
    await writeSop(path.join(root, 'vat.ostrel'), { id, steps: ['edited'] });
    throw systemError('EIO');
  };
  await ann.approve(id);
  // Both survive: the edited SOP in the library and the draft as a card. The reply itself is not
  // checked.
  expect([(await textsIn(root))['vat.ostrel'], await ann.cardIds()]).toEqual([['edited'], [id]]);
});

test('a discard that cannot reach the Trash puts the SOP back', async () => {
  const { ann } = await reviewTeam();
  const id = await ann.write('Vat');
  // Only the Trash call fails, so the discard has begun and has to be undone.
  ann.set.onFileCall = failWith('EIO', ({ name }) => name === 'trash');
  expect(await ann.discard(id)).toMatchObject({
    error: 'The SOP could not be discarded (EIO). It is still waiting here.',
  });
  expect(await ann.cardIds()).toEqual([id]);
});

test('a contributor changes nothing of anybody else’s, and learns nothing of their drafts', async () => {
  const { root, file, id: live, ann, cy } = await reviewTeam();
  const [theirs, other, own] = [await ann.write('Secret'), await ann.write('Other'), await cy.write('Mine')];
  const group = granted(await ann.ask('arrivals-process-group', { ids: [theirs, other], title: '' })).id;
  const proposal = await cy.propose(live);
  // Compares whole file contents, of the published SOP and of the folder with the held drafts. It
  // may name `dir` before its declaration because it is first called after that line.
  const everything = () => [readFileSync(file), ...readdirSync(dir).map((name) => readFileSync(path.join(dir, name)))];
  const dir = path.dirname(await ann.fileOf(theirs));
  const before = everything();

  // Fields that a request could carry to pass itself off as already checked: a finalizing write, a
  // ready route and a draft state with a path.
  const forged = {
    finalize: true,
    asProposal: false,
    __route: { route: 'review' },
    __draft: { state: 'draft', path: file, held: true },
  };
  const data = { steps: stepsSaying('mine now') };
  // Covers saving, loading, committing, approving, discarding and grouping, on drafts, on the
  // group and on the published SOP. The proposal is Cy's own, and still he may neither publish nor
  // discard it.
  const replies = await Promise.all([
    ...[live, theirs].map((slug) => cy.ask('document-save', { slug, data, ...forged })),
    cy.ask('document-load', theirs),
    cy.ask('document-commit-version', { token: theirs, version_kind: 'incremental', origin: 'existing', ...forged }),
    cy.ask('arrivals-thumb', { id: theirs, stepId: 'step-1' }),
    cy.ask('arrivals-admit', { id: theirs, ...forged }),
    cy.discard(theirs),
    cy.ask('arrivals-process-group', { ids: [theirs, own], title: '' }),
    ...(['arrivals-process-open', 'arrivals-process-admit', 'arrivals-process-ungroup'] as const).map((name) =>
      cy.ask(name, { id: group }),
    ),
    cy.publish(proposal),
    cy.ask('document-discard-proposal', { token: proposal }),
  ]);
  expect(replies.filter(({ ok }) => ok)).toEqual([]);
  // The same forged fields on his own draft go through, so the refusals above are due to whose
  // draft it is and not to the odd fields.
  granted(await cy.ask('document-save', { slug: own, data, ...forged }));
  expect(await cy.list()).toMatchObject({ items: [{ id: own }], processes: [] });
  // The library still has one SOP, which also rules out that the save or the proposal landed as a
  // new file.
  expect([everything(), (await sopsIn(root)).length]).toEqual([before, 1]);
});

test('a reader has no Review at all', async () => {
  const { ann, start } = await reviewTeam();
  const id = await ann.write('Vat');
  // The reader bears the name of the draft's maker, so it is the role that hides Review, not a
  // missing match of names.
  const reader = await start('Ann', 'reader');
  expect(await reader.list()).toEqual({ ok: true, items: [], processes: [], hidden: true });
  expect([await reader.ask('arrivals-process-open', { id }), (await reader.ask('document-load', id)).ok]).toEqual([
    NOT_YOURS,
    false,
  ]);
});

test('a group of several makers’ drafts shows a contributor nobody else’s titles', async () => {
  const { ann, bo, cy } = await reviewTeam();
  const ids = [await cy.write('Mine'), await bo.write('Secret')];
  const { id } = granted(await ann.ask('arrivals-process-group', { ids, title: 'Week' }));
  // Searching the replies as text finds the title wherever it might hide, in a member, a step or a
  // snapshot.
  expect(JSON.stringify([await cy.list(), await cy.ask('arrivals-process-open', { id })])).not.toContain('Secret');
  // The same group is whole for Bo, and both members are approved.
  expect(await bo.ask('arrivals-process-admit', { id })).toMatchObject({ ok: true, admitted: 2 });
});

test('a group is approved with its members, in the order they were made, and into their folder', async () => {
  const { root, ann, cy } = await reviewTeam();
  mkdirSync(path.join(root, 'Lab'));
  const ids = [await cy.write('One', 'Lab'), await cy.write('Two', 'Lab'), await cy.write('Three', 'Lab')];
  // The ids are given in reverse and the title is blank: the group must still follow the order of
  // making and get a title with the date.
  const { id, title } = granted(await cy.ask('arrivals-process-group', { ids: ids.toReversed(), title: '  ' }));
  expect(title).toBe('Working session — 5 Mar 2026');
  // For a contributor the group only waits, so no member is admitted although it has three.
  expect(await cy.ask('arrivals-process-admit', { id })).toEqual({ ok: true, waiting: true, admitted: 0, members: 3 });
  expect((await ann.list()).processes).toMatchObject([{ id, memberIds: ids, waiting: { by: 'Cy' } }]);

  // Without Three the group is still a group of two, so it is changed and not dissolved, and Three
  // goes on waiting by itself.
  expect(await ann.ask('arrivals-process-remove-member', { id, docId: `${ids[2]}` })).toEqual({
    ok: true,
    changed: 1,
    dissolved: 0,
  });
  expect(await ann.ask('arrivals-process-admit', { id })).toEqual({
    ok: true,
    admitted: 2,
    unfinished: 0,
    processId: id,
  });
  const opened = granted(await ann.ask('process-open', { id, slug: 'working_session_5_mar_2026', folderRel: 'Lab' }));
  expect(opened.steps).toMatchObject([{ doc: { title: 'One' } }, { doc: { title: 'Two' } }]);
  expect(await ann.list()).toMatchObject({ items: [{ title: 'Three' }], processes: [] });
});

test('a group is approved only as the reviewer saw it, and then the whole of it', async () => {
  const { root, ann, cy } = await reviewTeam();
  const ids = [await cy.write('One'), await cy.write('Two'), await cy.write('Three')];
  const { id } = granted(await cy.ask('arrivals-process-group', { ids: ids.slice(0, 2), title: 'Week' }));
  // Maps each id to its `updatedAt`, for SOPs and processes alike. The approval takes this map as
  // `seen`, the state that the reviewer had before him.
  async function listed() {
    const { items, processes } = granted(await ann.ask('arrivals-list'));
    return Object.fromEntries([...items, ...processes].map((one) => [one.id, one.updatedAt]));
  }
  const before = await listed();
  await cy.rewrite(`${ids[1]}`, 'rewritten');
  const refused = { ok: false, changed: true, error: CHANGED_SINCE_SEEN };
  expect(await ann.ask('arrivals-process-admit', { id, seen: before })).toEqual(refused);
  // Leaves the first member out of the map. A member that the reviewer did not report counts as
  // unseen, and the whole group is refused.
  const { [`${ids[0]}`]: _, ...withoutOne } = await listed();
  expect(await ann.ask('arrivals-process-admit', { id, seen: withoutOne })).toEqual(refused);
  const withBoth = await listed();
  const file = await ann.fileOf(`${ids[1]}`);
  // The map is up to date, but one member's file is missing, as while a sync client moves it. The
  // other member must not go in without it.
  renameSync(file, `${file}.away`);
  expect(await ann.ask('arrivals-process-admit', { id, seen: withBoth })).toEqual(refused);
  renameSync(`${file}.away`, file);
  // None of the three refusals let a member slip into the library.
  expect(await sopsIn(root)).toHaveLength(1);
  expect(await ann.ask('arrivals-process-admit', { id, seen: await listed() })).toMatchObject({ admitted: 2 });
});

test('a process made by hand waits, can be edited, and outlives the discard of a change to one of its SOPs', async () => {
  const { root, id: live, ann, bo } = await reviewTeam();
  // The step refers to a published SOP by its lineage, so this process has no held drafts as
  // members.
  const steps = [{ type: 'sop' as const, ref_lineage_id: live, title_snapshot: 'Guide', added_at: '' }];
  const content = { title: 'Week', intro: null, steps, author: 'Ann', department: '', createdAt: '' };
  const { id } = granted(await ann.ask('process-save', content));
  const edit = await bo.holdEdit(live, 'edited');
  expect(await bo.ask('arrivals-process-group', { ids: [edit, await bo.write('Vat')], title: '' })).toMatchObject({
    error: 'Only new SOPs can be grouped.',
  });
  // The held edit belongs to the same lineage as the step, yet discarding it must not take the
  // process along.
  granted(await bo.discard(edit));

  const { process } = granted(await bo.ask('arrivals-process-open', { id }));
  const update = { ...content, id, title: 'First week', editor: 'Bo', expectUpdatedAt: process.updated_at };
  granted(await bo.ask('arrivals-process-update', update));
  // Sends the same update again. Bo's save has moved `updated_at` on, so the stamp in it is stale
  // and Ann's save is refused instead of overwriting his.
  expect(await ann.ask('arrivals-process-update', update)).toMatchObject({
    error: expect.stringContaining('changed somewhere else'),
  });
  granted(await ann.ask('arrivals-process-admit', { id }));
  const saved = JSON.parse(readFileSync(path.join(root, 'first_week.osproc'), 'utf8'));
  // The file name follows the new title, while the id and the history, with the edit by Bo, come
  // along from the held process.
  expect(saved).toMatchObject({ id, history: [{ kind: 'created' }, { kind: 'edited', author: 'Bo' }] });
});

test('a group outlives the discard of a member’s sync copy, but not that of the member', async () => {
  const { ann } = await reviewTeam();
  const [one, two] = [await ann.write('One'), await ann.write('Two')];
  const made = await ann.review.holdArrivalsProcess({ title: 'Old', memberIds: [one, two] });
  // `replace` names the first group, so the second takes its place and the two drafts do not end
  // up in two groups.
  await ann.review.holdArrivalsProcess({ title: 'New', memberIds: [one, two], replace: made?.id });
  const file = await ann.fileOf(one);
  // Imitates what a sync client does on a conflict: the same bytes under a name with the
  // computer's name added. The copy therefore carries the same document id but gets a card of its
  // own.
  writeFileSync(file.replace(/\.ostrel$/, '-LAPTOP.ostrel'), readFileSync(file));
  const copy = (await ann.list()).items.find((item) => item.copy);
  expect(copy).toMatchObject({ copyLabel: 'Copy from LAPTOP', docId: one });
  expect(await ann.ask('arrivals-process-group', { ids: [one, `${copy?.id}`], title: '' })).toMatchObject({
    error: expect.stringContaining('its own copy'),
  });

  granted(await ann.discard(`${copy?.id}`));
  expect((await ann.list()).processes).toMatchObject([{ title: 'New', memberIds: [one, two] }]);
  // With a real member gone only one is left, and the group dissolves while the other draft stays.
  granted(await ann.discard(one));
  expect(await ann.list()).toMatchObject({ items: [{ id: two }], processes: [] });
});

test('notes in a group outlive its members, and an edit that lands while a member leaves or the group is approved', async () => {
  const { root, ann, bo } = await reviewTeam();
  const [one, two, three] = [await ann.write('One'), await ann.write('Two'), await ann.write('Three')];
  const { id } = granted(await ann.ask('arrivals-process-group', { ids: [one, two, three], title: 'Week' }));
  async function addNote(text_body: string): Promise<void> {
    // Opens the process afresh for each note, since an update must carry the current `updated_at`
    // and the steps as they are now.
    const { process } = granted(await bo.ask('arrivals-process-open', { id }));
    const { title, updated_at: expectUpdatedAt } = process;
    const content = { title, intro: null, author: '', department: '', createdAt: '' };
    const steps = [...process.steps, { type: 'text' as const, text_title: '', text_body, added_at: '' }];
    granted(await bo.ask('arrivals-process-update', { ...content, id, editor: 'Bo', expectUpdatedAt, steps }));
  }
  // Saves a note from Bo in the middle of Ann's work, once, at the first file call that fits.
  // Ann's call waits until the note is on disk.
  const addNoteWhen = (isMoment: (call: FileCall) => boolean, text: string) => {
    ann.set.onFileCall = async (call) => {
      if (!isMoment(call)) return;
      ann.set.onFileCall = undefined;
      await addNote(text);
    };
  };

  // The note lands while the group is being written again without Three. If the writing went on
  // from its old content, the note would be lost.
  addNoteWhen(({ name, file }) => name === 'open' && file.includes('.osproc.tmp.'), 'first');
  granted(await ann.discard(three));
  expect((await ann.list()).processes).toMatchObject([{ id, memberIds: [one, two] }]);
  // At the `link` the copy for the library is already written, so this note comes too late for it.
  // The group must then go on waiting instead of being removed with the note in it.
  addNoteWhen(({ name, file }) => name === 'link' && file.includes('.osproc.tmp.'), 'second');
  granted(await ann.ask('arrivals-process-admit', { id }));
  expect(readFileSync(path.join(root, 'week.osproc'), 'utf8')).toContain('first');
  expect((await ann.list()).processes).toMatchObject([{ id }]);

  const [four, five] = [await ann.write('Four'), await ann.write('Five')];
  granted(await ann.ask('arrivals-process-group', { ids: [four, five], title: 'Rest' }));
  granted(await ann.discard(five));
  // Counts over the whole test. Rest has no notes and goes to the Trash when one member is left;
  // Week, whose notes must survive, did not get there.
  expect(ann.trashed.filter((file) => file.endsWith('.osproc'))).toHaveLength(1);
});

test('whoever approves a group that is taken apart meanwhile is not told that he is doing it', async () => {
  const { ann, bo } = await reviewTeam();
  const { id } = granted(
    await ann.ask('arrivals-process-group', { ids: [await ann.write('One'), await ann.write('Two')], title: '' }),
  );
  ann.set.onFileCall = async ({ to }) => {
    // Ann's approval is placing its first member when Bo takes the group apart.
    if (!to.endsWith('one.ostrel')) return;
    ann.set.onFileCall = undefined;
    granted(await bo.ask('arrivals-process-ungroup', { id }));
  };
  // Both members are in the library all the same, and the error says that the process no longer
  // waits, not that somebody is approving it.
  expect(await ann.ask('arrivals-process-admit', { id })).toMatchObject({ admitted: 2, error: NOT_WAITING });
});

test('of two who discard a proposal or take a group apart at once, the second hears that it is gone', async () => {
  const { id: live, ann, bo, cy } = await reviewTeam();
  const token = await cy.propose(live);
  const ids = [await ann.write('One'), await ann.write('Two')];
  const { id } = granted(await ann.ask('arrivals-process-group', { ids, title: '' }));
  // Lets Bo complete the same decision while Ann's call to the Trash is held up. What comes back
  // is Ann's reply, the one of whoever came second.
  async function bothAtOnce(decide: (who: typeof ann) => Promise<{ ok: boolean }>) {
    ann.set.onFileCall = async ({ name }) => {
      if (name !== 'trash') return;
      ann.set.onFileCall = undefined;
      granted(await decide(bo));
    };
    return decide(ann);
  }
  expect(await bothAtOnce(({ ask }) => ask('document-discard-proposal', { token }))).toMatchObject({
    error: 'That proposed version no longer exists.',
  });
  expect(await bothAtOnce(({ ask }) => ask('arrivals-process-ungroup', { id }))).toMatchObject({
    error: 'This process is no longer waiting for review.',
  });
});

test('an unplugged library is not an empty Review', async () => {
  const { root, ann } = await reviewTeam();
  // Removes the whole library folder. An empty list with `ok` would look as if nothing waited, so
  // the request has to fail.
  rmSync(root, { recursive: true });
  expect(await ann.ask('arrivals-list')).toMatchObject({ ok: false });
});
