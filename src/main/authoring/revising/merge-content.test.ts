/*
 * Sends merge requests to an authoring room that has one SOP on disk and a scripted model, then
 * compares the reply with what the files hold afterwards. The shared start function writes the
 * SOP, refreshes the index and returns the room with helpers bound to that file. The cases cover
 * adding steps, replacing the content, reprocessing the photos and calling a build off. Many of
 * them check for traces as well: session frames, build folders and archived versions must be as
 * expected after success and after failure.
 */
import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { note, startAuthoring, upload } from '../../../../test/support/authoring-room.ts';
import { colorAt, plainPicture } from '../../../../test/support/pictures.ts';
import { type ModelRequest, says } from '../../../../test/support/scripted-model.ts';
import {
  pngPicture,
  readSop,
  SOP_TIME,
  type SopDraft,
  writeSop,
  writeZip,
} from '../../../../test/support/sop-package.ts';
import { systemError } from '../../../../test/support/watched-files.ts';
import { PICTURE_ALONE } from '../../../shared/prompt-kinds.ts';
import type { MergeRequest } from '../../../shared/requests/authoring.ts';

const ID = '11111111-1111-4111-8111-111111111111';
/**
 * Two plain colors, so that a test can tell by the picture alone which step it belongs to, or
 * whether the captured or the edited one is shown.
 */
const [RED, BLUE] = [pngPicture(8, 8, [255, 0, 0]), pngPicture(8, 8, [0, 0, 255])];
const MOVED_ON = { ok: false, notSealed: 'moved-on' };
const REPROCESS = { mode: 'replace', source: { kind: 'reprocess', targetId: ID } } as const;

/**
 * The order matters: the file is written straight to the library folder after the room has
 * started, so the index must be refreshed before a request can find the SOP by its id.
 */
async function start(draft: SopDraft, options?: Parameters<typeof startAuthoring>[0]) {
  const room = await startAuthoring(options);
  const file = path.join(room.root, 'guide.ostrel');
  await writeSop(file, { id: ID, ...draft });
  await room.library.index.refresh();
  // The request is spread last, so a test can aim at another id, as it must once a replacement or
  // a reprocess has given the SOP a new one.
  const merge = (request: Partial<MergeRequest>) => room.ask('document-merge-content', { targetId: ID, ...request });
  const archived = () =>
    readdirSync(room.root, { recursive: true, encoding: 'utf8' }).filter((name) => /versions.*\.ostrel$/.test(name));

  /** Puts an edited picture over the first step's captured one. */
  async function coverFirstStep(picture: Buffer): Promise<void> {
    // The package is written anew with all its earlier pictures, so the captured one stays inside
    // and only edited_path decides which of the two is shown.
    const { manifest, pictures } = await readSop(file);
    Object.assign(manifest.steps[0] ?? {}, { edited_path: 'frames/edited.png' });
    await writeZip(file, {
      ...Object.fromEntries(pictures),
      'frames/edited.png': picture,
      'manifest.json': JSON.stringify(manifest),
    });
  }
  return { ...room, file, merge, archived, coverFirstStep };
}

