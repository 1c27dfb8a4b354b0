/*
 * Sends process requests to a room over a real temporary library, and checks both the replies and
 * the files that are left on disk. `start` builds the room, and its `edited` opens a process,
 * applies a page’s edit rules and returns the payload that the page would send. That payload
 * carries the `updated_at` of the opening, so whatever a test does to the disk before it passes
 * the payload to `ask` plays the part of another writer. Races and disk faults that must strike
 * during a request are set through `room.set.onFileCall`.
 */
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startRoom } from '../../../test/support/documents-room.ts';
import {
  addProcessRequests,
  noteStep,
  readProcess,
  sopStep,
  writeProcess,
} from '../../../test/support/process-room.ts';
import { SOP_TIME, writeSop } from '../../../test/support/sop-package.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { failWith } from '../../../test/support/watched-files.ts';
import { addNote, beginProcessEdit, moveStep, removeStep, writeNote } from '../../pages/rules/process/process-edit.ts';
import { buildProcessSave, formOfProcess, newNoteStep } from '../../pages/rules/process/process-form.ts';
import { allProcesses } from '../../shared/listing.ts';
import type { ProcessPlace } from '../../shared/requests/processes.ts';
import { TOO_MANY_STEPS } from '../processes/rebase-steps.ts';
import { PROCESS_READ_ONLY_MESSAGE } from '../processes/serialize-process.ts';
import { OVERTAKEN, processChangedElsewhere } from './writing.ts';

/**
 * Taken from the writer’s own error, so a new wording needs no change here.
 */
const CHANGED_ELSEWHERE = processChangedElsewhere().message;

async function start() {
  const home = tempFolder();
  const room = await startRoom({ home });
  const { openProcess } = addProcessRequests(room);
  const { root, ask } = room;

  /** Opens the process, and gives what its page would send after these changes. */
  async function edited(place: ProcessPlace, change = (edit: ReturnType<typeof beginProcessEdit>) => edit) {
    const { process } = await openProcess(place);
    const { form } = change(beginProcessEdit(formOfProcess(process, new Map(), 'Ann', 0)));
    return { ...place, ...buildProcessSave(form, process), editor: 'Ann', expectUpdatedAt: process.updated_at };
  }
  // Looks for the extension anywhere in the name, so a leftover such as week.osproc.tmp would show
  // up in the lists as well.
  const processFiles = () => readdirSync(root, { recursive: true }).filter((name) => String(name).includes('.osproc'));
  return { home, room, root, ask, openProcess, edited, processFiles };
}

test('a new process goes to the active folder, with the versions that its SOPs have now', async () => {
  const { root, ask } = await start();
  const sop = await writeSop(path.join(root, 'Lab', 'vat.ostrel'), { version: '2.1' });
  await ask('folder-set-active', { rel: 'Lab' });
  // Five things that can’t be stored in a new process: no object, an unknown type, a reference
  // that is no id, an empty note, and a marker for an unknown step where no stored file has one.
  // None of them may appear in the file.
  const junk = [null, { type: 'video' }, { type: 'sop', ref_lineage_id: '../x' }, noteStep(''), { _unsupportedAt: 0 }];
  // The page’s snapshot says 0.1 and the SOP is at 2.1. The written step must equal
  // `sopStep(sop)`, so the page’s number loses and the extra key is dropped.
  const steps = [{ ...sopStep(sop), version_snapshot: '0.1', secret: 1 }, ...junk, noteStep('Rules')];

  const reply = await ask('process-save', { title: 'First week', author: 'Ann', createdAt: '2024-03-05', steps });
  expect(reply).toMatchObject({ ok: true, folder: 'Lab', filename: 'first_week.osproc' });
  const written = readProcess(root, 'Lab/first_week');
  expect(written.steps).toEqual([sopStep(sop), noteStep('Rules')]);
  // A bare date from the page becomes midnight of that day in the history.
  expect(written.history).toEqual([{ at: '2024-03-05T00:00:00', author: 'Ann', kind: 'created', changes: [] }]);
});

