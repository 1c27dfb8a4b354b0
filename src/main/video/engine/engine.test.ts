/*
 * Drives the video engine from the outside, with pages that the test plays itself and a clock that
 * it moves by hand. `startEngine` builds an engine around a 5 MiB file, `opened` brings an
 * analysis to where its pages are reading, and `analysed` takes it to its end; stills and
 * transcriptions can only follow that. The tests then let pages answer, hang or crash, and check
 * the sentence that the caller gets. Many also check that no page and no timer is left behind.
 */
import { rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { modelsHolding, rowFor, startLocalHub, startModels } from '../../../../test/support/local-hub.ts';
import { type PlayedPage, playedPages } from '../../../../test/support/played-pages.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { SPEECH_MODEL } from '../../models/model-rows.ts';
import { checkRecording } from './check-recording.ts';
import { type AnalysisRequest, STILL_PRI, type TranscriptionRequest } from './door.ts';
import { createVideoEngine, type EngineDeps } from './engine.ts';

const MIB = 2 ** 20;
/**
 * 100 s make two slices for the decode pages, 0 to 60 and 60 to 100, which the tests on dead and
 * slow pages count on.
 */
const FACTS = { duration: 100, width: 16, height: 16 };
/**
 * Four bytes for each of 16 by 16 pixels, 1024 in all, which is the length that a still of this
 * size must have.
 */
const PIXELS = new Uint8Array(16 * 16 * 4);
const MODEL = { 'config.json': '{}' };
/**
 * Both endings are marked cancelled; only the sentence tells a cancel from a closed recording.
 */
const CANCELLED = { message: 'The import was cancelled.', cancelled: true };
const CLOSED = { message: 'The recording is closed.', cancelled: true };

/** 40 s of short beeps: speech for two windows. */
const BEEPS = Int16Array.from({ length: 40 * 16_000 }, (_, at) => (at % 8000 < 4000 ? 9000 * Math.sin(at) : 0));
/**
 * Handles the rejection at once and turns it into a value. A promise that fails while the test is
 * still busy elsewhere is then not reported as unhandled, and one that succeeds is recognised by
 * its text.
 */
const failureOf = (work: Promise<unknown>) =>
  work.then(
    () => 'no failure',
    (error: unknown) => error,
  );

function startEngine(models: EngineDeps['models'] = modelsHolding(SPEECH_MODEL, MODEL)) {
  const [{ desktop, open, pageNamed }, clock] = [playedPages(), fakeClock()];
  const lines: string[] = [];
  const engine = createVideoEngine({ desktop, clock, models, buildDir: tempFolder(), log: (line) => lines.push(line) });
  // The ending in capitals is accepted because `checkRecording` compares it in lower case.
  const scratchDir = tempFolder({ 'a.MP4': new Uint8Array(5 * MIB) });
  const videoPath = path.join(scratchDir, 'a.MP4');
  const analyze = (more: Partial<AnalysisRequest> = {}) => engine.analyzeVideo({ videoPath, scratchDir, ...more });

  async function opened(more: Partial<AnalysisRequest> = {}) {
    const ended = failureOf(analyze(more));
    await (await pageNamed('still')).call('still-ready', FACTS);
    // `ended` travels inside an object on purpose: an async function that returned the promise
    // itself would wait for the analysis to end, which needs the answers that the test has yet to
    // give.
    return { ended, audio: await pageNamed('audio') };
  }

  async function analysed(more: Partial<AnalysisRequest> = {}) {
    const { ended, audio } = await opened(more);
    // An empty result is enough for a slice to count as read.
    for (const page of open('decode')) await page.call('slice-result', {});
    // The samples go over as raw bytes, two for each: 640,000 samples are 1,280,000 bytes.
    await audio.call('audio-block', new Uint8Array(BEEPS.buffer));
    await audio.call('audio-done', { ok: true });
    expect(await ended).toBe('no failure');
  }

  const transcribe = (more: Partial<TranscriptionRequest> = {}) =>
    engine.transcribeRanges({ ranges: [{ start: 0, end: 100 }], ...more });

  return { ...engine, clock, lines, open, pageNamed, videoPath, scratchDir, analyze, opened, analysed, transcribe };
}

type Engine = ReturnType<typeof startEngine>;

test('what is no recording gets a sentence', async () => {
  // The sizes lie on both sides of the limit: 1024 bytes pass and 1023 do not. The link fails
  // although its target is good, because `lstat` looks at the link itself.
  const folder = tempFolder({ 'a.mov': new Uint8Array(1024), 'small.mov': new Uint8Array(1023), 'a.txt': '' });
  symlinkSync(path.join(folder, 'a.mov'), path.join(folder, 'link.mov'));
  const check = (name: string) => checkRecording(path.join(folder, name));
  expect(await check('a.mov')).toBe(1024);
  await expect(checkRecording('a.mov')).rejects.toThrow('Not a video file path.');
  await expect(check('a.txt')).rejects.toThrow('This file type is not a supported video.');
  for (const name of ['small.mov', 'link.mov']) await expect(check(name)).rejects.toThrow('Not a video file.');
  await expect(check('missing.mov')).rejects.toThrow('The recording could not be found.');
});

describe.for(['cancel', 'dispose'] as const)('%s', (ending) => {
  // Each entry brings the engine to one state and answers the work that is then under way. The
  // array keeps the outer promise from waiting for that work.
  const states: Record<string, (engine: Engine) => Promise<Promise<unknown>[]>> = {
    'before the first page': async (engine) => [failureOf(engine.analyze())],
    async 'while opening'(engine) {
      const ended = failureOf(engine.analyze());
      await engine.pageNamed('still');
      return [ended];
    },
    'while reading': async (engine) => [(await engine.opened()).ended, failureOf(engine.grabStill(1))],
    async 'while listening and drawing'(engine) {
      await engine.analysed();
      const work = [engine.transcribe(), engine.grabStill(1), engine.grabStill(2)].map(failureOf);
      await engine.pageNamed('asr');
      return work;
    },
  };

  test.for(Object.entries(states))('%s ends all work at once and leaves no page or timer', async ([, reach]) => {
    const engine = startEngine();
    const work = await reach(engine);
    engine[ending]();
    for (const ended of work) expect(await ended).toMatchObject(ending === 'cancel' ? CANCELLED : CLOSED);
    // A cancel leaves a recording open that was read to its end, so only after this may no page be
    // left.
    engine.dispose();
    expect([engine.open(), engine.clock.pending()]).toEqual([[], 0]);
    // A whole new analysis shows that the engine can be used again after either ending.
    await engine.analysed();
  });
});

test('another owner touches nothing, and a page of the last recording reaches nothing of the next', async () => {
  // The two tokens look alike but are different objects, and a token counts only as the very
  // object that the recording was opened with.
  const [engine, owner, other] = [startEngine(), {}, {}];
  const { audio, ended } = await engine.opened({ owner });
  engine.cancel(other);
  engine.dispose(other);
  await expect(engine.analyze({ owner })).rejects.toThrow('Another recording is being analysed.');
  expect(await failureOf(engine.grabStill(1, { owner: other }))).toMatchObject({ cancelled: true });
  await expect(engine.transcribe({ owner: other })).rejects.toThrow('No recording is open.');
  // Three bytes are no whole number of 16-bit samples. The 400 also shows that the page is still
  // being served after the other owner's calls; a page that is gone gets 410.
  expect(await audio.status('audio-block', new Uint8Array(3))).toBe(400);

  engine.cancel(owner);
  await ended;
  await engine.opened({ owner: other });
  // Another recording is open by now, and the old page may neither report to it nor read its file.
  expect([await audio.status('audio-done', { ok: true }), await audio.status('media')]).toEqual([410, 404]);
});

// A range without an end is cut at 4 MiB, so 'bytes=0-' ends at 4194303. One with an end is only
// held to the file's last byte. A start at the file's size is refused with 416, and a range
// counted from the end is answered with the whole file.
test.for([
  ['bytes=10-19', 206, `bytes 10-19/${5 * MIB}`, 10],
  ['bytes=0-', 206, `bytes 0-${4 * MIB - 1}/${5 * MIB}`, 4 * MIB],
  ['bytes=1-99999999', 206, `bytes 1-${5 * MIB - 1}/${5 * MIB}`, 5 * MIB - 1],
  [`bytes=${5 * MIB}-`, 416, `bytes */${5 * MIB}`, 0],
  ['bytes=-100', 200, null, 5 * MIB],
] as const)('the range %s', async ([range, ...expected]) => {
  const answer = await (await startEngine().opened()).audio.call('media', undefined, { range });
  const { byteLength } = await answer.arrayBuffer();
  expect([answer.status, answer.headers.get('content-range'), byteLength]).toEqual(expected);
});

describe('the analysis', () => {
  const firstDecodePage = (engine: Engine) => engine.open('decode')[0];
  // Each case has a name, what happens to the opened analysis, and a part of the sentence that
  // must come of it.
  const cases: [string, (engine: Engine, audio: PlayedPage) => unknown, string][] = [
    ['a page that fails', (engine) => firstDecodePage(engine)?.call('slice-result', { error: 'x' }), 'be decoded.'],
    ['missing thumbs', (engine) => firstDecodePage(engine)?.call('slice-result', { thumbTimes: [1] }), 'be decoded.'],
    ['an audio page that hangs', (engine) => engine.clock.advance(62_000), 'audio could not be read.'],
    ['an audio page that dies', (_, audio) => audio.crash(), 'audio could not be read.'],
    [
      'sound that cannot be stored',
      (engine, audio) => {
        // Without its folder the sound has nowhere to go, so the block fails on the disk though
        // its two bytes are one whole sample.
        rmSync(engine.scratchDir, { recursive: true });
        return audio.call('audio-block', new Uint8Array(2));
      },
      'audio could not be read.',
    ],
    [
      'pages that keep stalling',
      (engine, audio) => audio.call('audio-done', { ok: true }).then(() => engine.clock.advance(13 * 62_000)),
      'playback keeps stopping.',
    ],
  ];

  test.for(cases)('fails with a sentence after %s', async ([, happen, sentence]) => {
    const engine = startEngine();
    const { ended, audio } = await engine.opened();
    await happen(engine, audio);
    expect(String(await ended)).toContain(sentence);
    // Nobody has called `dispose` here: an analysis that fails must clean up after itself.
    expect([engine.open(), engine.clock.pending()]).toEqual([[], 0]);
  });

  test('gives up on a still page that no longer reads the recording', async () => {
    const engine = startEngine();
    const ended = failureOf(engine.analyze());
    const still = await engine.pageNamed('still');
    // The read after 20 s starts the wait anew. At 40 s the page is therefore still open, and 10 s
    // later, 30 s after its last read, it is given up.
    await engine.clock.advance(20_000);
    await still.call('media', undefined, { range: 'bytes=0-9' }).then((answer) => answer.arrayBuffer());
    await engine.clock.advance(20_000);
    expect(engine.open('still')).toHaveLength(1);
    await engine.clock.advance(10_000);
    expect(await ended).toMatchObject({ message: expect.stringContaining('Export it as MP4') });
  });

  test('reads the slice of a dead page again, and spares a page that is still on its way to its slice', async () => {
    const [engine, onKeyframeSlice] = [startEngine(), vi.fn()];
    const { ended, audio } = await engine.opened({ onKeyframeSlice });
    // A recording without sound is no failure; the analysis then waits for the picture alone.
    await audio.call('audio-done', { noAudio: true });
    const [dead, slow] = engine.open('decode');
    dead?.crash();
    // The page reports 1 to 4 s while its slice begins at 60. Moving on is what keeps it alive for
    // these 40 s, not having reached the slice.
    for (const t of [1, 2, 3, 4]) {
      await engine.clock.advance(10_000);
      await slow?.call(`progress?t=${t}`);
    }
    expect(await dead?.status('slice-result', {})).toBe(410);
    // The moment 59 lies before this page's slice and is dropped. Of the other keyframe, `frac`
    // and `box` don't hold what they should and become null, while the good `flat` stays.
    const keyframes = [{ t: 59 }, { t: 61, frac: 7, flat: 0.5, box: { x0: 'left' } }];
    expect(await slow?.status('slice-result', { keyframes })).toBe(204);
    await (await engine.pageNamed('decode')).call('slice-result', {});
    expect(await ended).toBe('no failure');
    // The slices come in the order in which they are finished, so the one that had to be read
    // again is last.
    expect(onKeyframeSlice.mock.calls.flat()).toMatchObject([
      { from: 60, to: 100, keyframes: [{ t: 61, frac: null, flat: 0.5, box: null }] },
      { from: 0, to: 60 },
    ]);
  });

  test('passes on previews that fit, five a second at most', async () => {
    const [engine, onPreview] = [startEngine(), vi.fn()];
    await engine.opened({ onPreview });
    const send = (t: number, h = 270) =>
      firstDecodePage(engine)?.call(`preview?t=${t}&w=480&h=${h}&b=0,0,640,360&f=0.2`, new Uint8Array(480 * 270 * 4));
    // The body is made for 270 rows, so with 200 stated it doesn't fit and is dropped. That uses
    // up no turn: the second passes straight away, and the third is too early because the clock
    // hasn't moved.
    await send(1, 200);
    await send(2);
    await send(3);
    expect(onPreview.mock.calls.flat()).toMatchObject([{ t: 2, camera: true, box: { x1: 640, y1: 360 } }]);
  });
});

describe('stills', () => {
  // Plays one turn of the still page: takes the next order, sends the pixels back under its id,
  // and answers which moment was asked for. The page is looked up each time, as a new one may have
  // taken its place.
  async function drawNext(engine: Engine, pixels = PIXELS): Promise<number> {
    const page = await engine.pageNamed('still');
    const { id, t } = JSON.parse(await (await page.call('still-next')).text());
    await page.call(`still-result?id=${id}&w=16&h=16`, pixels);
    return t;
  }

  test('are made once each, the most urgent first', async () => {
    const engine = startEngine();
    await engine.analysed();
    const stills = [1, 2, 3, 4].map((t) => engine.grabStill(t));
    stills.push(engine.grabStill(4, { pri: STILL_PRI.now }));
    engine.hurryStill(3, STILL_PRI.soon);
    const order = [await drawNext(engine), await drawNext(engine), await drawNext(engine), await drawNext(engine)];
    // The first request keeps its turn although 4 has become more urgent. Then come 4 with `now`,
    // 3 hurried to `soon`, and 2, for which nobody has pressed.
    expect(order).toEqual([1, 4, 3, 2]);
    // Five requests but four pictures: both requests for 4 get the same buffer.
    expect(new Set(await Promise.all(stills)).size).toBe(4);

    const refused = failureOf(engine.grabStill(5));
    // Four bytes short, 1020 instead of 1024, so the picture is refused and the request fails.
    await drawNext(engine, PIXELS.subarray(4));
    expect(await refused).toMatchObject({ message: 'still refused' });
  });

  test('get a new page when theirs hangs or dies, and are given up the third time', async () => {
    const engine = startEngine();
    await engine.analysed();
    // The first still loses a page three times: it hangs, dies and hangs again. That makes two new
    // attempts and then giving up, as the log says at the end, while the second still waits behind
    // it and is made.
    const [lost, next] = [failureOf(engine.grabStill(1)), engine.grabStill(2)];
    const hung = await engine.pageNamed('still');
    await engine.clock.advance(45_000);
    expect(hung.isOpen).toBe(false);
    (await engine.pageNamed('still')).crash();
    await engine.clock.advance(45_000);
    expect(await lost).toMatchObject({ message: 'still timed out' });
    expect(await drawNext(engine)).toBe(2);
    await next;
    engine.dispose();
    expect(engine.lines.at(-1)).toMatch(/stills: 1 made, .* 2 asked for again, 1 given up$/);
  });
});

describe('a transcription', () => {
  const takeWindow = async (page: PlayedPage) => Number((await page.call('asr-next')).headers.get('x-window'));
  const answer = (page: PlayedPage, id: number) => page.status('asr-result', { id, chunks: [] });

  test('hands the windows of a dead page to a new one, and counts each once', async () => {
    const [engine, onTranscriptWindow] = [startEngine(), vi.fn()];
    await engine.analysed({ plan: { asrWorkers: 4 }, language: 'de' });
    const running = engine.transcribe({ onTranscriptWindow });
    await expect(engine.transcribe()).rejects.toThrow('A transcription is already running.');
    const first = await engine.pageNamed('asr');
    // Four workers are planned but the page is told two, as many as there are windows. The
    // language was given with the analysis and is remembered until now.
    expect(await (await first.call('asr-config')).json()).toMatchObject({ workers: 2, language: 'de' });
    expect([await takeWindow(first), await takeWindow(first)]).toEqual([0, 1]);
    // The second answer to the same window is refused, so it can't be handed on twice.
    expect([await answer(first, 0), await answer(first, 0)]).toEqual([204, 400]);
    first.crash();

    const second = await engine.pageNamed('asr');
    // The dead page's late answer counts for nothing. The new page gets window 1, which was still
    // open, and not window 0 again.
    expect([await answer(first, 1), await takeWindow(second), await answer(second, 1)]).toEqual([410, 1, 204]);
    await running;
    expect(onTranscriptWindow.mock.calls.flat()).toMatchObject([
      { id: 0, from: 0 },
      { id: 1, to: 40 },
    ]);
    expect(engine.open('asr')).toEqual([]);
  });

  // A clean exit ends the run at the first page. After another kind of crash one new page is
  // tried, and when that dies too, the sentence gives the reason of the last one.
  test.for<[string, (engine: Engine, page: PlayedPage) => unknown]>([
    ['Transcription stopped responding.', (engine) => engine.clock.advance(182_000)],
    ['Transcription failed: no memory', (_, page) => page.call('asr-error', { error: 'no memory' })],
    ['Transcription stopped (clean-exit).', (_, page) => page.crash('clean-exit')],
    [
      'Transcription stopped (killed).',
      async (engine, page) => {
        page.crash();
        (await engine.pageNamed('asr')).crash('killed');
      },
    ],
  ])('ends with "%s", also before it has asked for a window', async ([message, happen]) => {
    const engine = startEngine();
    await engine.analysed();
    const ended = failureOf(engine.transcribe());
    await happen(engine, await engine.pageNamed('asr'));
    expect(await ended).toMatchObject({ message });
    // The recording stays open after a failed transcription, so it is the speech pages that must
    // be gone, and every timer with them.
    expect([engine.open('asr'), engine.clock.pending()]).toEqual([[], 0]);
  });

  test('waits for the model that the analysis has asked for, tells how far it is, and can be cancelled', async () => {
    const hub = await startLocalHub({ [`${SPEECH_MODEL}/config.json`]: '{}' });
    hub.halfway = 'hold';
    const engine = startEngine(startModels([rowFor(SPEECH_MODEL, MODEL)], { hub: hub.url }));
    await engine.analysed();
    // The request arrives before any transcription is asked for, so it is the analysis that has
    // started the download.
    await expect.poll(() => hub.requests).toHaveLength(1);
    const onModelProgress = vi.fn();
    const ended = failureOf(engine.transcribe({ onModelProgress }));
    await expect.poll(() => onModelProgress.mock.lastCall).toEqual(['The speech model is still downloading (50 %).']);
    // The download is still held halfway, so the cancel must end the wait itself.
    engine.cancel();
    expect(await ended).toMatchObject(CANCELLED);
  });
});
