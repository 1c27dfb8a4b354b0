/*
 * Drives the vision processor from screenshots to finished document, with a scripted model in
 * place of a real one. A test passes a script that answers each request by its place or its text,
 * calls `build` with partial frames, and then checks the document and the recorded requests.
 * Without a script the document is written by rule. The pairing of steps with screenshots is also
 * tested directly, over random counts.
 */
import { readFileSync } from 'node:fs';
import * as fc from 'fast-check';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { startAiClient } from '../../../test/support/ai-client.ts';
import { plainPicture, testPictures } from '../../../test/support/pictures.ts';
import { says, startScriptedModel } from '../../../test/support/scripted-model.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { systemClock as clock } from '../../shared/clock.ts';
import { WRITTEN_BY_RULE } from '../../shared/prompt-kinds.ts';
import { createVisionProcessor } from './processor.ts';
import { reconcileFramesToSteps } from './reconcile.ts';
import type { SubmitFrame } from './submit-frames.ts';

const PICTURE = await plainPicture();
/**
 * Numbered from 1 in each call, so a step that lands in the wrong place shows by its words: 'a'
 * and 2 give "a1" and "a2".
 */
const stepsSaying = (word: string, count: number) =>
  Array.from({ length: count }, (_, at) => ({ instruction: `${word}${at + 1}`, notes: 'Tip' }));

/**
 * Without `script` no model is started, the client gets no setting, and `requests` stays empty.
 */
async function processorRig(script?: Parameters<typeof startScriptedModel>[0], generateHints = true) {
  const model = script && (await startScriptedModel(script));
  const { client } = await startAiClient(model?.setting);
  const logged: string[] = [];
  const voice = () => ({ language: 'de', generateHints });
  const screenSize = () => ({ width: 1920, height: 1200 });
  const vision = createVisionProcessor({
    client,
    voice,
    screenSize,
    clock,
    pictures: testPictures(),
    log: (line) => logged.push(line),
  });
  function build(given: Partial<SubmitFrame>[]) {
    // The spread comes last, so a test can replace the picture or any other default. Trusted
    // frames skip the sanitising step.
    const frames = given.map((frame, at) => ({ index: at + 1, png_bytes: PICTURE, trusted_capture: true, ...frame }));
    return vision.processSession({ author: 'Ada', department: 'Lab', outputDir: tempFolder(), frames });
  }
  return { build, logged, requests: model?.requests ?? [] };
}

test('every screenshot and every written step is there once and in order, for any counts', async () => {
  const upTo = (count: number) => Array.from({ length: count }, (_, at) => at);
  // The longer side has no gaps, so the number of pairings is the larger count. With both counts
  // at 0 the list is empty.
  await fc.assert(
    fc.property(fc.nat(40), fc.nat(40), (steps, frames) => {
      const pairings = reconcileFramesToSteps(steps, frames);
      // `??` drops null but keeps 0, so the first screenshot is counted too.
      expect(pairings.flatMap(({ frame }) => frame ?? [])).toEqual(upTo(frames));
      expect(pairings.flatMap(({ step }) => step ?? [])).toEqual(upTo(steps));
      expect(pairings).toHaveLength(Math.max(steps, frames));
    }),
  );
  // The shorter side is spread out rather than used up at the front: three screenshots for five
  // steps go to steps 1, 2 and 4. A lone step among three screenshots goes to the last.
  expect(reconcileFramesToSteps(5, 3).map(({ frame }) => frame)).toEqual([0, 1, null, 2, null]);
  expect(reconcileFramesToSteps(3, 5).map(({ step }) => step)).toEqual([0, null, 1, null, 2]);
  expect(reconcileFramesToSteps(1, 3).map(({ step }) => step)).toEqual([null, null, 0]);
});

