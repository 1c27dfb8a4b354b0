/*
 * Sends capture requests to a test room and checks the reply, the stored SOP and what is left of
 * the session and the build folders. The model is played by a script, which answers by the
 * request's text or by its number in the room; without a script the steps are made by rule. Every
 * test starts its own room, so request numbers begin again at 0. Successful builds are read back
 * through onlySop, while the refusals look for SOPs in the folder, since there must be none.
 */
import { expect, test } from 'vitest';
import { note, startAuthoring, upload } from '../../../test/support/authoring-room.ts';
import { sopsIn } from '../../../test/support/documents-room.ts';
import { drawing, makeDocx, paragraph, styled } from '../../../test/support/office-files.ts';
import { type ModelRequest, says, stepsFor } from '../../../test/support/scripted-model.ts';
import { pngPicture } from '../../../test/support/sop-package.ts';
import type { ContentSource } from '../../shared/content-sources.ts';
import { UNSHOWN_WARNING } from './readers/import-warnings.ts';

/**
 * The red value makes each picture's bytes differ, so comparing whole buffers shows which picture
 * a step got.
 */
const shade = (red: number) => pngPicture(2, 2, [red, 0, 0]);
const NUMBERS = Array.from({ length: 300 }, (_, at) => at + 1);
/**
 * The number is part of several words, so a line shares few of them with its neighbours and a step
 * cannot pass for that of another line. The second sentence must come through as well.
 */
const lineOf = (n: number) => `Turn valve${n} past mark${n} until gauge${n} rests. Wait${n}.`;
const pictureOf = (n: number) => (n % 7 === 0 && n <= 280 ? shade(n / 7) : undefined);

function longDocument(): Promise<Buffer> {
  const body = NUMBERS.map((n) => paragraph(`${n}. ${lineOf(n)}`, pictureOf(n) ? drawing(`p${n}`) : ''));
  const pictures = Object.fromEntries(NUMBERS.flatMap((n) => (pictureOf(n) ? [[`p${n}`, shade(n / 7)]] : [])));
  return makeDocx(styled('Heading1', 'Boiler start') + body.join(''), { pictures });
}

/** Skips lines, writes some twice, and answers the second portion with prose. */
function careless(request: ModelRequest) {
  // Tells the kinds of request apart by their text. One that does not begin with START_NUMBER is
  // answered with a title alone.
  const { text } = request;
  if (!text.startsWith('START_NUMBER')) return says({ title: 'Boiler start' });
  // This comes before the look at the missing pieces, so any request that names the second portion
  // gets prose, never steps.
  if (text.includes('PORTION (2/')) return says('Here is a summary of these steps.');
  const isSecondAsking = text.includes('THE MISSING PIECES');
  // On the first asking, places 3, 4 and 6 of every twenty are left out and every ninth place from
  // 0 is written twice. Leaving out wins: place 63 is a ninth one, but 63 % 20 is 3, so it is
  // gone. The second asking leaves nothing out but still doubles.
  const steps = stepsFor(request).flatMap((step, at) =>
    Array(isSecondAsking || ![3, 4, 6].includes(at % 20) ? (at % 9 === 0 ? 2 : 1) : 0).fill(step),
  );
  return says({ steps });
}

// Both runs must end in the same SOP, so what the careless model skips, doubles or refuses must be
// made good by the build.
test.each([
  ['by rule', undefined],
  ['by a careless model', careless],
])('nothing of 300 steps and 40 pictures is lost or doubled, %s', async (_, script) => {
  const room = await startAuthoring({ script });
  const reply = await room.ask('capture-upload', { files: [upload('boiler.docx', await longDocument())] });

  expect(reply).toMatchObject({ ok: true, title: 'Boiler start', imagesUnmatched: 0 });
  const sop = await room.onlySop();
  // A number at the head of a step is allowed and cut off before comparing. The list is compared
  // whole and in order, so a lost, doubled or moved step fails here.
  expect(sop.texts.map((text) => text?.replace(/^\d+\. /, ''))).toEqual(NUMBERS.map(lineOf));
  // Places count too: the seventh step must show shade 1, and a step without a picture must stay
  // undefined.
  expect(sop.shown).toEqual(NUMBERS.map(pictureOf));
  expect(JSON.stringify(sop.steps)).not.toContain('SCREENSHOT');
  expect(room.buildFolders()).toEqual([]);
});

