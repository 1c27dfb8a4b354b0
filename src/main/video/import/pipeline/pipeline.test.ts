/*
 * Runs whole imports against a rig that plays the recording, the model, the library and the clock,
 * and checks what was asked, what was held as drafts and what the job reports. A test starts the
 * rig, bends it through its script, recording or library, begins, and waits for the job to end
 * before it looks. Steps are compared as pairs of instruction and picture time, so a right text
 * over a wrong screen fails as well. Several tests go on with the same rig after a failure, to
 * show which work a second try repeats.
 */
import { expect, test } from 'vitest';
import { scenes, startImportRig, TWO_TASKS } from '../../../../../test/support/video-import-rig.ts';
import { codedError } from '../../../../shared/errors.ts';
import { WRITTEN_BY_RULE } from '../../../../shared/prompt-kinds.ts';
import { loadSharp } from '../../../pictures/load-sharp.ts';
import { PassingError } from '../../engine/door.ts';
import { sessionTitle } from './landing.ts';

/**
 * Stands for an outage: a script that throws it leaves the job failed but open to another try.
 */
const NO_CONTACT = codedError('EAIOFFLINE', 'The AI service couldn’t be reached.');

/**
 * Brings scenes into the shape of the held steps, words first and then time, so one comparison
 * covers both order and pictures.
 */
const asSpoken = (shown: typeof TWO_TASKS) => shown.map(({ t, said }) => [said, t]);
const kindsOf = (asked: { kind: string }[]) => asked.map(({ kind }) => kind);

test('nothing is sent before the start; then each stretch becomes an SOP with the right picture under each step', async () => {
  const rig = await startImportRig();
  // Without choices the import stops at the gate and waits for go.
  await rig.begin();
  await rig.until(({ awaiting }) => awaiting === 'go');
  await rig.clock.advance(90_000);
  expect(rig.asked).toEqual([]);

  rig.jobs.go({ hint: '', privacy: 'off', keepFaces: false, author: 'Bea' });
  const job = await rig.ended();
  // The 90 seconds at the gate count as paused and not as elapsed. The 18 steps are the nine of
  // each task.
  expect(job).toMatchObject({ state: 'done', steps: 18, elapsedMs: 0, pausedMs: 90_000 });
  expect(rig.held.map(({ steps }) => steps)).toEqual([asSpoken(TWO_TASKS.slice(0, 9)), asSpoken(TWO_TASKS.slice(9))]);
  // Bea comes from the choices given at go. No department was given there, so it is taken from the
  // import's own details.
  expect(rig.held[0]?.document).toMatchObject({
    title: 'Click printer button 1',
    overview: WRITTEN_BY_RULE,
    author: 'Bea',
    department: 'Lab',
  });
  expect([...rig.groups.values()]).toMatchObject([{ title: 'Team — working session', memberIds: ['sop1', 'sop2'] }]);
  // The log must not repeat what was said or shown in the recording.
  expect(rig.lines.join('\n')).not.toMatch(/printer|invoice/);
  // Polled, because the removal of files need not be over at the moment the job ends.
  await expect.poll(rig.leftovers).toEqual([]);
});

