// The area as anybody who can write the library may leave it, and the small things that lie there.

import { execFileSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { LIBRARY_ID } from '../../../../test/support/capabilities.ts';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { reviewTeam } from '../../../../test/support/review-team.ts';
import { granted, textsUnder } from '../../../../test/support/reviewer.ts';
import { pngPicture, writeSop } from '../../../../test/support/sop-package.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { ownerKeysFor } from '../../accounts/sign-in/arrivals-owner.ts';
import { diskFiles } from '../../kit/files.ts';
import { CLAIM_TTL_MS, claim } from './claim.ts';
import { createArrivalNotes, MAX_NOTES } from './notes.ts';
import { DONE_KEPT_MS, sweepMarkers } from './sweep.ts';

/**
 * The fake clock and these two machine ids are shared by the claim and sweep tests. Markers bear
 * the id of the computer that wrote them, and `disk` acts as MINE.
 */
const [MINE, THEIRS] = ['aaaaaaaa', 'bbbbbbbb'];
const clock = fakeClock();
const disk = { files: diskFiles, clock, machine: MINE };
/**
 * A negative argument gives a time in the future.
 */
const ago = (ms: number) => clock.now() - ms;
/**
 * The folder name is the first key made from the user and the library's id. A null salt gives the
 * name used while a library has no id.
 */
const folderOf = (root: string, userId: string, salt: string | null = LIBRARY_ID) =>
  path.join(root, '.ostrel_library', 'arrivals', `${ownerKeysFor({ userId, salt })[0]}`);

// The last column says whether the new claim wins over the standing one. At exactly CLAIM_TTL_MS
// the old claim still holds, and one millisecond more ends it. A claim dated further ahead than
// that gives way too. An approval beats a fresh discard, but a second discard does not.
test.each<[string, unknown, 'approve' | 'discard', boolean]>([
  ['ten minutes old', { op: 'approve', at: ago(CLAIM_TTL_MS) }, 'approve', false],
  ['a moment older', { op: 'approve', at: ago(CLAIM_TTL_MS + 1) }, 'discard', true],
  ['from a clock far ahead', { op: 'approve', at: ago(-CLAIM_TTL_MS - 1) }, 'approve', true],
  ['for a discard', { op: 'discard', at: ago(0) }, 'approve', true],
  ['for a discard', { op: 'discard', at: ago(0) }, 'discard', false],
  ['without fields', {}, 'approve', true],
  ['whose text is not written yet', undefined, 'approve', false],
])('a claim %s: %j, then %s → %s', async (_, standing, op, wins) => {
  const dir = tempFolder();
  const file = path.join(dir, 'a.claim');
  // JSON.stringify(undefined) gives undefined, not a text, so the last row leaves an empty file,
  // as if its writer had created it and not yet filled it.
  writeFileSync(file, JSON.stringify(standing) ?? '');
  // utimes takes seconds, the clock gives milliseconds. Without this the file would carry the real
  // time, which has nothing to do with the fake clock.
  utimesSync(file, clock.now() / 1000, clock.now() / 1000);
  expect((await claim(disk, { dir, id: 'a' }, { op, by: 'Ann' })).ok).toBe(wins);
});

test('a claim that was taken over is not released by its first holder', async () => {
  const item = { dir: tempFolder(), id: 'a' };
  const first = await claim(disk, item, { op: 'discard', by: 'Bo' });
  // The approval takes over Bo's fresh discard. The tab and the line separator in the name must
  // come back as one space.
  await claim(disk, item, { op: 'approve', by: 'Ann\t\u2028Lee' });
  // Had this release removed the file, Bo's next discard would win and there would be no `held` to
  // compare.
  if (first.ok) await first.release();
  expect(await claim(disk, item, { op: 'discard', by: 'Bo' })).toMatchObject({
    held: { op: 'approve', by: 'Ann Lee' },
  });
});

test('the sweep takes only what this computer can be sure of', async () => {
  const dir = tempFolder();
  // Each of these lacks one condition for removal: a and the discarding d belong to the other
  // computer, b names no computer, and c is exactly at its limit. The folder markers of d and e
  // and the hand marker of k still have their package or process beside them, even if only as a
  // cloud placeholder. The last hand marker has only just reached this disk.
  const stays = {
    'a.done.json': { machine: THEIRS, at: 0 },
    'b.done.json': { at: ago(DONE_KEPT_MS + 1) },
    'c.waiting.json': { at: ago(DONE_KEPT_MS) },
    'd.folder.json': { at: 0 },
    'e.folder.json': { at: 0 },
    'k.hand.json': { at: 0 },
    '.k.osproc.icloud': {},
    'just-synced.hand.json': { at: 0 },
    [`d.ostrel.discarding.m${THEIRS}.${ago(CLAIM_TTL_MS + 1)}`]: {},
    'e.ostrel': {},
  };
  // Old leftovers of this computer, a marker that is not a record, an old waiting marker and a
  // sync client's conflict copy. The two cut-off discards differ: e.ostrel exists again, so its
  // leftover goes to the trash, while i has no package and gets its name back.
  const goes = {
    [`e.ostrel.discarding.m${MINE}.${ago(CLAIM_TTL_MS + 1)}`]: {},
    'f.done.json': { machine: MINE, at: ago(DONE_KEPT_MS + 1) },
    'g.claim': { machine: MINE, at: ago(CLAIM_TTL_MS + 1) },
    'h.done.json': 'damaged',
    'j.waiting.json': { at: 0 },
    'i.done.sync-conflict-20240501-181834-WOEA5XC.json': { machine: MINE, at: 0 },
    [`i.ostrel.discarding.m${MINE}.${ago(CLAIM_TTL_MS + 1)}`]: {},
  };
  for (const [name, fields] of Object.entries({ ...stays, ...goes }))
    writeFileSync(path.join(dir, name), JSON.stringify(fields));
  const trashed: string[] = [];
  const trash = async (file: string) => {
    trashed.push(path.basename(file));
    rmSync(file);
  };
  // utimes cannot set ctime, and these files were all created just now. The stub makes them look
  // old except the one that is meant to be newly synced.
  const lstat = (async (file: string) =>
    Object.assign(await diskFiles.lstat(file), {
      ctimeMs: file.includes('just-synced') ? clock.now() : 0,
    })) as typeof diskFiles.lstat;
  // Seven is the whole of `goes`: the package that is put back counts as well as what is removed.
  expect(await sweepMarkers({ ...disk, files: { ...diskFiles, lstat }, trash }, dir)).toBe(7);
  expect(trashed).toEqual([Object.keys(goes)[0]]);
  expect(readdirSync(dir).sort()).toEqual([...Object.keys(stays), 'i.ostrel'].sort());
});

test('a discard of somebody else’s draft that was cut off is put back by the computer that began it', async () => {
  const team = await reviewTeam();
  const { root, ann, cy } = team;
  const id = await cy.write('Vat');
  const file = path.join(folderOf(root, 'Cy'), `${id}.ostrel`);
  // One millisecond past the time that a claim holds, so the discard counts as cut off and not as
  // under way.
  const begun = team.clock.now() - CLAIM_TTL_MS - 1;
  // The four bytes of 'Ann ' make the eight hex digits 416e6e20, the form of a machine id, so the
  // name says that Ann's computer began the discard.
  renameSync(file, `${file}.discarding.m${Buffer.from('Ann ').toString('hex')}.${begun}`);
  // The order matters: Cy's computer lists first and must leave the package alone, then Ann's
  // listing restores it. The other way round, Cy would see the card as well.
  expect([await cy.cardIds(), await ann.cardIds()]).toEqual([[], [id]]);
});

/**
 * Each entry puts something hostile at `file`, while `outside` must stay empty. The link's target
 * does not exist, so writing through it would create it there. Opening a pipe that has no writer
 * would hang. The way out climbs from a marker through owner folder, arrivals and .ostrel_library
 * to the root, and from there to `outside`.
 */
const FORGERIES: Record<string, (file: string, outside: string) => void> = {
  'a link': (file, outside) => symlinkSync(path.join(outside, 'target'), file),
  'a pipe': (file) => execFileSync('mkfifo', [file]),
  'a gigabyte': (file) => {
    // Truncating upwards sets the length to 2 ** 30 bytes without writing them, so the test stays
    // quick.
    writeFileSync(file, '');
    truncateSync(file, 2 ** 30);
  },
  'the wrong JSON': (file) => writeFileSync(file, '[1]'),
  'a way out': (file, outside) =>
    writeFileSync(file, JSON.stringify({ folder: path.relative(path.resolve(file, '../../../..'), outside) })),
};

test.each(Object.entries(FORGERIES))(
  'with %s for every marker, a package and a folder, the cards are listed and approved',
  async (_, forge) => {
    const { root, ann, cy } = await reviewTeam();
    const outside = tempFolder();
    const id = await cy.write('Vat');
    const dir = folderOf(root, 'Cy');
    const markers = ['claim', 'waiting.json', 'done.json', 'hand.json', 'folder.json'].map(
      (ending) => `${id}.${ending}`,
    );
    // The real markers are removed first, since neither a link nor a pipe can be made where a file
    // already stands.
    for (const name of [...markers, 'owner.json', 'other.ostrel', 'other.osproc']) {
      rmSync(path.join(dir, name), { force: true });
      forge(path.join(dir, name), outside);
    }
    // Here the forgery takes the place of a whole owner folder, not of something inside one.
    forge(folderOf(root, 'Di'), outside);
    // A real package cut after 100 bytes, like a copy that stopped halfway.
    writeFileSync(path.join(dir, 'half.ostrel'), readFileSync(await ann.fileOf(id)).subarray(0, 100));

    // The real draft is the one card left. Its maker is blank because owner.json was forged too,
    // and its folder marker is reported as invalid, not followed.
    expect(await ann.list()).toMatchObject({
      items: [{ id, madeBy: '', folder: { state: 'invalid' } }],
      processes: [],
    });
    granted(await cy.approve(id));
    expect(await ann.approve(id)).toMatchObject({ ok: true, folderGone: true });
    expect([await textsUnder(root, '*.ostrel'), readdirSync(outside)]).toEqual([['Vat', 'first'], []]);
  },
);

test('files whose every text is a megabyte long make no long list', async () => {
  const { root, id: live, ann } = await reviewTeam();
  // Two characters times 2 ** 19 make 1,048,576.
  const long = 'x '.repeat(2 ** 19);
  const texts = { title: long, overview: long, created_at: long, updated_at: long, version: long, proposed_by: long };
  const steps = [{ id: long, picture: pngPicture() }];
  const draft = { ...texts, lineage_id: long, version_pending: true, steps };
  const change = { ...texts, lineage_id: live, edit_of: live, parent_content_sha256: long, steps };
  const proposal = { ...texts, lineage_id: live, parent_version_id: long, pending_publish: true, steps };
  await writeSop(path.join(folderOf(root, 'Bo'), 'draft.ostrel'), { id: 'draft', ...draft });
  await writeSop(path.join(folderOf(root, 'Bo'), 'change.ostrel'), { id: 'change', ...change });
  // A proposal lies outside the arrivals area, so it is missing from `items` below and is asked
  // for separately.
  await writeSop(path.join(root, '.ostrel_library/pending', live, 'proposal.ostrel'), { id: 'proposal', ...proposal });
  const step = { type: 'sop', ref_lineage_id: 'draft', title_snapshot: long, added_at: long };
  const process = { schema: 'ostrel.process/3', id: 'group', title: long, created_at: long, updated_at: long };
  writeFileSync(path.join(folderOf(root, 'Bo'), 'group.osproc'), JSON.stringify({ ...process, steps: [step, step] }));

  const { items, processes } = await ann.list();
  expect([items.map(({ id }) => id).sort(), processes.length]).toEqual([['change', 'draft'], 1]);
  const proposals = [...(await ann.review.waitingProposals())];
  expect(proposals).toHaveLength(1);
  // Less than a fiftieth of a single one of those texts, so this fails if even one of them gets
  // through uncut.
  expect(JSON.stringify([items, processes, proposals]).length).toBeLessThan(20_000);
});

test('an owner folder that is a link holds nothing, and takes nothing', async () => {
  const { root, ann } = await reviewTeam();
  await ann.write('Vat');
  const outside = path.join(tempFolder(), 'moved');
  // The folder is moved whole and stays readable through the link, so an empty list can only come
  // from refusing the link.
  renameSync(folderOf(root, 'Ann'), outside);
  symlinkSync(outside, folderOf(root, 'Ann'));
  expect(await ann.cardIds()).toEqual([]);
  await expect(ann.write('More')).rejects.toThrow('The SOP could not be held for review.');
});

test('what was held before the library had an id moves to its owner’s folder at the first listing', async () => {
  const { root, cy } = await reviewTeam();
  // The null salt gives the folder name from before the library had an id. The listing must find
  // it, move the draft and remove the emptied folder.
  const legacy = folderOf(root, 'Cy', null);
  await writeSop(path.join(legacy, 'old.ostrel'), { id: 'old', version_pending: true });
  expect((await cy.list()).items).toMatchObject([{ id: 'old', mine: true, madeBy: 'Cy' }]);
  expect(existsSync(legacy)).toBe(false);
});

test('the reader follows a discarded draft to the one that replaced it', async () => {
  const { root, ann } = await reviewTeam();
  const id = await ann.write('Vat');
  // Not recursive: the arrivals folder exists because Ann has written a draft, and Bo has no
  // folder yet. The marker in his folder points to a draft in hers.
  mkdirSync(folderOf(root, 'Bo'));
  writeFileSync(
    path.join(folderOf(root, 'Bo'), 'old.done.json'),
    JSON.stringify({ op: 'discarded', at: 1, replacedBy: id }),
  );
  expect(await ann.ask('document-load', 'old', { allowStale: true })).toMatchObject({
    id,
    held: true,
    redirectedFrom: 'old',
  });
});

test('a thumbnail is small, made once by the decoder, and never of the picture that an edited one hides', async () => {
  const { root, ann, bo } = await reviewTeam();
  const [captured, blurred] = [pngPicture(960, 540, [255, 0, 0]), pngPicture(960, 540, [0, 0, 255])];
  const decoded: Uint8Array[] = [];
  // Replaces the decoder with one that notes what it was given, which shows both which picture was
  // used and how often.
  ann.set.decode = async (bytes) => {
    decoded.push(bytes);
    const { data, info } = await sharp(bytes).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
    return { data, width: info.width, height: info.height };
  };
  // The first step's edited picture is the file of the second step, so its thumbnail must come
  // from the blue one. The third names an edited file that does not exist, and must be refused
  // rather than fall back to the captured or annotated picture.
  const steps = [
    { picture: captured, edited_path: 'frames/shot_2.png' },
    { picture: blurred },
    { picture: captured, edited_path: 'frames/lost.png', annotated_path: 'frames/shot_3.png' },
  ];
  await writeSop(path.join(folderOf(root, 'Bo'), 'a.ostrel'), { id: 'a', version_pending: true, steps });
  const thumb = (stepId: string) => ann.ask('arrivals-thumb', { id: 'a', stepId });

  const made = granted(await thumb('step-1'));
  expect(await sharp(made.path).metadata()).toMatchObject({ format: 'jpeg', width: 480, height: 270 });
  // The repeated request returns the same answer and `decoded` still has one entry, so nothing was
  // decoded again, nor was anything for step 3.
  expect([await thumb('step-1'), await thumb('step-3'), decoded]).toEqual([made, { ok: false }, [blurred]]);
  // Saving drops the thumbnail even though only the overview changed.
  granted(await ann.save(await ann.open('a'), { overview: '█████' }));
  expect(existsSync(made.path)).toBe(false);

  const again = granted(await thumb('step-1'));
  // Bo's save happens elsewhere, so Ann's old thumbnail goes when she next asks for one, and the
  // new one gets another path.
  granted(await bo.save(await bo.open('a'), { overview: 'changed on another computer' }));
  const third = granted(await thumb('step-1'));
  expect([existsSync(again.path), existsSync(third.path)]).toEqual([false, true]);
  granted(await bo.discard('a'));
  // The discard was Bo's too. Ann's next listing is what clears her thumbnail.
  await ann.list();
  expect(existsSync(third.path)).toBe(false);
});

test('notes are checked, cut and capped, also in a file that was edited by hand', async () => {
  // The times rise with n, n7 getting .007Z, so n0 is the oldest. The file is already full before
  // anything is set.
  const file = path.join(tempFolder(), 'notes.json');
  const stored = Array.from({ length: MAX_NOTES }, (_, n) => [
    `n${n}`,
    { code: 'old', at: `2020-01-01T00:00:00.${`${n}`.padStart(3, '0')}Z` },
  ]);
  writeFileSync(file, JSON.stringify({ ...Object.fromEntries(stored), forged: { code: 'Bad Code' } }));
  const notes = createArrivalNotes({ file });
  // A code that starts with a digit is refused. The second note is accepted and needs a place,
  // which n0 has to give up.
  expect([
    await notes.set('a', { code: '1st', notice: '' }),
    await notes.set('a', { code: 'ok', notice: 'x'.repeat(250) }),
  ]).toEqual([false, true]);
  // A fresh instance has to read the file, so this checks what was stored and not what the first
  // one remembers.
  const { get } = createArrivalNotes({ file });
  // The notice of 250 characters is cut to 200. That n1 survives shows that the forged entry took
  // up no place.
  expect([get('a')?.notice.length, get('forged'), get('n0'), get('n1')]).toEqual([
    200,
    null,
    null,
    { code: 'old', notice: '' },
  ]);
});