// Both documents call their picture “p”, so a build that mixed up equal names would show the wrong
// shade at One or Three.
test('each of two files keeps its pictures, and one that cannot be shown is warned of', async () => {
  const room = await startAuthoring();
  // These bytes are no picture format, which makes the second drawing of a.docx the one that
  // cannot be shown.
  const chart = Buffer.from('a drawing for printers');
  const files = [
    upload(
      'a.docx',
      await makeDocx(paragraph('One', drawing('p') + drawing('c')), { pictures: { p: shade(1), c: chart } }),
    ),
    { ...upload('b.txt', Buffer.from('Two')), note: ' be brief ' },
    upload('c.docx', await makeDocx(paragraph('Three', drawing('p')), { pictures: { p: shade(3) } })),
  ];
  await room.ask('capture-upload', { files });
  const sop = await room.onlySop();
  expect(sop).toMatchObject({ texts: ['One', 'Two', 'Three'], shown: [shade(1), undefined, shade(3)] });
  expect(sop.warnings).toContain(UNSHOWN_WARNING);
});

test('the source’s own history is kept for the record, apart from the SOP’s', async () => {
  // The numbers point at the lines as the model is sent them, with the author's note as 1 and the
  // file's name as 2. “Open” is therefore 3, and the history's heading and entry are 4 and 5.
  const script = () => says({ steps: [{ instruction: 'Open', from: [3] }], history: [4, 5] });
  const room = await startAuthoring({ script });
  const text = 'Open\n# Revision history\nRev B: new seal';
  await room.ask('capture-upload', { files: [{ ...upload('a.md', Buffer.from(text)), note: ' be brief ' }] });
  expect(room.requests[0]?.text).toContain('{1} [Author note: be brief]\n{2} --- a.md ---\n{3} Open');
  const sop = await room.onlySop();
  expect(sop).toMatchObject({
    title: 'Untitled',
    texts: ['Open'],
    provenance: { source_changelog_raw: 'Revision history\nRev B: new seal' },
  });
  // The history may stand under provenance only, not at the top level of the SOP as well.
  expect(sop).not.toHaveProperty('source_changelog_raw');
});

test('a later source that fails costs only itself, and says why', async () => {
  const room = await startAuthoring();
  // Only the second screenshot is needed by name: the text “Between” is to be placed before it.
  const [, second = ''] = ['A', 'B'].map(room.takeScreenshot);
  const sources: ContentSource[] = [
    note('First'),
    { kind: 'capture' },
    { kind: 'files', files: [upload('broken.rtf', Buffer.from('{'.repeat(9000)))] },
    { kind: 'text', text: 'Between', beforeFrames: [second] },
    { kind: 'manual' },
  ];
  // Of five sources just the broken file counts as failed. The manual one adds no step and is not
  // counted.
  const reply = await room.ask('capture-build-mixed', { sources });
  expect(reply).toMatchObject({ ok: true, failedParts: 1, failedBecause: expect.stringContaining('“broken.rtf”') });
  expect((await room.onlySop()).texts).toEqual(['First', 'A', 'Between', 'B']);
  // The session is emptied although one part failed, because its screenshots are in the SOP.
  expect([room.session.frames, room.buildFolders()]).toEqual([[], []]);
});

test('what cannot be built is refused with a sentence, and nothing changes', async () => {
  const room = await startAuthoring();
  room.takeScreenshot('A');
  const onlyPictures = await makeDocx(paragraph('', drawing('p')), { pictures: { p: shade(1) } });
  // Each row holds the sources and a piece of the sentence expected. 201 notes are one more than
  // allowed. In the third row the blank note comes first, and the build is refused although a
  // usable screenshot follows; compare the test above, where the failing source comes later.
  const refusals: [ContentSource[], string][] = [
    [[], 'Add a screenshot, upload, or note first'],
    [Array(201).fill(note('A')), '200 uploads and notes at most'],
    [[note(' \n'), { kind: 'capture' }], 'No text supplied'],
    [[{ kind: 'files', files: [upload('scan.docx', onlyPictures)] }], 'No text could be extracted'],
    [[{ kind: 'files', files: [upload('a.png', shade(1))] }], 'Unsupported file type: .png'],
  ];
  for (const [sources, sentence] of refusals) {
    expect(await room.ask('capture-build-mixed', { sources })).toEqual({
      ok: false,
      error: expect.stringContaining(sentence),
    });
  }
  // The one screenshot must still be in the session, so that the user can try again with it.
  expect([await sopsIn(room.root), room.session.frames.length, room.buildFolders()]).toEqual([[], 1, []]);
});