test('saves of one title never replace each other, nor a file that lands meanwhile', async () => {
  const { room, root, ask, processFiles } = await start();
  // Puts a foreign file under the wanted name at the moment the room is about to link its own.
  // Both saves must then move on, to week_01 and week_02, and the foreign file keeps its content.
  room.set.onFileCall = ({ name }) => {
    if (name === 'link' && !existsSync(path.join(root, 'week.osproc'))) writeProcess(root, 'week', { title: 'Theirs' });
  };
  await Promise.all(['Ann', 'Bob'].map((author) => ask('process-save', { title: 'Week', author })));
  expect(processFiles()).toEqual(['week.osproc', 'week_01.osproc', 'week_02.osproc']);
  expect(readProcess(root, 'week').title).toBe('Theirs');
});

test('of two updates from one opening, one is written', async () => {
  const { root, ask, edited } = await start();
  const sent = await edited(writeProcess(root, 'week'));
  const replies = await Promise.all(['One', 'Two'].map((title) => ask('process-update', { ...sent, title })));
  // Either update may win, so the test finds the winner’s index first; `1 - written` is then the
  // loser, 1 for 0 and 0 for 1.
  const written = replies.findIndex(({ ok }) => ok);
  expect(replies[1 - written]).toMatchObject({ ok: false, error: CHANGED_ELSEWHERE, code: OVERTAKEN, overtaken: true });
  expect(readProcess(root, 'week').title).toBe(['One', 'Two'][written]);
});

// Each row gives what happens to the file, the error expected, and the `updated_at` marks left on
// disk. In the second row the mark stays `SOP_TIME`, so the date alone can’t reveal the change and
// the update must notice the content.
test.each([
  ['is replaced', (root: string) => writeProcess(root, 'week', { updated_at: 'later' }), CHANGED_ELSEWHERE, ['later']],
  [
    'gets a blurred title',
    (root: string) => writeProcess(root, 'week', { steps: [noteStep('███')] }),
    CHANGED_ELSEWHERE,
    [SOP_TIME],
  ],
  ['is deleted', (root: string) => rmSync(path.join(root, 'week.osproc')), 'That process no longer exists.', []],
])('a file that %s during an update is left so', async (_, meddle, error, marks) => {
  const { room, root, ask, edited, processFiles } = await start();
  const sent = await edited(writeProcess(root, 'week'));
  // Strikes when a file is opened for writing, so the update is already under way and a check made
  // only at its start would miss it.
  room.set.onFileCall = ({ name, writes }) => void (name === 'open' && writes && meddle(root));
  expect(await ask('process-update', sent)).toMatchObject({ ok: false, error, overtaken: true });
  // For the deleted file the list is empty, so nothing is read and the marks are []. An update
  // that brought the file back would show here.
  expect(processFiles().map(() => readProcess(root, 'week').updated_at)).toEqual(marks);
});

test('an open process is found and saved where a colleague has moved it', async () => {
  const { root, openProcess, ask, edited } = await start();
  const place = writeProcess(root, 'Lab/week');
  const sent = { ...(await edited(place)), title: 'New' };
  // The payload still says Lab, so from here on only the id can lead to the file.
  renameSync(path.join(root, 'Lab'), path.join(root, 'Plant'));
  expect(await ask('process-update', sent)).toMatchObject({ ok: true, folder: 'Plant', slug: 'week' });
  expect(await openProcess(place)).toMatchObject({ folder: 'Plant', process: { title: 'New' } });

  // Now the old place is filled again, by a process with another id. Opening and deleting must
  // follow the id to Plant and leave the newcomer alone.
  writeProcess(root, 'Lab/week', { id: 'newcomer' });
  expect(await openProcess(place)).toMatchObject({ folder: 'Plant', process: { title: 'New' } });
  expect(await ask('process-delete', place)).toEqual({ ok: true });
  expect(readProcess(root, 'Lab/week').id).toBe('newcomer');
});