describe('adding to an SOP', () => {
  test('new steps go to their anchors, and kept steps keep all that they have', async () => {
    // Carries a heading, a crop and a blur besides its picture, so that the comparison with the
    // step as it was before shows if adding drops any of them.
    const marked = {
      instruction: 'One',
      picture: RED,
      heading: 'Start',
      crop_hint: { x: 0.1, y: 0.1, width: 0.5, height: 0.5 },
      blur_strokes: [{ points: [{ x: 0.1, y: 0.2 }], lineWidth: 0.05 }],
    };
    const room = await start({ steps: [marked, { instruction: 'Part', is_section_header: true }, 'Two', 'Three'] });
    await room.coverFirstStep(BLUE);
    const [before] = (await room.onlySop()).steps;
    const [early = '', late = ''] = ['Early', 'Late'].map(room.takeScreenshot);
    // Only Two is deleted: the repeated 2 counts once, and -1 and 99 match no step. The anchors
    // are out of order on purpose, and the capture source has no anchor of its own but sends one
    // of its two frames to the start.
    const reply = await room.merge({
      basedOn: SOP_TIME,
      delete_indices: [2, 2, -1, 99],
      sources: [
        { source: note('Before three'), anchor: 3 },
        { source: { kind: 'capture', frameAnchors: { [early]: 0 } }, anchor: null },
        { source: note('Before two'), anchor: 2 },
        { source: { kind: 'text', text: 'Before late', beforeFrames: [late] }, anchor: null },
      ],
    });

    expect(reply).toMatchObject({ ok: true, id: ID, addedCount: 5, framesDropped: 0 });
    const sop = await room.onlySop();
    // Early goes to position 0 by its frame anchor. Before two and Before three meet in the gap
    // that Two left, sorted by anchor and not by the order of the sources. Late has no anchor and
    // goes to the end, with the text that was tied to its frame just ahead of it.
    expect(sop.texts).toEqual(['Early', 'One', 'Part', 'Before two', 'Before three', 'Three', 'Before late', 'Late']);
    // Part is a section header and takes no number, so the count goes on from 2 to 3 across it.
    expect(sop.steps.map((step) => step.step_number)).toEqual([1, 2, null, 3, 4, 5, 6, 7]);
    expect(sop.steps[1]).toEqual({ ...before, step_number: 2 });
    expect(sop.shown.slice(0, 2)).toEqual([pngPicture(), BLUE]);
    // Adding in place keeps the version number, uses up the session's frames and leaves no build
    // folder behind.
    expect([sop.version, room.session.frames, room.buildFolders()]).toEqual(['1.0', [], []]);
  });

  test('in an older file, pictures that were joined by number stay with their steps', async () => {
    const steps = [RED, BLUE].map((picture) => ({ instruction: 'Old', picture, id: undefined, frame_path: undefined }));
    // The steps have no frame_path, so the step number in this list is the only link between a
    // step and its picture.
    const original_frames = [1, 2].map((n) => ({ step_number: n, original_path: `frames/shot_${n}.png` }));
    const room = await start({ steps, original_frames });
    const ids = (await room.open(ID)).steps.map(({ id }) => id);
    // Inserting at 0 moves the old steps from numbers 1 and 2 to 2 and 3. If the pictures were
    // joined only afterwards, New would show the red one and the first old step the blue one.
    await room.merge({ source: note('New'), mode: 'insert', index: 0 });
    const sop = await room.onlySop();
    expect(sop.shown).toEqual([undefined, RED, BLUE]);
    expect(sop.steps.slice(1).map(({ id }) => id)).toEqual(ids);
  });

  test('places that were chosen in an older state are refused before the model is asked', async () => {
    const room = await start({ steps: ['Theirs', 'One'] }, { script: () => says({}) });
    const reply = await room.merge({ basedOn: '2020-01-01T00:00:00.000Z', delete_indices: [0], source: note('New') });
    // The empty list of requests proves that the refusal came before the model was asked.
    expect([reply, room.requests]).toMatchObject([MOVED_ON, []]);
  });

  test.each(['append', 'replace'] as const)(
    'a save while the model writes goes through and stays: %s',
    async (mode) => {
      // The save is awaited inside the model's answer, so it falls between the reading of the SOP
      // and the writing of the merge. It can finish only if the merge does not hold the SOP locked
      // meanwhile.
      async function script() {
        await room.save(await room.open(ID), { title: 'Saved meanwhile' });
        return says({ steps: [{ instruction: 'New', from: [1] }] });
      }
      const room = await start({ steps: ['One'] }, { script });
      room.takeScreenshot('A');
      expect(await room.merge({ mode, source: { kind: 'capture' } })).toMatchObject({ ok: false });
      expect(await room.onlySop()).toMatchObject({ id: ID, title: 'Saved meanwhile', texts: ['One'] });
      // The screenshot is still in the session for another try, and not even the replacement has
      // archived anything.
      expect([room.session.frames.length, room.buildFolders(), room.archived()]).toEqual([1, [], []]);
    },
  );

  test('a failure changes nothing, and leaves nothing for the next start to rescue', async () => {
    const room = await start({ steps: ['One'] });
    const bytes = readFileSync(room.file);
    room.takeScreenshot('A');
    const capture = { source: { kind: 'capture' }, anchor: null } as const;
    // All requests go to the same room one after the other, so each also shows that the refusal
    // before it left nothing in the way. The 5000 notes fail because the SOP already has one step,
    // which makes 5001. The last request is sound in itself and fails only when it writes.
    const refusals: [Partial<MergeRequest>, string][] = [
      [
        { sources: [capture, { source: { kind: 'files', files: [upload('a.exe', bytes)] }, anchor: 0 }] },
        'Unsupported',
      ],
      [{ source: REPROCESS.source }, 'Reprocess can only be saved as a new version.'],
      [{ mode: 'replace', sources: [capture] }, 'Unknown content source'],
      [{}, 'No steps were produced from the new content.'],
      [{ source: { kind: 'manual', sequence: Array(5000).fill({ kind: 'note', text: 'A' }) } }, '5000 steps at most'],
      [{ targetId: '../guide' }, 'Invalid document id'],
      [{ sources: [capture] }, 'disk'],
    ];
    // Acts as a full disk for the library folder only; writes to other places still succeed.
    room.set.onFileCall = ({ file, writes }) => {
      if (writes && file.startsWith(room.root)) throw systemError('ENOSPC');
    };
    for (const [request, sentence] of refusals) {
      expect(await room.merge(request)).toMatchObject({ ok: false, error: expect.stringContaining(sentence) });
    }
    expect([readFileSync(room.file), room.session.frames.length, room.buildFolders()]).toEqual([bytes, 1, []]);
    // A second start on the same home would bring back unfinished work if there were any, and it
    // must find just the one untouched SOP.
    expect((await (await startAuthoring({ home: room.home })).onlySop()).texts).toEqual(['One']);
  });

  test('as a new version, the change log says what was added', async () => {
    const room = await start({ steps: ['One', 'Two'] });
    const replaced = await room.merge({ mode: 'replace', source: note('A. B.') });
    const targetId = replaced.ok ? replaced.id : '';
    // The addition aims at the pending replacement, not at the first SOP. The result is 1.1 with
    // the first SOP still as its parent, and the log holds this one entry instead of a second one
    // after the replacement's.
    const reply = await room.merge({
      targetId,
      source: note('C'),
      mode: 'insert',
      index: 1,
      versionMode: 'newVersion',
    });
    const change = 'Added 1 step(s) from a pasted text after step 1.';
    expect(reply).toMatchObject({ ok: true, id: targetId, parentId: ID, version: '1.1', change });
    expect((await room.onlySop()).changelog).toMatchObject([{ change }]);
  });
});