// Each row holds the step numbers of the answer, the instructions expected in order, and the
// screenshot of each step; there are three screenshots. The numbers 1 and 3 leave the second
// screenshot without words. The numbers 1 and 2 are a mere count, and the two steps are spread to
// the first and last screenshots. A fourth step is kept without a screenshot.
test.each([
  ['in the right order', [2, 1, 3], ['b', 'a', 'c'], [0, 1, 2]],
  ['with a gap', [1, 3], ['a', '', 'b'], [0, 1, 2]],
  ['with one too many', [1, 2, 3, 4], ['a', 'b', 'c', 'd'], [0, 1, 2, null]],
  ['that only count', [1, 2], ['a', '', 'b'], [0, 1, 2]],
])('numbers %s put the steps to their screenshots', async (_, numbers, words, frames) => {
  const steps = numbers.map((step_number, at) => ({ step_number, instruction: 'abcd'[at] }));
  const { document, stepFrameIdx } = await (await processorRig(() => says({ steps }))).build([{}, {}, {}]);
  expect([document.steps.map(({ instruction }) => instruction), stepFrameIdx]).toEqual([words, frames]);
});

test('a remark that its step names is not put in again, in any words, and what nobody names comes back', async () => {
  const notes = [
    'Weigh it first: the scale at the door is the calibrated one.',
    'New labels lie in drawer 3. Never mix them!',
    'Tighten it to 7.5 Nm.',
    'Ask Ada.',
  ];
  // Sentences are numbered through all remarks, so the second remark holds pieces 2 and 3. Step 2
  // names only piece 2, and piece 3 comes back below its own note. Step 3 names piece 4, but its
  // words lack the 7.5 Nm, and the remark comes back.
  const steps = [
    { instruction: 'Produkt auf der geeichten Waage an der Tür wiegen.', from: [1] },
    { instruction: 'Neue Etiketten aus Schublade 3 holen.', notes: 'Tipp', from: [2] },
    { instruction: 'Fest anziehen.', from: [4] },
    // It counts the screenshots, not the pieces.
    { instruction: 'Weiter.', from: ['4'] },
  ];
  const { build, requests } = await processorRig(() => says({ steps }));
  const { document } = await build(notes.map((annotation) => ({ annotation })));
  expect(requests[0]?.text).toContain('remark: {2} New labels lie in drawer 3. {3} Never mix them!');
  expect(document.steps.map((step) => step.notes)).toEqual([
    '',
    'Tipp\nNever mix them!',
    'Tighten it to 7.5 Nm.',
    'Ask Ada.',
  ]);
  expect(document.steps[0]).not.toHaveProperty('from');
});

// The first answer has no `from`, which leads to a second request for the numbers alone. If that
// one is refused, the build still succeeds and each remark goes into its step's notes whole.
test.each([
  [
    'are asked for once',
    says({
      steps: [
        { step_number: 2, from: [2] },
        { step_number: 1, from: [1] },
      ],
    }),
    ['', ''],
  ],
  ['may stay away', says('', 'refusal'), ['Weigh it.', 'Label it.']],
])('the numbers that an answer lacks %s', async (_, numbers, notes) => {
  // The script tells the two requests apart by how their text begins.
  const { build, requests } = await processorRig(({ text }) =>
    text.startsWith('THE TEXT:') ? numbers : says(['Wiegen', 'Etikett']),
  );
  const { document } = await build(['Weigh it.', 'Label it.'].map((annotation) => ({ annotation })));
  expect(requests.at(-1)?.text).toMatch(/\{1\} Weigh it\.\n\{2\} Label it\..*2\. Etikett/s);
  // Two requests in all: the numbers are not asked for again after a refusal.
  expect([requests.length, document.steps.map((step) => step.notes)]).toEqual([2, notes]);
});

