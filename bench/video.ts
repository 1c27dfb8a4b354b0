// The video engine on made 1080p recordings, beside ffmpeg doing the least that gives the same pictures.

import { execFile } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { RESOURCE_SCHEME } from '../src/main/shell/pages/resource-scheme.ts';
import type { KeyframeSlice, VideoEngine } from '../src/main/video/engine/door.ts';
import { createVideoEngine } from '../src/main/video/engine/engine.ts';
import { screenActions } from '../src/main/video/signals/novelty.ts';
import { systemClock } from '../src/shared/clock.ts';
import { errorCode } from '../src/shared/errors.ts';
import { sum } from '../src/shared/numbers.ts';
import { startRig } from '../test/desktop/rig.ts';
import { TWO_PROCEDURES } from '../test/support/recordings.ts';
import { type Line, median, timed } from './line.ts';

const BUILD_DIR = path.join(import.meta.dirname, '../dist/pages/video-engine');
/**
 * Seconds into long.mp4, which lasts 600. They jump back and forth, so reading straight on doesn't
 * lead from one still to the next.
 */
const STILL_TIMES = [33, 307, 145, 571, 452];
const BLOCK_MS = 20;

const run = promisify(execFile);

/** In one folder, so that no argument holds a space. */
function makeRecordings(folder: string) {
  // Arguments in first go in whole, ahead of those split at spaces; that is how the source's path
  // may hold a space. Other names are relative to the folder. Overwriting must be allowed, since
  // dense.mp4 and still.png are written more than once.
  const ffmpeg = (args: string, ...first: string[]) =>
    run('ffmpeg', ['-v', 'error', '-y', ...first, ...args.split(' ')], { cwd: folder }).catch((error) => {
      throw errorCode(error) === 'ENOENT'
        ? new Error('Install ffmpeg: it makes the recordings and is the limit.')
        : error;
    });
  const encode = (name: string, seconds: number, how: string) =>
    ffmpeg(`-t ${seconds} ${how} -preset veryfast -g 150 -ar 48000 -ac 2 ${name}`, '-i', TWO_PROCEDURES);
  // ffmpeg counts the extra rounds, so ten times means a loop of 9. The streams are copied, not
  // encoded again, so a long recording costs little more than its short piece.
  const repeat = (name: string, times: number, as: string) =>
    ffmpeg(`-stream_loop ${times - 1} -i ${name} -c copy ${as}`);
  // Filler pads the stream up to the given rate, so the size follows from the rate even where the
  // picture hardly changes. For 50 MB that is 50 * 33 = 1,650 kilobits a second; over 4 * 60
  // seconds this makes about 49.5 MB.
  const filledTo = (kilobits: number) => `-b:v ${kilobits}k -maxrate ${kilobits}k -bufsize 9M -x264-params filler=1`;

  async function make(): Promise<void> {
    await encode('minute.mp4', 60, '-vf scale=1920:1080,fps=30');
    await repeat('minute.mp4', 10, 'long.mp4');
    // One after the other, because both sizes go through the same dense.mp4.
    for (const megabytes of [50, 500]) {
      await encode('dense.mp4', 60, filledTo(megabytes * 33));
      await repeat('dense.mp4', 4, `${megabytes}.mp4`);
    }
    await encode('busy.mp4', 80, '-s 640x360');
    // 45 times 80 seconds are 3,600, an hour.
    await repeat('busy.mp4', 45, 'hour.mp4');
  }
  return { make, ffmpeg };
}

/** Of all processes of the hidden browser; pages that they share count once for each. */
async function hiddenMegabytes(home: string): Promise<number> {
  // The filter below needs the whole command line, so -ww keeps ps from cutting it off. The sizes
  // come in kilobytes, hence the division by 1,024.
  const { stdout } = await run('ps', ['-A', '-ww', '-o', 'rss=,args='], { maxBuffer: 2 ** 26 });
  const ours = stdout.split('\n').filter((line) => line.includes(home) && line.includes('browser-backstage'));
  return sum(ours.map((line) => Number.parseInt(line, 10))) / 1024;
}