// The last column is the number of steps expected in a single SOP, with 0 for no SOP at all. Nine
// changes give nothing under English talk that names no action, yet nine steps under silence,
// noise or German, so narration that can't be judged must not rule a recording out.
test.each([
  ['a single change', scenes(20, 2, () => 'Click it.'), 'en', 0],
  ['mere talk', scenes(20, 9, (n) => `Our sales were up by ${n} percent.`), 'en', 0],
  ['German narration', scenes(20, 9, (n) => `Klicke auf Schalter ${n}.`), 'de', 9],
  ['no narration', scenes(20, 9, () => ''), 'en', 9],
  ['mere noise', scenes(20, 9, () => 'I’m not sure if I can get it.'), 'en', 9],
  ['a short task', scenes(3, 3, (n) => `Click button ${n}.`), 'en', 3],
  ['a slow task', scenes(5, 5, (n) => `Click button ${n}.`, 30), 'en', 5],
  [
    'a last click after a pause',
    [...scenes(20, 9, (n) => `Click button ${n}.`), { t: 113, said: 'Save it.' }],
    'en',
    10,
  ],
])('a recording with %s', async (_, shown, language, steps) => {
  const rig = await startImportRig(shown, language);
  // Where nothing is expected, no go is given either: the import has to end by itself instead of
  // waiting at the gate for a recording it can't use.
  await rig.begin(steps > 0 ? {} : undefined);
  expect((await rig.ended()).state).toBe('done');
  expect(rig.held.map((draft) => draft.steps.length)).toEqual(steps > 0 ? [steps] : []);
  // A recording without steps must not cost a single request.
  expect(rig.asked.length > 0).toBe(steps > 0);
});

// Both rows have nine quick changes and then four slow ones. Narration that explains the slow ones
// brings a second SOP of four steps; silence leaves the nine alone.
test.each([
  ['is written up when somebody explains it', (n: number) => `Click button ${n}, then wait.`, [9, 4]],
  ['is passed over when nobody speaks', () => '', [9]],
])('a slow task beside a busy one %s', async (_, say, steps) => {
  const rig = await startImportRig([...scenes(20, 9, (n) => `Open invoice tab ${n}.`), ...scenes(300, 4, say, 30)]);
  await rig.begin({});
  await rig.ended();
  expect(rig.held.map((draft) => draft.steps.length)).toEqual(steps);
});

test('a screen that shows only the meeting is left out, and typed text, as uneven as it, is not', async () => {
  // The change at 44 is a box of 174 by 20, like a line of text, and has to stay. The one at 60
  // covers 440 by 320 and has to go.
  const changes = [
    { t: 44, flat: 0.27, box: { x0: 153, y0: 97, x1: 327, y1: 117 } },
    { t: 60, flat: 0.1, box: { x0: 100, y0: 20, x1: 540, y1: 340 } },
  ];
  // Scenes without an entry in changes are spread with undefined, which adds nothing.
  const shown = TWO_TASKS.slice(0, 9).map((scene) => ({ ...scene, ...changes.find(({ t }) => t === scene.t) }));
  const rig = await startImportRig(shown);
  await rig.begin({});
  await rig.ended();
  // Eight of the nine times are left, and the missing one is 60.
  expect(rig.held[0]?.steps.map(([, t]) => t)).toEqual([20, 28, 36, 44, 52, 68, 76, 84]);
});

test('a long procedure keeps every step and its picture across batches and windows', async () => {
  const shown = scenes(20, 45, (n) => `Click button ${n}.`);
  const rig = await startImportRig(shown);
  await rig.begin({});
  await rig.ended();
  // This fixes the order and number of requests: 45 screens take three frames batches and two
  // cleanup windows. A change to either size shows up here first.
  expect(kindsOf(rig.asked).join(' ')).toBe('region split frames frames frames cleanup cleanup tasks head');
  expect(rig.held.map(({ steps }) => steps)).toEqual([asSpoken(shown)]);
});

