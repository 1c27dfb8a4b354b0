// The video engine with its real pages, decoders and speech pipeline, on made recordings.

import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import sharp from 'sharp';
import { build } from 'vite';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { Page } from '../../src/desktop/desktop.ts';
import { SPEECH_MODEL } from '../../src/main/models/model-rows.ts';
import { RESOURCE_SCHEME } from '../../src/main/shell/pages/resource-scheme.ts';
import type { AnalysisRequest, KeyframeSlice, TranscriptWindow } from '../../src/main/video/engine/door.ts';
import { createVideoEngine, type EngineDeps } from '../../src/main/video/engine/engine.ts';
import { densityRegions, narrationScore } from '../../src/main/video/signals/activity-regions.ts';
import { maxBlockDiff, screenActions } from '../../src/main/video/signals/novelty.ts';
import { loadableUrl } from '../../src/shared/page-address.ts';
import { type PreviewFrame, THUMB_H, THUMB_W } from '../../src/shared/recording.ts';
import { windowConfig } from '../../vite.config.ts';
import { cutRecording } from '../support/cut-recording.ts';
import { fakeClock } from '../support/fake-clock.ts';
import { modelsHolding, rowFor, startModels } from '../support/local-hub.ts';
import { madeSpeechModel } from '../support/made-speech-model.ts';
import {
  CHANGES,
  DURATION,
  headingIn,
  recording,
  SENTENCES,
  SIZE,
  STEPS,
  TASK_RECORDINGS,
  TWO_PROCEDURES,
} from '../support/recordings.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { startImportRig } from '../support/video-import-rig.ts';
import { type Rig, startRig } from './rig.ts';
import { openWindow } from './site.ts';

// A story opens up to eight pages, each with a process of its own.
const EVERYTHING = [{ start: 0, end: DURATION }];
/**
 * The shorter recordings show only the first three screens.
 */
const SHORT_CHANGES = CHANGES.slice(0, 3);

const buildDir = mkdtempSync(path.join(os.tmpdir(), 'ostrel-test-'));
const opened: Page[] = [];
/**
 * `opened` grows through all tests of the file. Leaving out the destroyed pages shows what an
 * engine has left open at that moment.
 */
const openPages = () => opened.filter((page) => !page.destroyed);
let rig: Rig;

beforeAll(async () => {
  const config = windowConfig('video-engine');
  // The engine's pages are built into a temporary folder while the rig starts, as neither needs
  // the other.
  [rig] = await Promise.all([
    startRig({ '/index.html': '' }, { schemes: [RESOURCE_SCHEME] }),
    build({ ...config, build: { ...config.build, outDir: buildDir }, configFile: false, logLevel: 'silent' }),
  ]);
  const { openPage } = rig.desktop.windows;
  // Put in place before any test creates an engine, so that pages opened through this property are
  // recorded.
  rig.desktop.windows.openPage = (rules) => {
    const page = openPage(rules);
    opened.push(page);
    return page;
  };
});

afterAll(async () => {
  await rig.stop();
  rmSync(buildDir, { recursive: true });
});