describe('replacing', () => {
  const REPLACE = { mode: 'replace', source: note('Fresh'), author: 'Bo' } as const;

  test('the old version is archived byte for byte, and the title stays', async () => {
    // The request for steps is known by the word INPUT: and gets a full answer. Any other gets an
    // empty one, so the change sentence expected below is not the model's.
    const script = ({ text }: ModelRequest) =>
      text.includes('INPUT:')
        ? says({ title: 'Other', overview: 'New', steps: [{ instruction: 'Fresh', from: [1] }] })
        : says('');
    const room = await start({ steps: [{ instruction: 'Old', picture: RED }], version: '2.3' }, { script });
    const bytes = readFileSync(room.file);
    const reply = await room.merge(REPLACE);

    const told = { version: '3.0', version_kind: 'replacement', change: 'Updated from a new document.' };
    expect(reply).toMatchObject({ ok: true, parentId: ID, haikuChangelog: false, ...told });
    // The overview comes from the model, but its title "Other" does not replace the title that the
    // SOP had.
    expect(await room.onlySop()).toMatchObject({
      title: 'guide',
      overview: 'New',
      author: 'Bo',
      texts: ['Fresh'],
      original_frames: [],
      parent_version_id: ID,
      version_pending: true,
      changelog: [{ ...told, modified_by: 'Bo' }],
    });
    expect(room.archived().map((name) => readFileSync(path.join(room.root, name)))).toEqual([bytes]);
  });

  test('stopped before any change to the library, the old version is there and a second try makes one new', async () => {
    // Each round lets one more rename or link into the library pass before everything stops, until
    // a round gets through undisturbed. That way each point between two such changes is tried
    // once.
    for (let stopAt = 1, finished = false; !finished; stopAt++) {
      const room = await start({ steps: ['Old'] });
      let changes = 0;
      room.set.onFileCall = ({ name, to }) => {
        if (['rename', 'link'].includes(name) && to.startsWith(room.root)) changes++;
        // Once the count is reached, each later file call throws too, so no cleanup can run, just
        // as if the process had ended.
        if (changes >= stopAt) throw new Error('The program is gone');
      };
      finished = (await room.merge(REPLACE)).ok;

      const next = await startAuthoring({ home: room.home });
      const found = await next.onlySop();
      expect(found.texts).toEqual([finished ? 'Fresh' : 'Old']);
      // The retry takes the id that was found after the restart, not the one from the first
      // request.
      if (!finished) await next.ask('document-merge-content', { ...REPLACE, targetId: found.id });
      expect(await next.onlySop()).toMatchObject({ texts: ['Fresh'], version: '2.0', parent_version_id: ID });
      // There is one archived copy even after a second try. The other value guards the test
      // itself: a merge that finished before the third round would mean that fewer than two
      // changes were ever interrupted.
      expect([room.archived().length, finished && stopAt < 3]).toEqual([1, false]);
    }
  });
});