test('folded, merged and split steps show the screen of the finished action', async () => {
  // The first two sentences are one action on the Team field and fold into one step, which takes
  // the later screen, 28. So ten scenes make nine drafted steps, and the numbers in from below
  // count those nine.
  const said = ['Click the Team field.', 'Type Lab in the Team field.', 'Type Acme in Search.', 'Press Enter.'];
  const rig = await startImportRig(scenes(20, 10, (n) => said[n - 1] ?? `Click button ${n}.`));
  const head = (title: string) => ({ title, purpose: 'Why.', overview: 'How.', tags: ['Teams', 'srv-01'] });
  const same = (n: number) => ({ from: [n], instruction: `Step ${n}` });
  const search = { from: [2, 3], instruction: 'Search for Acme.' };
  // Steps 4 and 5 are two separate clicks, and this merge is not accepted: both come back as
  // drafted, at 52 and 60. The merge of 2 and 3 is accepted and shows the later screen, 44.
  const unsound = { from: [4, 5], instruction: 'Click both.' };
  const procedures = [
    { ...head('First'), steps: [same(1), search] },
    { ...head('Second'), steps: [unsound, same(6), same(7)] },
    { ...head('Too quiet'), steps: [same(8), same(9)] },
  ];
  // Undefined leaves the request to the rig's own rules, so a script needs to answer only the
  // kinds it is about.
  rig.script.answer = ({ kind }) => (kind === 'clarity' ? { procedures } : undefined);
  await rig.begin({});
  await rig.ended();

  // The tag srv-01 is gone from both drafts, though each head had offered it.
  expect(rig.held.map(({ document }) => [document.title, document.tags])).toEqual([
    ['First', ['Teams']],
    ['Second', ['Teams']],
  ]);
  expect(rig.held.map(({ steps }) => steps.map(([text, t]) => `${t} ${text}`))).toEqual([
    ['28 Step 1', '44 Search for Acme.'],
    ['52 Click button 5.', '60 Click button 6.', '68 Step 6', '76 Step 7', '84 Step 8', '92 Step 9'],
  ]);
});

test('the rules understand a request that is asked again', async () => {
  const rig = await startImportRig();
  const seen = new Set<string>();
  // Set.add returns the set, which is truthy, so the first request of each kind gets the useless
  // "Sorry?" and the second goes to the rules. That is why each kind appears twice below.
  rig.script.answer = ({ kind }) => (seen.has(kind) ? undefined : seen.add(kind) && 'Sorry?');
  await rig.begin({ hint: 'just the part with the invoice' });
  await rig.ended();
  expect(kindsOf(rig.asked).join(' ')).toBe('regions regions hint hint frames frames clarity clarity head head');
  // The hint names the invoice, so only the second task, scenes 10 to 18, is written.
  expect(rig.held.map(({ steps }) => steps)).toEqual([asSpoken(TWO_TASKS.slice(9))]);
});

test('steps that the model cannot tidy land as drafted, with a note for the reviewer', async () => {
  const rig = await startImportRig(TWO_TASKS.slice(0, 9));
  rig.script.answer = ({ kind }) =>
    kind === 'clarity' ? { procedures: [{ steps: [{ from: [1], instruction: 'All.' }] }] } : undefined;
  await rig.begin({});
  const { result } = await rig.ended();
  // The last request is the one for the head, so the one before it is the repeated clarity
  // request, which tells the model what was wrong.
  expect(rig.asked.at(-2)?.text).toContain('could not be used: dropped 8 of 9.');
  expect(rig.held).toMatchObject([{ note: 'cleanup-incomplete', steps: asSpoken(TWO_TASKS.slice(0, 9)) }]);
  expect(result?.sops[0]?.review?.code).toBe('cleanup-incomplete');
});

test('a stretch that the first look left out is looked at again, and a long one is split when all votes agree', async () => {
  const rig = await startImportRig(scenes(20, 40, (n) => `Click button ${n}.`));
  // Each kind has one fixed answer, so repeated votes on the split can't differ.
  const answers: Record<string, unknown> = {
    region: { procedures: [{ title: 'Both', start: 0, end: 140 }], detours: [{ start: 35, end: 37 }] },
    gap: {
      procedures: [
        { title: 'Missed', start: 200, end: 300 },
        { title: 'Brief', start: 305, end: 325 },
      ],
    },
    split: {
      tasks: [
        { title: 'One', start: 15, end: 70 },
        { title: 'Two', start: 74, end: 140 },
      ],
    },
  };
  rig.script.answer = ({ kind }) => answers[kind];
  await rig.begin({});
  const { write } = await rig.ended();
  // The gap between 70 and 74 is shared out at its middle, 72. One starts at 15, as the split
  // says, and not at the 0 of the first look. Brief, 20 seconds long, is not taken.
  expect(write?.procedures.map(({ title, start, end, frames }) => [title, start, end, frames])).toEqual([
    ['One', 15, 72, 6],
    ['Two', 72, 140, 10],
    ['Missed', 200, 300, 15],
  ]);
});