/** Its clock stands still, so no watchdog takes a slow machine for a hung page. */
function startEngine(given: Partial<EngineDeps> = {}) {
  const lines: string[] = [];
  const models = given.models ?? modelsHolding(SPEECH_MODEL, madeSpeechModel());
  const deps = { desktop: rig.desktop, buildDir, clock: fakeClock(), models, log: (line: string) => lines.push(line) };
  const engine = createVideoEngine({ ...deps, ...given });
  // This also runs after tests that call `dispose` themselves, so the engine has to bear a second
  // call.
  onTestFinished(() => engine.dispose());

  async function analyze(videoPath: string, more: Partial<AnalysisRequest> = {}) {
    const slices: KeyframeSlice[] = [];
    const request = { videoPath, scratchDir: tempFolder(), plan: { asrWorkers: 2 }, ...more };
    // The callback comes after the spread, so `more` can't replace it and no slice is missed.
    const analysis = await engine.analyzeVideo({ ...request, onKeyframeSlice: (slice) => slices.push(slice) });
    // Slices are put in order of their start before they are joined, so nothing here depends on
    // which one is finished first.
    slices.sort((a, b) => a.from - b.from);
    const [keyframes, thumbs] = [slices.flatMap((one) => one.keyframes), slices.flatMap((one) => one.thumbs)];
    return { ...analysis, slices, keyframes, thumbs };
  }

  // Takes no path: it hears the recording last given to `analyze`, which has to come first. The
  // range spans the longest recording and is used for shorter ones too.
  async function hear() {
    const windows: TranscriptWindow[] = [];
    await engine.transcribeRanges({ ranges: EVERYTHING, onTranscriptWindow: (one) => windows.push(one) });
    return windows.sort((a, b) => a.id - b.id).flatMap(({ segments }) => segments);
  }

  // Asks for all stills at once, while the answers keep the order of the moments.
  const headingsAt = (moments: { t: number }[]) =>
    Promise.all(moments.map(({ t }) => engine.grabStill(t).then(headingIn)));

  return { ...engine, lines, analyze, hear, headingsAt };
}

/**
 * `closeTo` takes a number of digits p and allows a difference below 10^-p / 2. This turns a
 * tolerance into such a p: for 0.1, p is -log10(0.2), about 0.7, and 10^-0.7 / 2 is 0.1 again.
 */
const near = (t: number, within: number) => expect.closeTo(t, -Math.log10(2 * within));
/** A change is found with the first sample that no longer moves. */
const momentsOf = (changes: number[]) => changes.map((t) => ({ t: near(t + 0.5, 0.51) }));
/**
 * The headings on the first `count` screens, in the order in which the recordings show them.
 */
const headingsOf = (count: number) => STEPS.slice(0, count).map(({ heading }) => heading);
const SPOKEN = SENTENCES.map(({ start, end, text }) => ({ start: near(start, 0.1), end: near(end, 0.1), text }));

test('a recording gives its moments, its two regions, its sentences and the right stills, and leaves nothing', async () => {
  const engine = startEngine();
  const previews: PreviewFrame[] = [];
  const found = await engine.analyze(TWO_PROCEDURES, { onPreview: (frame) => previews.push(frame) });
  expect(found).toMatchObject({ ...SIZE, duration: near(DURATION, 0.2) });
  expect(found.slices.map(({ stats }) => stats.sampler)).toEqual(Array(4).fill('frames'));
  expect(found.keyframes).toMatchObject(momentsOf(CHANGES));
  expect(found.slices[0]?.stats).toMatchObject({ scroll: 1, dismissal: 1, merged_in_progress: 2 });
  // Two thumbnails a second: 0, 0.5, 1 and so on. The slice drops extra ones at the end, as the
  // duration may differ a little from DURATION.
  expect(found.thumbs.map(({ t }) => t).slice(0, 2 * DURATION)).toEqual(
    [...Array(2 * DURATION).keys()].map((n) => n / 2),
  );
  expect(previews[0]).toMatchObject({ w: 480, h: 270, camera: false });

  // Only keyframes that count as an action feed the regions, so the quiet stretch between the two
  // procedures parts them.
  const actions = (await screenActions(found.keyframes, found.thumbs)).filter(({ action }) => action);
  const regions = densityRegions(
    actions.map(({ t }) => t),
    found.duration,
  );
  expect(regions).toMatchObject([
    { start: 0, end: 77.5 },
    { start: 283.5, end: 365.5 },
  ]);

  const segments = await engine.hear();
  expect(segments).toEqual(SPOKEN);
  // The regions come from the pictures alone and the segments from the sound alone. Here they have
  // to agree on one clock.
  for (const region of regions) expect(narrationScore(segments, region)).toMatchObject({ silent: false, pass: true });

  expect(await engine.headingsAt(found.keyframes)).toEqual(headingsOf(20));
  // Times outside the recording give the nearest picture: the last for 9999, the first for -1.
  expect(await engine.headingsAt([{ t: 9999 }, { t: -1 }])).toEqual(['Export finished', 'Home']);
  expect(await sharp(await engine.grabStill(1)).metadata()).toMatchObject({ ...SIZE, format: 'png' });
  engine.dispose();
  expect(openPages()).toEqual([]);
});

