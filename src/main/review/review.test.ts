// The promises of the whole room: a kill at any moment, and two reviewers with a slow sync between them.

import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { stepsSaying, textsIn } from '../../../test/support/documents-room.ts';
import { granted, HELD, type Reviewer, startReviewer, textsUnder } from '../../../test/support/reviewer.ts';
import { slowSync } from '../../../test/support/slow-sync.ts';
import { pngPicture, readSop, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { BLUR_MASK } from '../../shared/blur-phrases.ts';
import { systemClock } from '../../shared/clock.ts';
import { allDocs, allProcesses } from '../../shared/listing.ts';
import { sideBySide } from '../kit/side-by-side.ts';
import { CLAIM_TTL_MS } from './arrivals/claim.ts';

const writeGuide = (home: string) =>
  writeSop(path.join(home, 'library', 'guide.ostrel'), { steps: [{ instruction: 'first', picture: pngPicture() }] });
/**
 * Only `now` is replaced; the rest is the system clock, so time still runs, merely shifted.
 */
const clockAhead = (ms: number) => ({ ...systemClock, now: () => Date.now() + ms });

/** Whatever still waits must open, and go through. */
async function approveEverything(ann: Reviewer): Promise<void> {
  for (const { id } of (await ann.list()).processes) granted(await ann.ask('arrivals-process-admit', { id }));
  // Of a rescued copy and its original only one can become the next version.
  for (let [id] = await ann.cardIds(); id; [id] = await ann.cardIds()) {
    await ann.open(id);
    const reply = await ann.approve(id);
    // A stale card is discarded, because its SOP already has a newer version. Any other refusal
    // fails the test.
    granted(!reply.ok && reply.why === 'stale' ? await ann.discard(id) : reply);
  }
  // One proposal is enough: a second one from the same parent would now be refused as stale.
  const [proposal] = [...(await ann.review.waitingProposals()).values()].flat();
  if (proposal) granted(await ann.publish(proposal.id));
  expect(await ann.list()).toMatchObject({ items: [], processes: [] });
}

// Each story first runs undisturbed to count its changes, and then once more for each of them,
// killed at that change. A new reviewer opens what was left and must be able to finish everything.
// The texts that the killed process had reported must still be there.
test('killed before any one change to the library, Review loses nothing and leaves nothing stuck', async () => {
  const script = path.join(import.meta.dirname, '../../../test/support/dying-reviewer.ts');
  // The story runs in many short processes. With one compile cache for all of them, Node need not
  // compile the same modules each time.
  const env = { ...process.env, NODE_COMPILE_CACHE: tempFolder() };

  async function liveUntil(story: string, change: number) {
    // Each run has a home of its own, so the runs can go side by side and none sees what another
    // left.
    const home = tempFolder();
    const { id } = await writeGuide(home);
    // Never rejects: the way the child ended is the result. `signal` is null after a normal end,
    // the signal's name after a kill, and the error output after any other failure, so that the
    // assertion shows why.
    return new Promise<{ home: string; signal: unknown; said: string[] }>((resolve) =>
      execFile(process.execPath, [script, home, story, id, `${change}`], { env }, (error, out, err) =>
        resolve({ home, signal: error && (error.signal ?? err), said: out.split('\n').filter(Boolean) }),
      ),
    );
  }

  const moments = await sideBySide(
    ['process', 'discard', 'edit', 'version', 'proposal', 'orphan'],
    4,
    async (story) => {
      // Change 0 kills nothing. The last line the child prints has the number of changes as its
      // second word: with 12, the moments are the changes 1 to 12.
      const { signal, said } = await liveUntil(story, 0);
      expect(signal).toBeNull();
      return Array.from({ length: Number(said.at(-1)?.split(' ')[1]) }, (_, n) => ({ story, change: n + 1 }));
    },
  );
  // Guards against passing on nothing: a story that reported no changes would otherwise leave no
  // moment to test.
  expect(moments.every((changes) => changes.length > 3)).toBe(true);

  await sideBySide(moments.flat(), 4, async ({ story, change }) => {
    const { home, signal, said } = await liveUntil(story, change);
    const moment = `${story}, change ${change}`;
    // This signal cannot be caught, so the child had no chance to tidy up. A child that got to its
    // end would fail here.
    expect(signal, moment).toBe('SIGKILL');
    // One second past the time that a claim lasts, so that claims left by the killed process have
    // run out and do not block the new one.
    const ann = await startReviewer({ home, clock: clockAhead(CLAIM_TTL_MS + 1000) });
    await approveEverything(ann).catch((error: unknown) => expect.unreachable(`${moment}: ${error}`));

    const inLibrary = await textsUnder(ann.root, '*.ostrel');
    // Only in the story that discards may a text have left the library, and then it must lie in
    // the bin.
    const recycled = story === 'discard' ? await textsUnder(ann.bin, '*.discarding.*') : [];
    // Checks one way only: what was reported must be found, and other texts may be there as well.
    expect([...inLibrary, ...recycled], moment).toEqual(expect.arrayContaining(said));
    // The other half of the promise: picking up after the kill must not leave the same text in two
    // files.
    expect(inLibrary, moment).toEqual([...new Set(inLibrary)]);
    expect(readdirSync(ann.root).filter((name) => name.endsWith('.osproc')).length, moment).toBeLessThan(2);
  });
});

/**
 * Two reviewers with a folder each, which meet only when `sync` is called. What one does between
 * two calls is unknown to the other, and that is how the tests make their conflicts. Bo's clock
 * runs an hour ahead, so nothing may depend on the two agreeing.
 */
async function twoOffices(copyMark?: string) {
  const [here, there] = [tempFolder(), tempFolder()];
  const { id } = await writeGuide(here);
  const ann = await startReviewer({ home: here });
  const bo = await startReviewer({ home: there, user: 'Bo', clock: clockAhead(3_600_000) });
  const carry = slowSync(ann.root, bo.root, copyMark);
  async function sync(): Promise<void> {
    // Files first, then both indexes: the copying goes past the library, which would otherwise
    // answer from what it knew before.
    carry();
    await Promise.all([ann.library.index.refresh(), bo.library.index.refresh()]);
  }
  // The guide lies only in Ann's folder until now.
  await sync();
  // The restarted Bo has the same folder but the ordinary clock.
  return { id, ann, bo, sync, restartBo: () => startReviewer({ home: there, user: 'Bo' }) };
}

// The texts are those expected in both libraries afterwards. In the second row Bo already has
// another SOP at `vat.ostrel`, so the draft ends up under two names and its text is there twice.
test.each([
  ['one file', 'free', ['Vat', 'first']],
  ['it and a copy', 'taken', ['Vat', 'Vat', 'another', 'first']],
])('both approve one draft before they hear of each other: %s (its name is %s)', async (_what, name, texts) => {
  const { ann, bo, sync } = await twoOffices();
  const id = await ann.write('Vat');
  await sync();
  // Written after the sync, so that Ann does not know the name is taken when she approves.
  if (name === 'taken') await writeSop(path.join(bo.root, 'vat.ostrel'), { steps: ['another'] });
  granted(await bo.approve(id));
  granted(await ann.approve(id));
  await sync();

  for (const { root, cardIds, library } of [ann, bo]) {
    // Asked on both sides, since each must come to the same files and have no card left.
    expect([await textsUnder(root, '*.ostrel'), await cardIds()]).toEqual([texts, []]);
    // Whoever deletes the copy must not delete what is the SOP for the other.
    const copies = allDocs((await library.getLibrary()).tree).filter(({ copy }) => copy);
    expect(copies.map(({ filename }) => filename)).toEqual(name === 'taken' ? ['vat_01.json'] : []);
  }
});

// Searches the whole manifest and ignores case, so the old title is found in whatever field it
// might have stayed.
test('the file of an approved SOP no longer knows the title that was blurred since', async () => {
  const ann = await startReviewer({ home: tempFolder() });
  const id = await ann.write('Acme');
  granted(await ann.approve(id));
  granted(await ann.save(await ann.open(id), { title: BLUR_MASK, steps: stepsSaying('Rinse') }));
  expect(JSON.stringify((await readSop(await ann.fileOf(id))).manifest)).not.toMatch(/acme/i);
});

// Both act on their own file before the sync. The approval must win, and nothing may stay held on
// the side that discarded.
test('one approves while the other discards: it is in the library', async () => {
  const { ann, bo, sync } = await twoOffices();
  const id = await ann.write('Vat');
  await sync();
  granted(await ann.approve(id));
  granted(await bo.discard(id));
  await sync();
  expect([(await textsIn(bo.root))['vat.ostrel'], await textsUnder(bo.root, HELD)]).toEqual([['Vat'], []]);
});

// Ann's save meets a draft that Bo has already approved. Her text must neither replace the
// approved one nor vanish, so it waits as a copy and becomes a third SOP when it is approved.
test('the maker writes on while the other approves: the later text is a card of its own', async () => {
  const { ann, bo, sync } = await twoOffices();
  const id = await ann.write('Vat');
  await sync();
  granted(await bo.approve(id));
  granted(await ann.rewrite(id, 'later'));
  await sync();

  const [card, ...others] = (await bo.list()).items;
  expect([card, others]).toMatchObject([{ copy: true, docId: id, copyLabel: 'Copy' }, []]);
  expect((await bo.open(`${card?.id}`)).steps).toMatchObject([{ instruction: 'later' }]);
  granted(await bo.approve(`${card?.id}`));
  expect(await textsUnder(bo.root, '*.ostrel')).toEqual(['Vat', 'first', 'later']);
});

// Each approval replaces “first” on its own computer. After the sync both new texts are in the
// library, and the old one is no longer among its SOPs.
test('two changes approved over one SOP: both texts survive', async () => {
  const { id, ann, bo, sync } = await twoOffices();
  const [hers, his] = [await ann.holdEdit(id, 'hers'), await bo.holdEdit(id, 'his')];
  await sync();
  granted(await ann.approve(hers));
  granted(await bo.approve(his));
  await sync();
  expect(await textsUnder(ann.root, '*.ostrel')).toEqual(['hers', 'his']);
});

const CONFLICT = '.sync-conflict-20240501-181834-WOEA5XC';

// The marks differ in form and in their characters, so finding the copy cannot rest on the naming
// of one sync client.
test.each([CONFLICT, ' (2)', ' (conflicted copy 2024-05-01 181834)', '_conflict-20240501-181834'])(
  'both write in one draft, and the sync client adds "%s" to a name: each text has a card',
  async (copyMark) => {
    const { ann, bo, sync } = await twoOffices(copyMark);
    const draft = await ann.write('Vat');
    await sync();
    granted(await ann.rewrite(draft, 'hers'));
    granted(await bo.rewrite(draft, 'his'));
    await sync();
    const views = await Promise.all((await bo.cardIds()).map(bo.open));
    // Sorted, because the order of the cards is not what is tested.
    expect(views.map(({ steps }) => steps[0]?.instruction).sort()).toEqual(['hers', 'his']);
  },
);

// The first clash leaves “hers” in the draft and “his” in the copy. Both then write in that copy,
// which makes a second clash. “his” is missing at the end because it was written over on purpose,
// not lost.
test('both write on in the copy that the sync client has made of a draft: each text has a card', async () => {
  const { ann, bo, sync } = await twoOffices(CONFLICT);
  const draft = await ann.write('Vat');
  await sync();
  for (const [one, text] of [
    [ann, 'hers'],
    [bo, 'his'],
  ] as const)
    granted(await one.rewrite(draft, text));
  await sync();
  // Each finds the copy on its own computer before the next sync, so the two must not depend on
  // each other for it.
  const copies = await Promise.all([ann, bo].map(async (one) => (await one.cardIds()).find((id) => id !== draft)));
  await sync();
  // The position in the list becomes the text: Ann writes “0 later” and Bo “1 later”.
  for (const [at, one] of [ann, bo].entries()) granted(await one.rewrite(`${copies[at]}`, `${at} later`));
  await sync();
  const views = await Promise.all((await bo.cardIds()).map(bo.open));
  expect(views.map(({ steps }) => steps[0]?.instruction).sort()).toEqual(['0 later', '1 later', 'hers']);
});

/**
 * Opens each proposal instead of trusting the summary, so the text comes from the file itself.
 */
async function proposedTexts(reviewer: Reviewer): Promise<unknown[]> {
  const proposals = [...(await reviewer.review.waitingProposals()).values()].flat();
  const views = await Promise.all(proposals.map(({ id }) => reviewer.open(id)));
  return views.map(({ steps }) => steps[0]?.instruction).sort();
}

// The clash is made twice, in the SOP and in a held draft. Each has to end as two texts, and a
// third would mean that the rescued save was kept once more.
test.each(['an open', 'the next start'])('a save that the sync client kept is not kept again at %s', async (when) => {
  const { id, ann, bo, sync, restartBo } = await twoOffices(CONFLICT);
  const draft = await ann.write('Vat');
  await sync();
  for (const token of [id, draft]) {
    granted(await ann.rewrite(token, 'hers'));
    granted(await bo.rewrite(token, 'his'));
  }
  await sync();
  // Opening comes before the restart here; in the other case the restart is the first to meet the
  // clash.
  if (when === 'an open') for (const token of [id, draft]) await bo.open(token);
  const again = await restartBo();

  expect(await textsUnder(bo.root, '*.ostrel')).toEqual(['hers', 'his']);
  // The exact list matters: a further rescue would show as a text that appears twice.
  expect(await textsUnder(bo.root, HELD)).toEqual(['hers', 'his']);
  expect(await again.cardIds()).toHaveLength(2);
});

test('both write in one proposal: each text is a proposal, once, though both computers see to it', async () => {
  const { id, ann, bo, sync, restartBo } = await twoOffices(CONFLICT);
  const proposal = await bo.propose(id);
  await sync();
  granted(await ann.rewrite(proposal, 'hers'));
  granted(await bo.rewrite(proposal, 'his'));
  await sync();
  // Each lists the proposals before the next sync, so both settle the same stray on their own. The
  // fresh id comes from the bytes, so both make the same file, and the sync after this has no
  // second one to add.
  for (const reviewer of [ann, bo]) expect(await proposedTexts(reviewer)).toEqual(['hers', 'his']);
  await sync();
  expect(await proposedTexts(await restartBo())).toEqual(['hers', 'his']);
});

// Both publish the same version under the same id, so after the sync there must be one file with
// “second” and no card. “first” has been replaced as the current text.
test.each(['proposal', 'held version'])(
  'both approve one %s before they hear of each other: the SOP is listed once',
  async (kind) => {
    const { id, ann, bo, sync } = await twoOffices(CONFLICT);
    const version = await (kind === 'proposal' ? bo.propose(id) : bo.holdVersion(id));
    granted(await bo.rewrite(version, 'second'));
    await sync();
    for (const one of [ann, bo]) granted(await (kind === 'proposal' ? one.publish(version) : one.approve(version)));
    await sync();
    expect([await textsUnder(ann.root, '*.ostrel'), await ann.cardIds()]).toEqual([['second'], []]);
  },
);

// Bo still has the pending file when he saves. After the sync its id belongs to the library's
// file, while its text is new, so listing gives it a fresh id. The published SOP keeps “first”,
// the text it had when Ann published.
test('the maker writes on while the other publishes: the later text is a further proposal', async () => {
  const { id, ann, bo, sync } = await twoOffices();
  const proposal = await bo.propose(id);
  await sync();
  granted(await ann.publish(proposal));
  granted(await bo.rewrite(proposal, 'later'));
  await sync();
  expect([await textsUnder(ann.root, '*.ostrel'), await proposedTexts(ann)]).toEqual([['first'], ['later']]);
});

describe('a held process', () => {
  // All but the note is fixed, so the note alone tells the versions apart.
  const saying = (text_body: string) => ({
    title: 'Week',
    intro: null,
    author: 'Ann',
    department: '',
    createdAt: '',
    steps: [{ type: 'text' as const, text_title: 'Note', text_body, added_at: '' }],
  });
  async function scene() {
    const offices = await twoOffices(CONFLICT);
    const { id } = granted(await offices.ann.ask('process-save', saying('first')));
    await offices.sync();
    async function rewrite(reviewer: Reviewer, text: string): Promise<void> {
      // Opened right before the update, which wants the date of the state it replaces. Each
      // reviewer reads it from their own folder.
      const expectUpdatedAt = granted(await reviewer.ask('arrivals-process-open', { id })).process.updated_at;
      granted(await reviewer.ask('arrivals-process-update', { ...saying(text), id, editor: text, expectUpdatedAt }));
    }
    return { ...offices, id, rewrite };
  }
  // Approves what still waits and then reads the notes from the files on disk, so a process that
  // was listed twice or lost shows in the result.
  async function notesOnceApproved(reviewer: Reviewer): Promise<string[]> {
    await approveEverything(reviewer);
    const rows = allProcesses((await reviewer.library.getLibrary()).tree);
    const texts = rows.map(({ filename }) => readFileSync(path.join(reviewer.root, filename), 'utf8'));
    return texts.map((text) => JSON.parse(text).steps[0].text_body).sort();
  }

  test('that both edit waits twice, once with each text', async () => {
    const { ann, bo, sync, rewrite } = await scene();
    await Promise.all([rewrite(ann, 'hers'), rewrite(bo, 'his')]);
    await sync();
    // Both must see the clash before the next sync, so that each settles it alone and the results
    // then meet.
    await Promise.all([ann.list(), bo.list()]);
    await sync();
    expect(await notesOnceApproved(ann)).toEqual(['hers', 'his']);
  });

  // Bo's admitted process keeps “first”. The later text waits as a process of its own and is
  // admitted by `approveEverything`.
  test('that is edited while the other approves it keeps the later text', async () => {
    const { id, ann, bo, sync, rewrite } = await scene();
    granted(await bo.ask('arrivals-process-admit', { id }));
    await rewrite(ann, 'later');
    await sync();
    expect(await notesOnceApproved(bo)).toEqual(['first', 'later']);
  });

  // Unlike a rewritten note, taking out a member brings no text that must be kept. The process
  // that Bo admitted therefore must not wait again on either side.
  test('that loses an SOP while the other approves it does not come back', async () => {
    const { ann, bo, sync } = await twoOffices(CONFLICT);
    const ids = [await ann.write('One'), await ann.write('Two'), await ann.write('Three')];
    const { id } = granted(await ann.ask('arrivals-process-group', { ids, title: 'Week' }));
    await sync();
    granted(await bo.ask('arrivals-process-admit', { id }));
    granted(await ann.ask('arrivals-process-remove-member', { id, docId: `${ids[0]}` }));
    await sync();
    for (const reviewer of [ann, bo]) expect((await reviewer.list()).processes).toEqual([]);
  });

  // `approveEverything` runs first here too, so a copy that was still waiting would be admitted
  // and show up as a second “first”.
  test('that both approve is in the library once', async () => {
    const { id, ann, bo, sync } = await scene();
    for (const reviewer of [ann, bo]) granted(await reviewer.ask('arrivals-process-admit', { id }));
    await sync();
    expect(await notesOnceApproved(ann)).toEqual(['first']);
  });
});