test('after a review, a second try and writing more send what was reviewed, and read, hear and review nothing again', async () => {
  const rig = await startImportRig();
  await rig.begin({ hint: 'holiday', privacy: 'manual' });
  await rig.until(({ awaiting }) => awaiting === 'privacy');
  expect(rig.asked).toEqual([]);
  // Only step writing fails, so the review and the search for procedures are already done when the
  // job stops.
  rig.script.answer = ({ kind }) => (kind === 'frames' ? Promise.reject(NO_CONTACT) : undefined);
  rig.jobs.privacyDone();
  await rig.until(({ choose }) => choose);
  // The 1 given twice counts once and the 7 fits no procedure, so one procedure is written and
  // number 0 stays on offer.
  rig.jobs.choose([1, 1, 7]);
  expect(await rig.ended()).toMatchObject({
    canRetry: true,
    kept: { screens: 18, blurs: 1 },
    error:
      'Writing the steps · procedure 6:35–7:49 · step-writing call: the Ostrel service can’t be reached — still refused after 4 tries',
  });

  rig.script.answer = () => undefined;
  await rig.jobs.retry();
  expect((await rig.ended()).result?.rest).toMatchObject([
    { i: 0, title: 'Click printer button 1. Click printer button 2' },
  ]);
  await rig.jobs.writeMore([0]);
  const { result } = await rig.ended();

  expect(result).toMatchObject({ sops: [{ id: 'sop1' }, { id: 'sop2' }], privacy: { redacted: 1 } });
  expect(result?.rest).toBeUndefined();
  // The SOP written second comes first in the group, because its stretch is earlier in the
  // recording.
  expect([...rig.groups.values()]).toMatchObject([{ memberIds: ['sop2', 'sop1'] }]);
  // One reading, one hearing and one review serve the first run, the retry and the writing of
  // more.
  expect([rig.recording.readings, rig.recording.hearings, rig.reviews.count]).toEqual([1, 1, 1]);
  expect(rig.asked.map(({ text }) => text).join()).not.toContain('invoice');
  // The scenes themselves lie under 500 seconds, so a time below 1000 would mean a picture that
  // went into a draft without the review's cover.
  expect(rig.held.flatMap(({ steps }) => steps).filter(([, t]) => t < 1000)).toEqual([]);
  await expect.poll(rig.leftovers).toEqual([]);
});

test.each([5, 25])(
  'after an outage that began with answer %i, ten tasks are finished and no answer is paid twice',
  async (first) => {
    const tasks = Array.from({ length: 10 }, (_, task) =>
      scenes(20 + 400 * task, 13, (n) => `Click ${n} in list ${task}.`),
    );
    const rig = await startImportRig(tasks.flat());
    const answered: string[] = [];
    let isDown = true;
    rig.script.answer = ({ text }) => {
      // With first at 5, five answers are given and each later request fails until isDown is
      // cleared. Only answered requests are noted.
      if (isDown && answered.length >= first) throw NO_CONTACT;
      answered.push(text);
    };
    await rig.begin({});
    expect(await rig.ended()).toMatchObject({ state: 'failed', canRetry: true });
    isDown = false;
    await rig.jobs.retry();
    expect((await rig.ended()).error).toBe('');
    expect(rig.held.map(({ steps }) => steps)).toEqual(tasks.map(asSpoken));
    // There are 41 answers with 41 different texts, wherever the outage began: a request answered
    // before it is not sent again afterwards.
    expect([answered.length, new Set(answered).size]).toEqual([41, 41]);
  },
);