test('a process file that somebody has made read-only is left alone, although its folder would let it be replaced', async () => {
  const { root, ask, edited } = await start();
  const sent = await edited(writeProcess(root, 'week'));
  const file = path.join(root, 'week.osproc');
  // On POSIX systems, replacing a file by a rename asks for rights on the folder, not on the file.
  // The refusal must therefore come from the room’s own look at the mode.
  chmodSync(file, 0o444);
  // Compared with `toEqual`, so the refusal may carry no `overtaken` mark: nobody else has changed
  // the file.
  const refused = { ok: false, error: expect.stringContaining('file is read-only') };
  expect(await ask('process-update', { ...sent, title: 'New' })).toEqual(refused);
  expect([readProcess(root, 'week').title, statSync(file).mode & 0o777]).toEqual(['week', 0o444]);
});

test('an edit that changes nothing keeps heading, date and history; a move is one line by its editor', async () => {
  const { root, ask, edited } = await start();
  const stored = {
    author: 'Tom',
    intro: { heading: 'Welcome', body: 'Work top to bottom.' },
    steps: ['A', 'B', 'C', 'D'].map((name) => noteStep(name)),
  };
  const place = writeProcess(root, 'week', stored);
  await ask('process-update', await edited(place));
  const created = { at: SOP_TIME, author: 'Tom', kind: 'created', changes: [] };
  expect(readProcess(root, 'week')).toMatchObject({ ...stored, created_at: SOP_TIME, history: [created] });

  // Positions count from 0 in the edit and from 1 in the history, so a move from 0 to 3 reads
  // “from step 1 to 4”.
  await ask('process-update', await edited(place, (edit) => moveStep(edit, 0, 3)));
  const moved = { author: 'Ann', kind: 'edited', changes: ['Moved “A” from step 1 to 4'] };
  expect(readProcess(root, 'week').history).toMatchObject([created, moved]);
});

test('whatever is moved, added and removed, what a newer release wrote stays once and on its own step', async () => {
  const { root, ask, edited } = await start();
  // A fixed seed makes the mixture the same on each run, so a failing round can be repeated. The
  // first draw is 7 × 48271 = 337897, and 337897 % 3 = 1 picks the second maker, a note. The
  // products stay far below 2^53, so they are exact.
  let seed = 7;
  const below = (limit: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % limit;
  };
  // One type that this release doesn’t know, and two known types with an extra key. The mark also
  // serves as the note’s title or the SOP’s lineage id, by which the step is recognised after the
  // edits.
  const makers = [
    (mark: string) => ({ type: 'video', mark }),
    (mark: string) => ({ ...noteStep(mark), mark }),
    (mark: string) => ({ ...sopStep({ lineage_id: mark, title: mark, version: '1.0' }), mark }),
  ];
  for (let round = 0; round < 25; round++) {
    const steps = Array.from({ length: 8 }, (_, at) => makers[below(3)]?.(`m${at}`));
    const unknown = { schema: 'ostrel.process/9', owner: 'QA', intro: { heading: '', body: '', tone: 'kind' } };
    const sent = await edited(writeProcess(root, 'week', { ...unknown, steps }), (begun) => {
      let edit = begun;
      // A turn takes away at most one step, so of the 8 at least 3 are left when the last turn
      // begins, and `below` never divides by zero.
      for (let turn = 0; turn < 6; turn++) {
        const count = edit.form.steps.length;
        edit = moveStep(edit, below(count), below(count));
        if (below(2)) edit = removeStep(edit, below(count));
        else edit = writeNote(addNote(edit, below(count), newNoteStep(`t${turn}`)), { text_title: 'new' });
      }
      return edit;
    });
    expect(await ask('process-update', sent)).toMatchObject({ ok: true });

    const videos = steps.filter((step) => step?.type === 'video');
    const expected = sent.steps.map((step) => {
      // The marker counts the unknown steps only, not all steps: 1 means the second video,
      // wherever it stood.
      if ('_unsupportedAt' in step) return videos[step._unsupportedAt];
      // A known step is expected back with its extra key, found by its mark. A note added in the
      // edit has the title “new”, matches none, and is expected just as it was sent.
      return steps.find((one) => one?.mark === (step.type === 'sop' ? step.ref_lineage_id : step.text_title)) ?? step;
    });
    const written = readProcess(root, 'week');
    expect(written).toMatchObject(unknown);
    expect(written.steps).toEqual(expected);
    // `expected` follows what the page sent, so it would not show a video that the page itself had
    // lost. This line asks for all of them.
    expect(written.steps).toEqual(expect.arrayContaining(videos));
  }
});