async function peakMegabytes(home: string, work: Promise<unknown>): Promise<number> {
  let peak = 0;
  const looking = setInterval(async () => {
    // Awaited before peak is read. Looks can overlap when ps is slow, and a peak read before the
    // wait could overwrite a higher one found meanwhile.
    const now = await hiddenMegabytes(home);
    peak = Math.max(peak, now);
  }, 250);
  await work.finally(() => clearInterval(looking));
  return peak;
}

async function analyze(engine: VideoEngine, scratchDir: string, name: string): Promise<void> {
  // The engine is used again right after this, so dispose has to leave it able to start anew.
  engine.dispose();
  const slices: KeyframeSlice[] = [];
  const onKeyframeSlice = (slice: KeyframeSlice) => slices.push(slice);
  await engine.analyzeVideo({ videoPath: path.join(scratchDir, name), scratchDir, onKeyframeSlice, onPreview() {} });
  // Sorted by their start before they are joined, so keyframes and thumbs both run in the order of
  // the recording, whatever order the slices came in.
  slices.sort((a, b) => a.from - b.from);
  await screenActions(
    slices.flatMap(({ keyframes }) => keyframes),
    slices.flatMap(({ thumbs }) => thumbs),
  );
}

export async function measure(): Promise<Line[]> {
  await using cleanUp = new AsyncDisposableStack();
  const folder = mkdtempSync(path.join(os.tmpdir(), 'ostrel-video-'));
  cleanUp.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10 }));
  const { make, ffmpeg } = makeRecordings(folder);
  await Promise.all([make(), ensureBuilt()]);

  const { desktop, home } = cleanUp.adopt(await startRig({}, { schemes: [RESOURCE_SCHEME] }), (rig) => rig.stop());
  // Speech is answered with a refusal instead of an exception, so no time for a model is in these
  // numbers.
  const noModel = async () => ({ ok: false, error: 'Nothing is heard here.', downloading: false }) as const;
  const models = { ask: noModel, waitFor: noModel };
  const engine = createVideoEngine({ desktop, buildDir: BUILD_DIR, models, clock: systemClock, log() {} });
  cleanUp.defer(() => engine.dispose());
  const read = (name: string) => analyze(engine, folder, name);

  const { blockMs } = await timed(() => read('hour.mp4'));
  // The awaits in the list run in turn, so the large recording starts only when the small one is
  // done.
  const [small, large] = [await peakMegabytes(home, read('50.mp4')), await peakMegabytes(home, read('500.mp4'))];
  // ffmpeg decodes the whole recording here and throws the result away.
  const [ours, bare] = [await timed(() => read('long.mp4')), await timed(() => ffmpeg('-i long.mp4 -f null -'))];
  const stills: Record<'ours' | 'bare', number[]> = { ours: [], bare: [] };
  // grabStill names no file: it takes from the recording analyzed last. So long.mp4 must stay the
  // last one read before this loop.
  for (const t of STILL_TIMES) {
    stills.ours.push((await timed(() => engine.grabStill(t))).ms);
    // Before -i, -ss jumps to the place in the input; after it, ffmpeg would decode everything up
    // to there.
    stills.bare.push((await timed(() => ffmpeg(`-ss ${t} -i long.mp4 -frames:v 1 still.png`))).ms);
  }

  return [
    { name: 'reading ten minutes at 1080p', ours: ours.ms, limit: bare.ms, against: 'ffmpeg -f null', aim: 2.5 },
    { name: 'a still as PNG', ours: median(stills.ours), limit: median(stills.bare), against: 'ffmpeg -ss', aim: 1 },
    { name: 'hidden browser, 500 MB recording', ours: large, limit: small, against: '50 MB', unit: 'MB', aim: 1.3 },
    {
      name: 'longest block during an hour’s recording',
      ours: blockMs,
      limit: BLOCK_MS,
      against: 'our own limit',
      aim: 1,
    },
  ];
}