// The counts are readings and hearings. A failed reading is repeated before the only hearing;
// after a failed hearing the finished reading is kept.
test.each([
  ['reading', [2, 1]],
  ['listening', [1, 2]],
])('when %s fails for a passing reason, only that is done again', async (hangsIn, counts) => {
  const rig = await startImportRig();
  rig.recording.hangsIn = hangsIn;
  await rig.begin({});
  await rig.until(() => rig.recording.hangsIn !== hangsIn);
  // Before preparation is complete, a PassingError is the kind of failure that allows another try.
  rig.goOn(new PassingError('Ostrel couldn’t download the speech model.'));
  expect(await rig.ended()).toMatchObject({ state: 'failed', canRetry: true });
  await rig.jobs.retry();
  expect((await rig.ended()).result?.sops).toHaveLength(2);
  expect([rig.recording.readings, rig.recording.hearings]).toEqual(counts);
});

test('what was left for later can be tried again too', async () => {
  const rig = await startImportRig();
  await rig.begin({ hint: 'printer' });
  await rig.ended();
  rig.script.answer = () => Promise.reject(NO_CONTACT);
  // Picking takes the procedure off the list of offers. The retry below still finds it, since the
  // pick is kept as what was chosen.
  await rig.jobs.writeMore([1]);
  expect(await rig.ended()).toMatchObject({ canRetry: true, result: { sops: [{ id: 'sop1' }] } });
  rig.script.answer = () => undefined;
  await rig.jobs.retry();
  expect((await rig.ended()).result?.sops).toHaveLength(2);
});

test('a model that counts each batch from 1 loses no step, and a screen that it leaves out is told', async () => {
  const rig = await startImportRig(scenes(20, 45, (n) => `Click button ${n}.`));
  rig.script.answer = ({ kind, text }) => {
    if (kind !== 'frames') return undefined;
    // The script numbers its answers from 1 in every batch, while the instruction keeps the number
    // the request gave. This shows whether each answer reaches its own screen.
    const frames = [...text.matchAll(/^Frame (\d+) /gm)].map(([, n], at) => ({
      frame: at + 1,
      instruction: `Open ${n}.`,
    }));
    return { steps: frames.filter(({ instruction }) => instruction !== 'Open 30.') };
  };
  await rig.begin({});
  await rig.ended();
  expect(rig.held).toMatchObject([{ note: 'cleanup-incomplete' }]);
  // Screen 30 has index 29. Only its time may be missing, and no later picture may move up into
  // its place.
  expect(rig.held[0]?.steps.map(([, t]) => t)).toEqual(
    scenes(20, 45, String).flatMap(({ t }, at) => (at === 29 ? [] : t)),
  );
});

test('an import over the ceiling sends no picture, and cannot be tried again', async () => {
  const rig = await startImportRig(scenes(20, 720, (n) => `Click button ${n}.`));
  await rig.begin({ keepFaces: true });
  const job = await rig.ended();
  // Trying again would meet the same ceiling, so this failure is final even though preparation
  // succeeded.
  expect(job).toMatchObject({ state: 'failed', canRetry: false });
  expect(job.error).toMatch(/^Finding procedures: This recording needs about 67 AI requests .* at most 60 and 800k\./);
  expect(rig.asked.flatMap(({ pictures }) => pictures)).toEqual([]);
});

test('SOPs wait for their own library, and land without being written again', async () => {
  const rig = await startImportRig();
  await rig.begin({});
  // Set once the import is under way: the SOPs get written and are refused only when they should
  // land.
  rig.library.refusal = 'This import belongs to another library.';
  expect(await rig.ended()).toMatchObject({ canRetry: true, error: rig.library.refusal });
  expect(await rig.jobs.retry()).toEqual({ ok: false, error: rig.library.refusal });
  expect(rig.held).toEqual([]);

  const sent = rig.asked.length;
  rig.library.refusal = null;
  await rig.jobs.retry();
  expect((await rig.ended()).result?.sops).toHaveLength(2);
  // The second landing uses the SOPs that wait, so no request is added.
  expect(rig.asked).toHaveLength(sent);
});