test('an unknown step that a page leaves out or names twice is written once, behind the step it followed', async () => {
  const { root, ask, edited } = await start();
  const [first, second, third] = [1, 2, 3].map((n) => ({ type: 'video', n }));
  const [a, b] = [noteStep('A'), noteStep('B')];
  const sent = await edited(writeProcess(root, 'week', { steps: [first, a, second, b, third] }));
  // The stored unknown steps have the numbers 0, 1 and 2. Of these markers only the first 2
  // counts: the others repeat it, are no whole number from 0 up, are a string, or lie past the
  // end.
  const odd = [2, 2, -1, 0.5, '0', 9].map((_unsupportedAt) => ({ _unsupportedAt }));
  await ask('process-update', { ...sent, steps: [b, ...odd, a] });
  // `third` stands where the page named it, behind B. The two left out return by what they
  // followed: `first` had nothing before it and goes to the front, `second` goes behind A.
  expect(readProcess(root, 'week').steps).toEqual([first, b, third, a, second]);
});

test('5,000 steps are saved, one more is refused, and a file with more is never written', async () => {
  const { root, ask, edited } = await start();
  const notes = (length: number) => Array.from({ length }, (_, at) => noteStep(`${at}`));
  const sent = await edited(writeProcess(root, 'week', { steps: [{ type: 'video' }] }));
  // The page leaves out the stored video, but it is kept, so 5,000 notes and one video make 5,001
  // and are refused. The same 5,000 notes pass as a new process.
  expect(await ask('process-update', { ...sent, steps: notes(5000) })).toMatchObject({
    ok: false,
    error: TOO_MANY_STEPS,
  });
  expect(await ask('process-save', { steps: notes(5001) })).toMatchObject({ ok: false, error: TOO_MANY_STEPS });
  expect(await ask('process-save', { steps: notes(5000) })).toMatchObject({ ok: true, slug: 'untitled' });

  const tooLong = await edited(writeProcess(root, 'long', { steps: notes(5001) }));
  // A file that is already over the limit can be opened, but is treated as read-only, even for an
  // update without changes.
  expect(await ask('process-update', tooLong)).toMatchObject({ ok: false, error: PROCESS_READ_ONLY_MESSAGE });
});

test('a move takes the next free name, and a deleted process goes to the bin', async () => {
  const { room, root, ask, processFiles } = await start();
  const place = writeProcess(root, 'week');
  writeProcess(root, 'Lab/week', { id: 'other' });
  // Lab already has a week.osproc, so the moved file becomes week_01. The reply names the new
  // slug, which the page needs for its next request.
  expect(await ask('process-move', { ...place, destRel: 'Lab' })).toEqual({ ok: true, rel: 'Lab', slug: 'week_01' });
  expect(await ask('process-delete', { ...place, folderRel: 'Lab', slug: 'week_01' })).toEqual({ ok: true });
  expect([processFiles(), room.trashed]).toEqual([['Lab/week.osproc'], ['library/Lab/week_01.osproc']]);
});