/** When the stored sound first gets loud. */
function firstSound(scratchDir: string): number {
  // A Buffer can be a view into a larger shared block. Copying it into a new Uint8Array gives a
  // block that starts at the first sample and holds nothing else.
  const samples = new Int16Array(new Uint8Array(readFileSync(path.join(scratchDir, 'audio16k.pcm'))).buffer);
  // The file has 16,000 samples a second, so sample 64,000 is second 4. Without any loud sample
  // the index is -1, which gives a time just below 0 and matches none of the expected ones.
  return samples.findIndex((sample) => Math.abs(sample) > 1000) / 16_000;
}

/**
 * Brings a still to the form of a thumbnail, one grey byte per pixel at the same size, so that the
 * two can be compared block by block.
 */
const thumbOf = (still: Buffer) => sharp(still).resize(THUMB_W, THUMB_H, { fit: 'fill' }).greyscale().raw().toBuffer();

test.for([
  { name: 'trimmed.mp4', changes: [0, 3, 11], speaksAt: 4, sampler: 'frames' },
  { name: 'late-sound.mp4', changes: SHORT_CHANGES, speaksAt: 3, sampler: 'frames' },
  // Without an edit list, the two pictures by which the encoder runs ahead delay the whole track.
  { name: 'fragmented.mp4', changes: SHORT_CHANGES.map((t) => t + 0.4), speaksAt: 1, sampler: 'frames' },
  { name: 'short.mov', changes: SHORT_CHANGES, speaksAt: 1, sampler: 'frames' },
  { name: 'turned.mp4', changes: SHORT_CHANGES, speaksAt: 1, sampler: 'frames' },
])('keyframes, stills and sound of $name keep one clock', async ({ name, changes, speaksAt, sampler }) => {
  // The test passes its own scratch folder because it reads the stored sound from it afterwards.
  const [engine, scratchDir] = [startEngine(), tempFolder()];
  const { keyframes, slices, thumbs } = await engine.analyze(recording(name), { scratchDir });
  expect(slices[0]?.stats).toMatchObject({ sampler });
  expect(keyframes).toMatchObject(momentsOf(changes));
  expect(await engine.headingsAt(keyframes)).toEqual(headingsOf(3));
  // Thumbnails and stills are made on separate calls. Comparing the pictures at 0 shows that both
  // have the same orientation and start, with a little room for scaling and compression.
  expect(maxBlockDiff(thumbs[0]?.px ?? new Uint8Array(), await thumbOf(await engine.grabStill(0)))).toBeLessThan(8);
  expect(firstSound(scratchDir)).toEqual(near(speaksAt, 0.15));
});

/**
 * A transcript that has one short sentence last for twenty seconds, which the made model returns
 * for the run with noise.
 */
const NOISE = [[{ start: 0.1, end: 20, text: "I'm sorry." }]];

test.for([
  ...TASK_RECORDINGS.map((task) => ({ ...task, sound: 'speech' })),
  ...TASK_RECORDINGS.slice(0, 1).map((task) => ({ ...task, sound: 'noise', windows: NOISE })),
])('$name with $sound becomes one SOP with all its steps', async ({ file, sentences, sound, windows }) => {
  const engine = startEngine({ models: modelsHolding(SPEECH_MODEL, madeSpeechModel(windows)) });
  const { begin, ended, held } = await startImportRig([], 'en', engine);
  await begin({}, file);
  // Checked before the steps, so that a failed import shows its message instead of an empty list.
  expect((await ended()).error).toBe('');
  const steps = held.map((draft) => draft.steps.map(([instruction]) => instruction));
  // The outer array has one entry because one SOP is expected. With speech the instructions must
  // be the spoken sentences; with noise there is no such wording, so only the number of steps is
  // compared.
  expect(sound === 'speech' ? steps : steps.map(({ length }) => length)).toEqual(
    sound === 'speech' ? [sentences] : [sentences.length],
  );
});

