// A whole video import beside the engine's own share of it, with the service writing by rule and no pacing.

import { execFile, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { type AiClient, createAiClient } from '../src/main/shell/ai/ai-client.ts';
import { RESOURCE_SCHEME } from '../src/main/shell/pages/resource-scheme.ts';
import type { VideoEngine } from '../src/main/video/engine/door.ts';
import { createVideoEngine } from '../src/main/video/engine/engine.ts';
import type { Pacer } from '../src/main/video/import/asking/pacer.ts';
import type { Gates } from '../src/main/video/import/contract.ts';
import type { ImportDestination } from '../src/main/video/import/pipeline/kept.ts';
import { videoToProcedures } from '../src/main/video/import/pipeline/pipeline.ts';
import { systemClock as clock } from '../src/shared/clock.ts';
import { startRig } from '../test/desktop/rig.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { TWO_PROCEDURES } from '../test/support/recordings.ts';
import { madeEngine, scenes } from '../test/support/video-import-rig.ts';
import { type Line, timed } from './line.ts';

const BUILD_DIR = path.join(import.meta.dirname, '../dist/pages/video-engine');
const BLOCK_MS = 20;
const log = () => {};
/**
 * Its promise can only fail, so it fits wherever an answer is expected. A question that comes up
 * after all ends the run with an error instead of leaving it waiting.
 */
const never = () => Promise.reject(new Error('Nobody is asked here.'));
/**
 * Go is given at once with privacy off, so a run has no cause to wait for a person.
 */
const gate: Gates = {
  onGo() {},
  awaitGo: async () => ({ hint: '', privacy: 'off', keepFaces: false }),
  awaitPrivacy: never,
  awaitChoice: never,
};

/**
 * The service gets a process of its own, so its work adds neither to the blocks nor to the memory
 * measured in this one. Stopping it is registered before waiting for its first message, which
 * carries the address and the token, so it ends even if that message goes wrong.
 */
async function startAi(folder: string, cleanUp: AsyncDisposableStack): Promise<AiClient> {
  const service = fork(path.join(import.meta.dirname, 'support/service-process.ts'), [path.join(folder, 'service')]);
  cleanUp.defer(() => void service.kill());
  const [{ url, token }] = await once(service, 'message');
  const ai = createAiClient({ fetch, serviceAddress: () => url, activeOrg: () => null, send() {}, clock });
  ai.setToken(token);
  return ai;
}

/** Answers the function that imports a recording and tells the times of the screens that it sent. */
async function importerIn(folder: string, ai: AiClient) {
  // One room serves all imports of a measurement, so their documents gather in the same home.
  const { documents } = await startRoom({ home: path.join(folder, 'home') });
  const destination: ImportDestination = {
    refusal: async () => null,
    // Writes start straight away, without waiting for a turn.
    asWrite: (work) => work(),
    newWorkingDir: documents.makeNewWorkingDir,
    hold: (document, wd) => documents.writeNew(document, wd, { hold: true }),
    noteForReview: never,
    holdProcess: async () => null,
  };
  // The real one would let it wait for the next minute.
  const pacer: Pacer = {
    // Calls go out the moment they are made and aren't counted, so what was spent stays at zero.
    session: () => ({ run: (_call, send) => send(), spent: () => ({ calls: 0, inputTokens: 0 }) }),
  };
  const reviewer = { warmUp() {}, review: never, close: async () => {} };
  const meta = { author: '', department: '', language: 'en' };

  return async (engine: VideoEngine, videoPath: string): Promise<number[]> => {
    // The same video is imported more than once; a new scratch folder each time keeps a run from
    // finding files of the one before.
    const order = { id: 'v1', videoPath, scratchDir: await mkdtemp(path.join(folder, 'scratch-')) };
    const video = videoToProcedures(order, { engine, ai, pacer, reviewer, destination, meta, clock, log });
    const sent: number[] = [];
    const { signal } = new AbortController();
    // The times are kept in the order in which the frames are reported. The release is awaited
    // too, so a timed import includes it.
    await video.run({ signal, gate, onProgress: (record) => record.stage === 'frame' && sent.push(record.t) });
    await video.release();
    return sent;
  };
}

/**
 * Takes work that has already started and looks at the memory of this whole process every 20 ms.
 * The work must last longer than that: without a single look the answer would be -Infinity.
 */
async function peakMegabytes(work: Promise<unknown>): Promise<number> {
  const seen: number[] = [];
  const looking = setInterval(() => seen.push(process.memoryUsage.rss() / 2 ** 20), 20);
  await work.finally(() => clearInterval(looking));
  return Math.max(...seen);
}

export async function measure(): Promise<Line[]> {
  await using cleanUp = new AsyncDisposableStack();
  const folder = await mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  cleanUp.defer(() => rm(folder, { recursive: true, force: true, maxRetries: 10 }));
  // Without sound: the speech model would count the same on both sides.
  const videoPath = path.join(folder, 'long.mp4');
  // Split at the spaces, so no option here may contain one; the paths are passed apart from it. At
  // 30 frames a second, -g 150 puts at most five seconds between keyframes.
  const how = '-an -vf scale=1920:1080,fps=30 -preset ultrafast -g 150'.split(' ');
  await Promise.all([
    promisify(execFile)('ffmpeg', ['-v', 'error', '-i', TWO_PROCEDURES, ...how, videoPath]),
    ensureBuilt(),
  ]);

  const { desktop } = cleanUp.adopt(await startRig({}, { schemes: [RESOURCE_SCHEME] }), (rig) => rig.stop());
  const engine = createVideoEngine({
    desktop,
    buildDir: BUILD_DIR,
    models: { ask: never, waitFor: never },
    clock,
    log,
  });
  // Registered after the rig, so the engine is disposed of while its desktop is still there.
  cleanUp.defer(() => engine.dispose());
  const importWith = await importerIn(folder, await startAi(folder, cleanUp));

  // This first import isn't timed. It tells which screens are sent, and it leaves both timed runs
  // to start with an engine that has been used before.
  const screens = await importWith(engine, videoPath);
  const whole = await timed(() => importWith(engine, videoPath));
  // The engine's share: one analysis, then a still for exactly the screens that the import sent,
  // one by one.
  const alone = await timed(async () => {
    await engine.analyzeVideo({ videoPath, scratchDir: folder, onPreview() {} });
    for (const t of screens) await engine.grabStill(t);
  });

  // One real still is taken from the recording and handed out for all made scenes, so the writing
  // carries pictures of true size without decoding any video.
  const still = await engine.grabStill(33);
  function write(count: number) {
    const made = madeEngine(scenes(20, count, (n) => `Click button ${n}.`));
    made.state.still = async () => still;
    return importWith(made.engine, videoPath);
  }
  // The small run has to come first. A process often keeps memory after a peak, so 200 screens
  // before it could raise the limit.
  const few = await peakMegabytes(write(40));
  // Not awaited here: the same promise is watched for memory and awaited again below for its
  // longest block, so one run gives both numbers.
  const writing = timed(() => write(200));
  const many = await peakMegabytes(writing);

  // The worse of the two counts, so neither the import nor the writing can hide a long block of
  // the other.
  const block = { ours: Math.max(whole.blockMs, (await writing).blockMs), limit: BLOCK_MS };
  return [
    {
      name: 'importing six minutes at 1080p',
      ours: whole.ms,
      limit: alone.ms,
      against: 'analysis and stills',
      aim: 1.3,
    },
    { name: 'memory while writing 200 screens', ours: many, limit: few, against: '40 screens', unit: 'MB', aim: 1.3 },
    { name: 'longest block in these', ...block, against: 'our own limit', aim: 1 },
  ];
}