test('without the right, or with a name that leads elsewhere, nothing is written', async () => {
  const { home, room, root, ask, edited, processFiles } = await start();
  // `destRel` is there for the move alone, so that one payload serves all three channels.
  const sent = { ...(await edited(writeProcess(root, 'week'))), title: 'Changed', destRel: 'Lab' };
  mkdirSync(path.join(root, 'Lab'));
  writeProcess(home, 'outside/week');
  symlinkSync(path.join(home, 'outside'), path.join(root, 'Linked'));
  symlinkSync(path.join(home, 'outside', 'week.osproc'), path.join(root, 'link.osproc'));
  // Takes the text of the file inside and of the one that the links lead to, so a write through a
  // link would show as well.
  const contents = () => [
    processFiles(),
    ...['library', 'outside'].map((at) => readFileSync(`${home}/${at}/week.osproc`, 'utf8')),
  ];
  const before = contents();
  const changes = ['process-update', 'process-move', 'process-delete'] as const;

  // Each row spoils one field of a payload that is otherwise good. A change needs an id, so null
  // is refused here, although an opening may go by the slug alone. The linked file does exist, yet
  // is reported as gone.
  for (const [wrong, error] of [
    [{ slug: '../outside/week' }, 'Invalid process id.'],
    [{ id: null }, 'Invalid process id.'],
    [{ id: 'another' }, 'That process could not be found.'],
    [{ slug: 'link' }, 'That process no longer exists.'],
    [{ folderRel: 'Linked' }, 'That folder is not in the library.'],
    [{ folderRel: '../outside' }, expect.any(String)],
  ]) {
    for (const channel of changes)
      expect(await ask(channel, { ...sent, ...wrong })).toMatchObject({ ok: false, error });
  }
  // A missing folder is refused like one that leads outside; a save doesn’t create it.
  for (const folderRel of ['Linked', '../outside', 'Gone']) {
    expect(await ask('process-save', { ...sent, folderRel })).toMatchObject({ ok: false });
  }
  // The payload is unspoiled again, so the role alone must cause these refusals.
  room.set.role = 'reader';
  for (const channel of ['process-save', ...changes] as const)
    expect(await ask(channel, sent)).toMatchObject({ ok: false });
  expect(contents()).toEqual(before);
});

test.each([
  ['ENOSPC', /free space/],
  ['EIO', /^That couldn’t be done just now \(EIO\)\./],
])('a disk that fails with %s is told in a sentence without paths', async (code, sentence) => {
  const { room, ask, processFiles } = await start();
  // Only opening a process file fails, so the rest of the room works as usual.
  room.set.onFileCall = failWith(code, ({ name, file }) => name === 'open' && file.includes('.osproc'));
  expect(await ask('process-save', { title: 'Week' })).toMatchObject({
    ok: false,
    error: expect.stringMatching(sentence),
  });
  // The failed save must leave no file behind, not even a partial one under a longer name.
  expect(processFiles()).toEqual([]);
});

test('a title that is blurred in an SOP leaves its processes, but for one that cannot be written', async () => {
  const { room, root, edited, ask } = await start();
  const [formerTitle, title] = ['Orders of Acme', 'Orders of █████'];
  const sop = await writeSop(path.join(root, 'orders.ostrel'), { title: formerTitle });
  const told = (...changes: string[]) => ({ history: [{ at: SOP_TIME, author: 'Tom', kind: 'edited', changes }] });
  const lines = ['Added “Orders of Acme” at step 1', 'Added “Rest” at step 2'];
  // The old title now stands in three places: the step and the first history line of this process,
  // and the “Removed” line of the next, which no longer has the step at all.
  const week = writeProcess(root, 'week', { steps: [sopStep(sop), noteStep('Rest')], ...told(...lines) });
  writeProcess(root, 'former', told('Removed “Orders of Acme” (was step 1)'));
  // Made before the title is blurred, so this payload stands for a page that still shows the old
  // one.
  const sending = await edited(week, (edit) => moveStep(edit, 0, 1));
  const blurred = { lineageId: sop.lineage_id, title, formerTitle, isHeldEdit: false };
  // A held edit is answered with true, and the next call still finds the title to blur. False then
  // means that no process keeps it.
  expect(await room.processes.keepsOldTitle({ ...blurred, isHeldEdit: true })).toBe(true);
  expect(await room.processes.keepsOldTitle(blurred)).toBe(false);
  const texts = () => ['week', 'former'].map((name) => JSON.stringify(readProcess(root, name))).join();
  // Splitting at the new title gives one piece more than there are matches, so 3 means that each
  // of the three places was rewritten.
  expect(texts().split(title).length - 1).toBe(3);
  expect(texts()).not.toContain('Acme');

  // Nobody who was editing it is held up, and what their page still shows does not bring the title back.
  await writeSop(path.join(root, 'orders.ostrel'), { ...sop, steps: [], title });
  // The file has changed since the opening, but only by the blurring, and that must not count as
  // being overtaken.
  expect(await ask('process-update', sending)).toMatchObject({ ok: true });
  expect(texts()).not.toContain('Acme');
  // With 5,001 steps this process is over the limit and can’t be rewritten, so the old title stays
  // and the answer must be true.
  writeProcess(root, 'long', { steps: Array(5001).fill(sopStep(sop)) });
  expect(await room.processes.keepsOldTitle(blurred)).toBe(true);
});