test('a note for which the model fails is handed back', async () => {
  const room = await startAuthoring({
    // Request 0 gets a good step and all later ones get prose, so the first note is built and the
    // second fails.
    script: (_, at) => says(at === 0 ? { steps: [{ instruction: 'One', from: [1] }] } : 'No.'),
  });
  const reply = await room.ask('capture-build-mixed', { sources: [note('One'), note('Two')] });
  expect(reply).toMatchObject({ ok: true, failedParts: 1, failedNotes: ['Two'] });
});

test('what later material says beside its steps comes along: its warnings, and what holds for all of it', async () => {
  const answers = [
    { title: 'Forklift', overview: 'How to drive.', steps: [{ instruction: 'Get in', from: [1] }] },
    {
      title: 'Check',
      overview: 'Done before every shift.',
      elsewhere: [1],
      steps: [{ instruction: 'Look for oil', from: [3] }],
    },
  ];
  const room = await startAuthoring({ script: (_, at) => says(answers[at]) });
  const text = 'Before every shift:\nWarning: Never drive it with a red tag.\n1. Look for oil';
  await room.ask('capture-build-mixed', { sources: [note('Get in'), note(text)] });
  expect(await room.onlySop()).toMatchObject({
    title: 'Forklift',
    overview: 'How to drive.\nDone before every shift.',
    warnings: ['Never drive it with a red tag.'],
    texts: ['Get in', 'Look for oil'],
  });
});

test.each(['It is closed.', ''])(
  'photos with notes between them are titled once all is written, and what a note says beside its step stays (begun with “%s”)',
  async (begun) => {
    // The first two answers write the photo's step and the note's; the third describes the
    // finished whole.
    const answers = [
      { title: 'Close Valve V-17', overview: begun, tags: ['V-17'], steps: ['Close valve V-17.'] },
      { overview: 'Twice a year.', elsewhere: [2], steps: [{ instruction: 'Drain the pump.', from: [1] }] },
      { title: 'Clean the Pump', overview: 'The pump is clean.', tags: ['pump'] },
    ];
    const room = await startAuthoring({ script: (_, at) => says(answers[at]) });
    const photo: ContentSource = { kind: 'images', files: [upload('a.png', shade(1))] };
    await room.ask('capture-build-mixed', { sources: [photo, note('Drain the pump.\nTwice a year.')] });
    // Title, tags and overview are those of the third answer, whatever the first one began with.
    // “Twice a year.” is the note's own, so it is added after the new overview rather than
    // replaced by it.
    expect(await room.onlySop()).toMatchObject({ ...answers[2], overview: 'The pump is clean.\nTwice a year.' });
    expect(room.requests[2]?.text).toContain('1. Close valve V-17.\n2. Drain the pump.');
  },
);

test('a file whose only picture cannot be shown is not called empty', async () => {
  const room = await startAuthoring();
  const drawn = await makeDocx(paragraph('', drawing('c')), { pictures: { c: Buffer.from('a drawing for printers') } });
  await room.ask('capture-upload', { files: [upload('a.md', Buffer.from('1. One')), upload('plan.docx', drawn)] });
  const { warnings } = await room.onlySop();
  // The first warning is left out of the comparison; the two after it must come in this order.
  expect(warnings?.slice(1)).toEqual([
    expect.stringContaining('“plan.docx” has pictures but no text'),
    UNSHOWN_WARNING,
  ]);
});

test('a scan beside a readable file keeps its place, and is told of like an empty file', async () => {
  const room = await startAuthoring();
  const scan = await makeDocx(paragraph('', drawing('p')) + paragraph('', drawing('q')), {
    pictures: { p: shade(1), q: shade(2) },
  });
  const files = [
    upload('a.md', Buffer.from('1. One')),
    upload('scan.docx', scan),
    upload('none.txt', Buffer.from(' ')),
    upload('b.md', Buffer.from('2. Two')),
  ];
  await room.ask('capture-upload', { files });
  const sop = await room.onlySop();
  // The two pictures of the scan stand between the steps of a.md and b.md. The blank none.txt adds
  // no step, or there would be a fifth entry. The words of the picture steps are not checked.
  expect([sop.texts.at(0), sop.texts.at(-1), sop.shown]).toEqual([
    'One',
    'Two',
    [undefined, shade(1), shade(2), undefined],
  ]);
  expect(sop.warnings?.slice(1)).toEqual([
    expect.stringContaining('“scan.docx”'),
    expect.stringContaining('“none.txt”'),
  ]);
});