test('when a later draft cannot land, the job lists those that did, and a second try lands the others alone', async () => {
  const rig = await startImportRig();
  // There is room for one draft, so sop1 lands and the next one fails. The group is not made in
  // that try, and the second try makes it with both.
  rig.library.room = 1;
  await rig.begin({});
  const failed = { state: 'failed', canRetry: true, error: 'The disk is full.', result: { sops: [{ id: 'sop1' }] } };
  expect(await rig.ended()).toMatchObject(failed);

  const sent = rig.asked.length;
  rig.library.room = 9;
  await rig.jobs.retry();
  expect((await rig.ended()).result?.sops).toMatchObject([{ id: 'sop1' }, { id: 'sop2' }]);
  expect([rig.asked.length, rig.held.length]).toEqual([sent, 2]);
  expect([...rig.groups.values()]).toMatchObject([{ memberIds: ['sop1', 'sop2'] }]);
  await expect.poll(rig.leftovers).toEqual([]);
});

test('a step shows the last moment of its screen, and an earlier one where a broken recording has no more', async () => {
  // Each screen is finished 5 seconds after its change, so the pictures belong at 25, 33 and so on
  // up to 89.
  const rig = await startImportRig(TWO_TASKS.slice(0, 9).map((scene) => ({ ...scene, done: scene.t + 5 })));
  const { still } = rig.recording;
  // Nothing after 84 can be read. The last step wants 89, fails, and falls back to the time of its
  // own change, 84.
  rig.recording.still = (t) => (t > 84 ? Promise.reject(new Error('still timed out')) : still(t));
  await rig.begin({});
  expect((await rig.ended()).state).toBe('done');
  expect(rig.held[0]?.steps.map(([, t]) => t)).toEqual([25, 33, 41, 49, 57, 65, 73, 81, 84]);
});

test.each([
  [false, (width: number) => width < 516],
  [true, (width: number) => width === 640],
])('a camera strip, with keepFaces %s', async (keepFaces, fits) => {
  const sharp = await loadSharp();
  const plain = (width: number, height: number, background: string) => ({
    create: { width, height, channels: 3 as const, background },
  });
  // The tiles begin at 516 of 640 pixels. A picture without the strip must be narrower than 516,
  // and one with faces kept must have the full 640. Neither is enlarged on its way to the model,
  // so the widths can be compared directly.
  const tiles = [40, 140, 240].map((top) => ({ input: plain(110, 80, '#f66'), top, left: 516 }));
  const meeting = await sharp(plain(640, 360, '#1e1e1e'))
    .composite([{ input: plain(480, 300, '#f0f0f0'), top: 30, left: 10 }, ...tiles])
    .png()
    .toBuffer();
  const rig = await startImportRig(TWO_TASKS.slice(0, 9));
  rig.recording.still = async () => meeting;
  await rig.begin({ keepFaces });
  expect((await rig.ended()).faces).toMatchObject({ found: true, strip: 'right' });

  const sent = rig.asked
    .flatMap(({ pictures }) => pictures)
    .map((jpeg) => sharp(Buffer.from(jpeg, 'base64')).metadata());
  // Nine pictures, one for each step, and every one of them has to fit.
  expect((await Promise.all(sent)).map(({ width }) => fits(width))).toEqual(Array(9).fill(true));
});

test.each([
  ['/a/team_meeting_2024-05-03_10h30.mp4', 'team — working session'],
  ['/a/Screen Recording 2024-05-03.mov', 'Working session — 5 Mar 2026'],
  ['/a/請求書.mp4', '請求書 — working session'],
])('the group of %s', (file, title) => {
  // Months count from 0, so 2 is March. The date shows only where the name has no telling word,
  // and is that of now and not the one in the file name.
  expect(sessionTitle(file, new Date(2026, 2, 5))).toBe(title);
});