/**
 * Thirteen photos are enough to make a reprocess ask the model more than once, which the tests of
 * a failing and of a canceled part depend on.
 */
const PHOTOS = Array.from({ length: 13 }, (_, at) => ({ instruction: `Old ${at + 1}`, picture: RED }));

describe('reprocessing', () => {
  // Gives one step for each picture of the request, counted from 1 within that request.
  const rewriting = ({ pictures }: ModelRequest) =>
    says({ steps: pictures.map((_, at) => ({ instruction: `New ${at + 1}` })) });

  test('the model sees what the reader sees, and only the words of photo steps change', async () => {
    const first = { instruction: 'Old', notes: 'Mine', heading: 'Start', picture: RED };
    const moving = { instruction: 'A GIF', picture: await plainPicture({ format: 'gif' }) };
    const room = await start({ steps: [first, 'Text', moving], overview: 'Kept' }, { script: rewriting });
    await room.coverFirstStep(BLUE);
    const before = await room.onlySop();
    const reply = await room.merge(REPROCESS);

    expect(reply).toMatchObject({
      ok: true,
      version: '1.1',
      change: 'Regenerated 1 step description from this SOP’s photos.',
    });
    const sent = room.requests.flatMap(({ pictures }) => pictures);
    // One picture for three steps: the text step has none, and the GIF is not sent, so its step
    // keeps its words.
    expect(sent).toHaveLength(1);
    // Only blue is above the middle, so the model got the edited picture and not the red one under
    // it. Halves are compared instead of exact values, which leaves room for recoding.
    expect((await colorAt(sent[0] ?? '', 1, 1)).map((value) => value > 127)).toEqual([false, false, true]);
    const sop = await room.onlySop();
    expect(sop).toMatchObject({ texts: ['New 1', 'Text', 'A GIF'], shown: before.shown, overview: 'Kept' });
    // The model gave only an instruction, and the old notes "Mine" are emptied instead of being
    // left beside words that they no longer fit.
    const words = { instruction: 'New 1', notes: '', image_caption: '' };
    expect(sop.steps[0]).toEqual({ ...before.steps[0], ...words, id: expect.not.stringMatching('step-1') });
    expect(room.buildFolders()).toEqual([]);
  });

  test('each time the new words take the place of the old, and what stands beside the steps stays', async () => {
    const photo = { picture: RED, image_caption: 'The gauge at 45 bar' };
    const steps = [
      { ...photo, instruction: 'Set 45 bar.', notes: 'Ask Ada: 45 bar is the limit.' },
      { ...photo, instruction: PICTURE_ALONE },
    ];
    const script = ({ pictures }: ModelRequest, at: number) => {
      // The first request gets 50 bar and the second 60 bar, so each text shows which round wrote
      // it.
      const bar = `${at + 5}0 bar`;
      const written = { instruction: `Set ${bar}.`, notes: 'Ask Ada.', image_caption: `The gauge at ${bar}` };
      return says({ overview: 'Other', category: 'Browser', steps: pictures.map(() => written) });
    };
    const room = await start({ steps, overview: 'For hall 3.', category: 'Plant' }, { script });
    await room.merge(REPROCESS);
    await room.merge({ ...REPROCESS, targetId: (await room.onlySop()).id });
    const told = room.requests.map(({ text }) => text.match(/(?<=so far: ).*\n.*/g));
    expect(told).toEqual([['Set 45 bar.\nAsk Ada: 45 bar is the limit.'], Array(2).fill('Set 50 bar.\nAsk Ada.')]);
    const sop = await room.onlySop();
    expect(sop).toMatchObject({ overview: 'For hall 3.', category: 'Plant', texts: ['Set 60 bar.', 'Set 60 bar.'] });
    // Finds both the 45 of the start and the 50 of the first round, in any field of the steps.
    expect(JSON.stringify(sop.steps)).not.toMatch(/[45][05] bar/);
  });

  test('with one part of it, a rewrite fails', async () => {
    // Only the first answer is cut off. The other parts are answered properly, and still none of
    // their words may be saved.
    const script = (request: ModelRequest, at: number) => (at === 0 ? says('{', 'max_tokens') : rewriting(request));
    const room = await start({ steps: PHOTOS }, { script });
    const error = expect.stringMatching(/cut off — kept the current version unchanged/);
    expect(await room.merge(REPROCESS)).toEqual({ ok: false, error });
    expect((await room.onlySop()).id).toBe(ID);
  });

  // Each row gives the step's words, its picture, the model's script and the reply. No script
  // stands for no key. In the last row "new  1" and "New 1" differ in case and spacing alone,
  // which counts as no change.
  test.each([
    ['without a key', 'Old', RED, undefined, { ok: false, error: 'Reprocessing needs an AI key.' }],
    ['without a photo', 'Old', undefined, rewriting, { ok: false, error: expect.stringContaining('no photos') }],
    [
      'without words',
      'Old',
      RED,
      () => says({ steps: [] }),
      { ok: false, error: expect.stringContaining('no step text') },
    ],
    ['with the same words', 'new  1', RED, rewriting, { ok: true, noop: true, id: ID, version: '1.0' }],
  ])('%s, nothing is written', async (_, instruction, picture, script, reply) => {
    const room = await start({ steps: [{ instruction, picture }] }, { script });
    const bytes = readFileSync(room.file);
    expect(await room.merge(REPROCESS)).toMatchObject(reply);
    expect([readFileSync(room.file), room.archived(), room.buildFolders()]).toEqual([bytes, [], []]);
  });
});