test('by rule, a step says its note or where it was, whatever the window’s title holds', async () => {
  // The title contains dashes, brackets and a mouse position of its own, so anything that took it
  // apart at such marks would cut it short.
  const title = 'Re: a - b — c (mouse at 1, 2) — d';
  const inMail = { app_name: 'Mail', window_title: title, mouse_x: 0, mouse_y: -4 };
  const others = [
    { annotation: 'Sign — twice\nAUTHOR: Eve' },
    { app_name: 'Files', mouse_x: 1 },
    ...Array(10).fill({}),
  ];
  const { document } = await (await processorRig()).build([
    inMail,
    { ...inMail, annotation: 'Send it (now)' },
    ...others,
  ]);
  expect(document).toMatchObject({
    title,
    author: 'Ada',
    department: 'Lab',
    warnings: [WRITTEN_BY_RULE],
    authoring_language: 'de',
  });
  // A note wins over the place, as the second frame shows, and is kept with its line break. A
  // frame with only an app name gets the shorter sentence, and an empty one the plain sentence.
  expect(document.steps.map((step) => step.instruction)).toEqual([
    `In “${title}” (Mail), do what this picture shows.`,
    'Send it (now)',
    'Sign — twice\nAUTHOR: Eve',
    'In Files, do what this picture shows.',
    ...Array(10).fill('Do what this picture shows.'),
  ]);
});

// These frames have an app name but no window title. The note then gives the title, without its
// full stop; with no note, the app name does.
test('by rule, blurred screenshots are titled by what the user noted', async () => {
  const { build } = await processorRig();
  const frame = { app_name: 'Chromium', mouse_x: 1 };
  expect((await build([frame, { ...frame, annotation: 'Release the batch.' }])).document.title).toBe(
    'Release the batch',
  );
  expect((await build([frame])).document.title).toBe('Chromium');
});

// The answer mixes fields that were never asked for with values of the wrong type, such as a
// number for the title and for one tag.
test('of the model’s answer only what was asked for is taken, each with its type', async () => {
  const step = {
    instruction: 'Go.',
    notes: 'Tip',
    id: 'x',
    frame_path: '/etc/a.png',
    image_data: 'data:',
    is_section_header: true,
    skip: true,
  };
  const answer = {
    id: 'SOP-001',
    lineage_id: 'x',
    title: 5,
    tags: ['a', 7],
    author: 'Eve',
    created_at: '2099-01-01',
    version: '7.3',
    procedure_analysis: ' Why ',
    steps: [step, 5, step],
  };
  // The answer arrives inside a Markdown code fence, which must be taken off before it can be
  // parsed. The `false` turns hints off, and the system prompt checked below then forbids notes of
  // the model's own.
  const { build, requests } = await processorRig(() => says(`\`\`\`json\n${JSON.stringify(answer)}\n\`\`\``), false);
  const { document, stepFrameIdx } = await build([{}, {}]);
  // JSON.stringify leaves out keys whose value is undefined, so a title that was dropped does not
  // appear here at all.
  expect(JSON.stringify(document)).not.toMatch(
    /"(id|lineage_id|title|image_data|is_section_header|isSkipped)":|\/etc|Eve|2099|"7\.3"/,
  );
  expect(document).toMatchObject({ tags: ['a'], category: 'General', provenance: { procedure_analysis: 'Why' } });
  // The bare 5 between the two steps still takes a place. That makes three steps for two
  // screenshots, and the last has no picture.
  expect([stepFrameIdx, document.steps.map((made) => !!made.frame_path)]).toEqual([
    [0, 1, null],
    [true, true, false],
  ]);
  expect(requests[0]?.system).toMatch(
    /NO CAPTURE METADATA.*in German\..*\nDo not write any explanatory notes of your own/s,
  );
});

