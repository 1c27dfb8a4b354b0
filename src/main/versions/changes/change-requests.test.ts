/*
 * Drives the finalize and changelog requests against a library of real packages with a scripted
 * model, and checks what ends up in the files and in the history. Most tests commit a version,
 * edit it so that it differs from its parent, and then finalize it, since without a difference
 * there is no change text to write. The last one calls the retrying finalizer directly, with file
 * access made to fail and a sleep that only takes notes.
 */
import { expect, test } from 'vitest';
import { stepsSaying, textsIn } from '../../../../test/support/documents-room.ts';
import { readSop } from '../../../../test/support/sop-package.ts';
import { done, versionedLibrary } from '../../../../test/support/versioned-library.ts';
import { failWith } from '../../../../test/support/watched-files.ts';
import { finalizeTipRetrying } from './finalize-tip.ts';

test('typing goes on while the model writes the sentence and a note is edited, and all of it stays in the one file', async () => {
  const { add, commit, edit, note, ask, room, history } = await versionedLibrary();
  const first = await add('guide', 'a');
  const token = await commit(first);
  await edit(token, { steps: stepsSaying('b') });

  // Two hand-operated promises: the first tells that the model has been reached, the second holds
  // its reply back until the test lets it go.
  const [asked, answer] = [Promise.withResolvers<void>(), Promise.withResolvers<string>()];
  room.set.model = async () => {
    asked.resolve();
    return { content: await answer.promise, stop_reason: null, usage: {} };
  };
  // Not awaited, since the request cannot finish before the answer is released further down.
  const finalizing = ask('document-finalize-version', { token, aiChangelog: true });
  await asked.promise;
  // This edit lands after the tip was read but before it is stamped. The version keeps its id, so
  // the stamp still applies.
  await edit(token, { steps: stepsSaying('bc') });
  // The view is opened before both the finalize stamp and the note are written. Saving from it
  // later works only if those stamps were carried into the working copy.
  const view = await room.open(token);
  answer.resolve('{"text": "Rewrote the step."}');
  expect(await finalizing).toEqual({ ok: true, finalized: true, changelog: true });
  await note(token, first, '1.0', 'From the old binder');
  await room.save(view, { steps: stepsSaying('bcd') });

  // One file with the last text shows that the save did not take the stamps for somebody else's
  // change and split off a copy.
  expect(await textsIn(room.root)).toEqual({ 'guide.ostrel': ['bcd'] });
  expect((await history(token)).versions.map((row) => row.change)).toEqual([
    'From the old binder',
    'Rewrote the step.',
  ]);
  // The save from the older view must not bring the draft mark back.
  expect(await room.open(token)).toMatchObject({ version_pending: false });
});

// No model is set in the room, so the request falls back although aiChangelog is true.
test('without the model the sentence is the plain one, and it stands beside a note, never in its place', async () => {
  const { add, commit, edit, note, ask, visible } = await versionedLibrary();
  const token = await commit(await add('guide', 'a'));
  await edit(token, { steps: stepsSaying('b') });
  await note(token, token, '1.1', 'My words');
  await ask('document-finalize-version', { token, aiChangelog: true });
  expect((await readSop(visible('guide'))).manifest.changelog).toMatchObject([
    { change: 'My words', change_generated: 'Edited step 1.' },
  ]);
});

// The second column is what the entry has to begin with throughout; the third says whether that is
// a note by the user, which takes no generated text at all.
test.each([
  ['a new version', '', false],
  ['a restored one', 'Restored from v1.0 — ', false],
  ['one with a note', 'My words', true],
])(
  'an export in the middle of an edit words what is new by then, and the end all of it (%s)',
  async (_of, start, noted) => {
    const { add, commit, grow, edit, note, ask, room, history } = await versionedLibrary();
    const first = await add('guide', 'a');
    let token = '';
    if (start.startsWith('Restored')) {
      const [second = ''] = await grow(first, 'other');
      token = done(await ask('document-revert-to-version', { token: second, versionId: first })).id ?? '';
    } else token = await commit(first);
    if (noted) await note(token, token, '1.1', start);
    let asked = 0;
    room.set.model = async () => ({ content: `{"text": "Text ${++asked}."}`, stop_reason: null, usage: {} });

    // Four rounds: b is exported twice, then c is exported once and finally finished. Only the
    // last round leaves out onlyText, so only there does the draft end.
    for (const [text, onlyText] of [
      ['b', true],
      ['b', true],
      ['c', true],
      ['c', false],
    ] as const) {
      // An unchanged text is not saved again, so the version's state stays the same and the
      // sentence already worded can be reused.
      if ((await room.open(token)).steps[0]?.instruction !== text) await edit(token, { steps: stepsSaying(text) });
      done(await ask('document-finalize-version', { token, aiChangelog: true, onlyText }));
      // For a restored version the second text takes the place of the first: "Restored from v1.0 —
      // Text 2.", not both in a row.
      const told = noted ? start : `${start}Text ${text === 'b' ? 1 : 2}.`;
      expect((await history(token)).versions.at(-1)?.change).toBe(told);
      expect(await room.open(token)).toMatchObject({ version_pending: onlyText });
    }
    // Four requests but two questions, one for b and one for c.
    expect(asked).toBe(2);
  },
);

// Each row overrides one field of an otherwise valid request. 4001 is one character over the
// limit, and the unknown version comes without a label by which an entry could be found.
test.each([
  [{ change: 'x'.repeat(4001) }, 'That note is too long (max 4000 characters).'],
  [{ change: 5 }, 'Invalid changelog text.'],
  [{ versionId: 'unknown' }, 'That version’s entry isn’t recorded on this SOP, so it can’t be edited here.'],
])('a note that cannot be taken is refused: %#', async (change, error) => {
  const { add, commit, ask } = await versionedLibrary();
  const token = await commit(await add('guide', 'a'));
  expect(await ask('document-update-changelog', { token, versionId: token, change: 'x', ...change })).toEqual({
    ok: false,
    error,
  });
});

// The pause is 200 ms times the attempt, so three waits lie between four attempts. EIO is not
// among the codes worth retrying and gives up at once.
test.each([
  ['EBUSY', [200, 400, 600]],
  ['EIO', []],
])('finishing a file that fails with %s waits %j before it gives up', async (code, waits) => {
  const { add, room, visible } = await versionedLibrary();
  await add('guide', 'a', { version_pending: true });
  room.set.onFileCall = failWith(code, ({ name }) => name === 'open');
  const slept: number[] = [];
  // The lock just runs the work, and sleep records the pause without waiting, which keeps the test
  // fast.
  const finishing = finalizeTipRetrying(
    { ...room.packages, pkg: visible('guide'), withLineageLock: (_id, work) => work() },
    { sleep: async (ms) => void slept.push(ms), log() {} },
  );
  expect([await finishing, slept]).toMatchObject([{ ok: false }, waits]);
});