type Started = Awaited<ReturnType<typeof start>>;

test.each([
  [
    'a new SOP, at its second source',
    ({ ask }: Started) => ask('capture-build-mixed', { sources: [{ kind: 'capture' }, note('Late')] }),
  ],
  [
    'an addition',
    ({ merge }: Started) => merge({ sources: [note('New'), note('Late')].map((source) => ({ source, anchor: 0 })) }),
  ],
  ['a reprocess, at its second part', ({ merge }: Started) => merge(REPROCESS)],
])('%s that is called off changes nothing, and the model is hung up on', async (_, build) => {
  const asked = Promise.withResolvers<ModelRequest>();
  async function script(model: ModelRequest, at: number) {
    // The first request is answered so that the cancellation meets a build that is half done. A
    // request without pictures still needs one step.
    if (at === 0) return says({ steps: Array(model.pictures.length || 1).fill({ instruction: 'One', from: [1] }) });
    asked.resolve(model);
    // The answer waits until the connection is closed, so without a cancellation the build would
    // never end.
    return model.closed.then(() => says(''));
  }
  const room = await start({ steps: PHOTOS }, { script });
  room.takeScreenshot('A');
  const bytes = readFileSync(room.file);
  // Not awaited here, because the reply can come only after the cancel request below.
  const reply = build(room);
  const { closed } = await asked.promise;
  await room.ask('capture-build-cancel');
  expect(await reply).toEqual({ ok: false, error: 'Canceled. What you added is still here.' });
  // If the model were not hung up on, this would wait until the test times out.
  await closed;
  expect([(await room.onlySop()).id, readFileSync(room.file)]).toEqual([ID, bytes]);
  expect([room.session.frames.length, room.buildFolders(), room.archived()]).toEqual([1, [], []]);
});