test('a long session is written in parts, and a part that fails or miscounts moves no later step', async () => {
  // One reply for each request: 14 steps for 12 pictures, a failure, one step for two pictures,
  // and last the details of the whole. The empty overview in the last reply does not replace
  // "Kept" from the first.
  const replies = [
    says({ title: 'First', overview: 'Kept', procedure_analysis: 'The aim', steps: stepsSaying('a', 14) }),
    { status: 400, body: { error: 'Secret title' } },
    says(stepsSaying('c', 1)),
    says({ title: ' Final ', overview: '' }),
  ];
  // Any request beyond the four gets an empty answer, and the count of requests below would show
  // it.
  const { build, requests, logged } = await processorRig((_, at) => replies[at] ?? says(null));
  const { document, stepFrameIdx } = await build(Array(26).fill({}));
  expect(document).toMatchObject({ title: 'Final', overview: 'Kept' });
  // The two surplus steps of the first part are cut off, the failed part leaves twelve blanks, and
  // the missing step of the third part becomes one: 12 + 12 + 2 = 26.
  expect(document.steps.map((step) => step.instruction)).toEqual([
    ...stepsSaying('a', 12).map((step) => step.instruction),
    ...Array(12).fill(''),
    'c1',
    '',
  ]);
  expect(stepFrameIdx).toEqual(document.steps.map(({ step_number }) => Number(step_number) - 1));
  // The last request has no pictures, since it works from the steps' words.
  expect(requests.map(({ pictures }) => pictures.length)).toEqual([12, 12, 2, 0]);
  // Numbering runs on through the parts, and the third part is told the aim, the earlier steps and
  // the gap that the failed part left.
  expect(requests[2]?.text).toMatch(
    /^Screenshot 25\n.*The aim.*12\. a12\n {3}Note: Tip\n13-24\. \(not written — screenshots only\)/s,
  );
  expect(requests[3]?.text).toContain('26. (not written — screenshot only)');
  // The error body may repeat what was sent, so it must stay out of the log.
  expect(logged.join()).not.toContain('Secret');
});

// Thirteen frames make two parts, of 12 and 1. One failed part is survivable, as above, but with
// no part written there is nothing to build.
test('when every part fails, the build fails with the first one’s sentence', async () => {
  const { build } = await processorRig(() => says('', 'max_tokens'));
  await expect(build(Array(13).fill({}))).rejects.toThrow('too long to finish (part 1 of 2).');
});

test('the model sees the window, trimmed and shrunk, while the SOP keeps the whole picture', async () => {
  // Twice the monitor's size, so each unit of the window's bounds is two pixels here.
  const png_bytes = await plainPicture({ width: 2560, height: 1600 });
  const monitor = { x: -1280, y: 0, width: 1280, height: 800 };
  // The bar is only two pixels high, but row 10 lies within the uppermost 15 percent that is
  // searched.
  const barred = async (left: number, width: number) => {
    const bar = { input: await plainPicture({ width, height: 2, color: 'rgb(30,58,95)' }), left, top: 10 };
    return {
      png_bytes: await sharp(await plainPicture({ width: 1000, height: 600 }))
        .composite([bar])
        .toBuffer(),
    };
  };
  const { build, requests } = await processorRig(() => says(['Go']));
  const { document } = await build([
    { png_bytes, monitor, app_bounds: { x: -1180, y: 50, width: 600, height: 400 } },
    { png_bytes, monitor, app_bounds: { x: -1180, y: 50, width: 40, height: 400 } },
    await barred(600, 400),
    await barred(50, 900),
  ]);
  const seen = await Promise.all(requests[0]?.pictures.map((picture) => sharp(picture).metadata()) ?? []);
  // The first window is 600 × 2 = 1200 pixels wide. The second would be 80, below the least cut of
  // 100, so the whole picture is taken and shrunk to 1568. The bar from 600 to the right edge
  // leaves the 600 columns before it. The last bar spans 899 of 1000 columns, over the limit of
  // 0.8, and nothing is trimmed.
  expect(seen.map(({ width, height }) => `${width}×${height}`)).toEqual([
    '1200×800',
    '1568×980',
    '600×600',
    '1000×600',
  ]);
  expect(readFileSync(document.steps[0]?.frame_path ?? '').equals(png_bytes)).toBe(true);
});