test.each(['this', 'an earlier'])(
  'a copied process stays a copy, whatever is done with the two (%s release)',
  async (by) => {
    const { room, root, ask, edited } = await start();
    for (const folder of ['Plant', 'Operations', 'Put']) mkdirSync(path.join(root, folder));
    await ask('process-save', { title: 'Week', folderRel: 'Plant', steps: [noteStep('first')] });
    const { id, place, ...rest } = readProcess(root, 'Plant/week');
    // For “an earlier” release the file is written back without its `place`, so the copy must be
    // recognised without that mark in either file.
    writeProcess(root, 'Plant/week', { ...rest, id, ...(by === 'this' && { place }) });
    // Copies the folder as a file manager would: both files now have the same id, and only where
    // they lie tells them apart.
    cpSync(path.join(root, 'Plant'), path.join(root, 'Plant - Copy'), { recursive: true });
    const copies = async () =>
      allProcesses((await room.library.getLibrary()).tree).flatMap(({ copy, folder }) => (copy ? folder : []));

    const copy = { id, slug: 'week', folderRel: 'Plant - Copy' };
    // Array items are evaluated in order, so `copies` looks at the library only after the move has
    // been answered.
    expect([await ask('process-move', { ...copy, destRel: 'Put' }), await copies()]).toMatchObject([
      { ok: true },
      ['Put'],
    ]);
    const sent = await edited({ ...copy, folderRel: 'Put' }, (edit) => addNote(edit, 0, newNoteStep('t')));
    expect([await ask('process-update', sent), await copies()]).toMatchObject([{ ok: true }, ['Put']]);
    // Now the original moves. The copy in Put must keep its mark, and the original must not gain
    // one.
    const moved = await ask('process-move', { id, slug: 'week', folderRel: 'Plant', destRel: 'Operations' });
    expect([moved, await copies()]).toMatchObject([{ ok: true }, ['Put']]);
  },
);

test('a copy that a sync client has made gets an ordinary name, and its open page still saves it', async () => {
  const { room, root, ask, edited, processFiles } = await start();
  const slug = 'week.sync-conflict-20240501-181834-WOEA5XC';
  const { id } = writeProcess(root, 'week', { steps: [noteStep('first')] });
  writeProcess(root, slug, { id, steps: [noteStep('his')] });
  // The page was opened under the conflict name, which is gone once the copy is renamed. The id
  // can’t settle it alone either, since week.osproc has the same one.
  const sent = await edited({ id, slug, folderRel: '' }, (edit) => addNote(edit, 0, newNoteStep('t')));
  await room.processes.nameConflictCopies();
  expect(await ask('process-update', sent)).toMatchObject({ ok: true });
  // The new name is the ordinary stem with six hex digits, and the update has added no third file.
  expect(processFiles()).toEqual(['week.osproc', expect.stringMatching(/^week_[0-9a-f]{6}\.osproc$/)]);
});