test.for([
  { name: 'trimmed.mp4', from: 0 },
  { name: 'turned.mp4', from: 5 },
])('what was cut out of $name is in no still, no keyframe and no sound', async ({ name, from }) => {
  // These ranges are what is kept: 2 and 7 seconds make the 9 expected below. In trimmed.mp4 the
  // second screen comes at 3 and the third at 11. Second 9 of the source lands at 2 and already
  // shows the second screen, and 11 lands at 4. That gives the changes 0, 2 and 4.
  const cut = cutRecording(recording(name), [
    [from, from + 2],
    [from + 9, from + 16],
  ]);
  const [engine, scratchDir] = [startEngine(), tempFolder({ 'cut.mp4': cut })];
  const { keyframes, duration } = await engine.analyze(path.join(scratchDir, 'cut.mp4'), { scratchDir });
  expect(duration).toEqual(near(9, 0.1));
  expect(keyframes).toMatchObject(momentsOf([0, 2, 4]));
  // The two extra stills lie just before a change and still have to show the screen before it.
  expect(await engine.headingsAt([...keyframes, { t: 1.9 }, { t: 3.9 }])).toEqual([...headingsOf(3), 'Home', 'Users']);
  expect(firstSound(scratchDir)).toEqual(near(5, 0.15));
  // 16,000 samples of two bytes are 32,000 bytes a second, so 9 seconds are 288,000 bytes.
  expect(statSync(path.join(scratchDir, 'audio16k.pcm')).size / 32_000).toEqual(near(9, 0.2));
});

test('without the model a silent recording is read, and a narrated one gets the sentence of the store', async () => {
  // Here the store knows the model's row but doesn't hold the model, unlike the default of
  // `startEngine`.
  const engine = startEngine({ models: startModels([rowFor(SPEECH_MODEL, madeSpeechModel())]) });
  await engine.analyze(recording('silent.mp4'));
  // Silence gives an empty transcript before the missing model matters.
  expect(await engine.hear()).toEqual([]);
  // Disposing isn't final: the next `analyze` uses the same engine again.
  engine.dispose();

  await engine.analyze(recording('short.mov'));
  await expect(engine.hear()).rejects.toThrow('Ostrel couldn’t download the speech model');
});

test('bad files get a sentence, and sound that cannot be decoded is logged as that', async () => {
  const engine = startEngine();
  // Keeps the first 60 percent of the bytes, so whatever the file stores at its end is lost.
  const half = (name: string) => readFileSync(recording(name)).subarray(0, readFileSync(recording(name)).length * 0.6);
  const files = { 'text.mp4': 'words '.repeat(999), 'no-index.mp4': half('silent.mp4'), 'cut.mov': half('short.mov') };
  const folder = tempFolder({ ...files, 'deleted.mp4': readFileSync(recording('silent.mp4')) });
  // An absolute name wins over the folder in `path.resolve`, so both made files and stored
  // recordings can be given. A failure comes back as its text; a success would come back as an
  // object and fail the text checks.
  const failureOf = (name: string, more = {}) => engine.analyze(path.resolve(folder, name), more).catch(String);

  for (const name of ['text.mp4', recording('sound-alone.mp4')]) {
    expect(await failureOf(name)).toContain('could not be opened. Export it as MP4');
  }
  for (const name of ['no-index.mp4', 'cut.mov']) expect(await failureOf(name)).toContain('its end is missing');
  // Deletes the file while it is being read. Progress can be reported more than once, and `force`
  // lets later calls find nothing.
  const onProgress = () => rmSync(path.join(folder, 'deleted.mp4'), { force: true });
  expect(await failureOf('deleted.mp4', { onProgress })).toMatch('The recording could not be found.');
  // A failed analysis has to close its pages by itself, as nothing has disposed of the engine yet.
  expect(openPages()).toEqual([]);

  // Sound without a decoder doesn't fail the analysis. The transcript is empty, and only the log
  // tells this from silence.
  await engine.analyze(recording('raw-sound.mov'));
  expect(await engine.hear()).toEqual([]);
  expect(engine.lines).toContain('[video] audio: decoder sowt');
});

function killHiddenBrowser(): void {
  // `-ww` keeps ps from cutting long command lines, in which the folder and `--type=` are looked
  // for.
  const processes = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,args='], { encoding: 'utf8' }).split('\n');
  const isOurs = (line: string) => line.includes(rig.home) && line.includes('browser-backstage');
  // Only the main process has no `--type=`. If none is found, the number is NaN and `process.kill`
  // throws instead of hitting another process.
  process.kill(
    Number.parseInt(processes.find((line) => isOurs(line) && !line.includes('--type=')) ?? '', 10),
    'SIGKILL',
  );
}

test.skipIf(process.platform === 'win32')(
  'the death of the hidden browser costs no still and no sentence',
  async () => {
    const engine = startEngine();
    await engine.analyze(recording('short.mov'));
    // Both are started but not awaited, so that they are under way when the browser dies.
    const [hearing, stills] = [engine.hear(), engine.headingsAt([{ t: 9 }, { t: 17 }])];
    // The kill has to fall into the transcription, so the test polls every 10 ms for the page
    // titled `asr`.
    await expect.poll(() => openPages().map(({ title }) => title), { interval: 10 }).toContain('asr');
    killHiddenBrowser();
    expect(await stills).toEqual(['Users', 'New user']);
    expect(await hearing).not.toEqual([]);
    // Shows that the kill really interrupted the transcription; otherwise the checks above could
    // pass without a restart.
    expect(engine.lines.join('\n')).toMatch(/transcription stopped .* started again/);
    expect(await engine.headingsAt([{ t: 1 }])).toEqual(['Home']);
  },
);

test('the pages are isolated and reach nothing else, and no other page reaches the recording', async () => {
  const engine = startEngine();
  await engine.analyze(recording('silent.mp4'));
  const [page] = openPages();
  // Gives source text to run inside a page. A fetch that fails outright becomes 'refused', so one
  // blocked address doesn't reject the whole `Promise.all`.
  const statusOf = (address: string) => `fetch('${address}').then(({ status }) => status, () => 'refused')`;
  // The query, with its question mark, is the key that the page's own address carries, ready to be
  // appended to a path.
  const key = await page?.run<string>('location.search');
  const addresses = [
    `/media${key}`,
    '/media',
    `/api/asr-next${key}`,
    '/api/still-next',
    '/models/whisper-base/config.json',
    '/..%2F..%2Fpackage.json',
    '/ort/ort.mjs',
    'https://example.com/',
  ];
  // An array in a template string is joined with commas, so each fetch becomes an element of its
  // own. The results follow `addresses`, shifted by one for `crossOriginIsolated`.
  const seen = await page?.run(`Promise.all([crossOriginIsolated, ${addresses.map(statusOf)}])`);
  expect(seen).toEqual([true, 200, 404, 404, 410, 404, 404, 404, 'refused']);

  const window = await openWindow(rig.desktop);
  // The key is the right one here, so the refusal must depend on which page asks and not on the
  // key alone.
  expect(await window.page.run(statusOf(loadableUrl(`ostrel-res://video/media${key}`)))).toBe('refused');
  await expect(window.page.load(`ostrel-res://video/media${key}`)).rejects.toThrow();
});
