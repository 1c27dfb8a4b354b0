// The still page: it opens the recording first, tells its length and size, and from then on makes full-size pictures.
// One that is stuck or gone is replaced when there is work for it; a hung page would never end a reload.

import { numberWithin } from '../../../../shared/numbers.ts';
import { textOr, type Untested } from '../../../../shared/plain.ts';
import type { RecordingFacts } from '../../../../shared/video-engine.ts';
import { loadSharp } from '../../../pictures/load-sharp.ts';
import { UnreadableRecording } from '../check-recording.ts';
import { PassingError } from '../door.ts';
import type { Routes } from '../hidden-pages.ts';
import { empty } from '../replies.ts';
import type { EngineSurroundings } from '../surroundings.ts';
import { runTask, type Task } from '../task.ts';
import { createStillQueue } from './still-queue.ts';

const notOpened = () => new UnreadableRecording('The video could not be opened.');
/** Without a sign of life. A busy computer, or a recording on a slow disk, may take longer. */
const OPENING_MS = 30_000;
/**
 * At four bytes a pixel this lets one picture take up to 200,000,000 bytes. The limits in
 * `readFacts` alone would admit 16,384 × 16,384, which is 268,435,456 pixels.
 */
const MAX_PIXELS = 50_000_000;

/**
 * All three values must be there: one that is missing or outside its limits makes the whole answer
 * null, which `still-ready` treats as a lost page.
 */
function readFacts(given: Untested<RecordingFacts>): RecordingFacts | null {
  const duration = numberWithin(given.duration, 0.5, 1_000_000);
  const [width, height] = [numberWithin(given.width, 16, 16_384), numberWithin(given.height, 16, 16_384)];
  return duration && width && height ? { duration, width, height } : null;
}

/** `rgba` is null for a picture that cannot be the recording's. */
async function toPng(rgba: Buffer | null, { width, height }: RecordingFacts): Promise<Buffer> {
  // The raw pixels carry no size of their own, so their count has to match exactly: 1920 × 1080
  // needs 8,294,400 bytes. Null fails here too, because its length is undefined.
  if (rgba?.length !== width * height * 4) throw new Error('still refused');
  const sharp = await loadSharp();
  const picture = sharp(rgba, { raw: { width, height, channels: 4 } });
  return picture.removeAlpha().png().toBuffer();
}

export function createStillPage({ pages, recordingRoutes, clock, log }: EngineSurroundings, closed: AbortSignal) {
  let facts: RecordingFacts | null = null;
  let opening: Task<RecordingFacts> | null = null;
  let closePage: (() => void) | null = null;
  let stopPatience = () => {};
  // One-time wake-up call for requests that wait in `still-next`. It is replaced after each use.
  let news = Promise.withResolvers<void>();

  const queue = createStillQueue<Buffer>({
    clock,
    // Until the facts are known it is `open` that opens the page. The resolved promise has to be
    // replaced at once: a `still-next` that finds no work would otherwise loop on it without ever
    // pausing.
    onWork() {
      if (facts) openPage();
      news.resolve();
      news = Promise.withResolvers();
    },
    // The queue calls this before it takes the next still. So the hung page is gone by the time
    // `onWork` calls `openPage`, which would otherwise keep it.
    onStuck({ t, retrying }) {
      const outcome = retrying ? 'the still page was started again and it is asked for again' : 'it was given up';
      log(`a still at ${t}s took too long; ${outcome}`);
      dropPage();
    },
  });
  // Lets a waiting `still-next` leave its loop and answer 410.
  closed.addEventListener('abort', () => news.resolve());

  // Each call cancels the timer before it, so the 30 seconds count from the latest media request.
  // Once the facts are known no new timer is set.
  function waitForFacts(): void {
    stopPatience();
    if (!facts) stopPatience = clock.after(OPENING_MS, () => opening?.fail(new PassingError(notOpened().message)));
  }

  const routes: Routes = {
    ...recordingRoutes,
    media(call) {
      // After the opening has ended, its abort listener has already run, and nothing would stop a
      // timer that is started here.
      if (opening && !opening.signal.aborted) waitForFacts();
      return recordingRoutes.media?.(call);
    },
    async 'still-ready'(call) {
      const told = await call.json();
      const given = readFacts(told);
      if (!given) {
        log(`the still page: ${textOr(told.error, 'no length or size').slice(0, 200)}`);
        return onLost();
      }
      // The first facts stay in force, since stills are measured against them. Finishing a task
      // that has already ended changes nothing.
      facts ??= given;
      opening?.finish(facts);
    },
    // The work stays the current one until it is done, so an answer that reaches nobody loses nothing.
    async 'still-next'() {
      while (!closed.aborted && !queue.current()) await news.promise;
      return closed.aborted ? empty(410) : Response.json(queue.current());
    },
    async 'still-result'(call) {
      const known = facts;
      if (!known) return empty(400);
      const { width, height } = known;
      const fits = call.number('w') === width && call.number('h') === height && width * height <= MAX_PIXELS;
      // A picture of the wrong size is passed on as null and still ends the work: whoever asked
      // gets the rejection from `toPng` at once and need not wait for the timeout. An answer that
      // comes after its still has timed out has an old id, gets 404 and is not turned into a PNG.
      const rgba = fits ? await call.bytes(width * height * 4) : null;
      return empty(queue.done(call.number('id'), () => toPng(rgba, known)) ? 204 : 404);
    },
  };

  function openPage(): void {
    closePage ??= pages.open({ name: 'still', routes, signal: closed, onLost });
  }

  function dropPage(): void {
    closePage?.();
    closePage = null;
  }

  // The page is dropped here as well as in `onStuck`, because `queue.stuck` returns early when no
  // still is being worked on. After a successful opening, the call of `fail` has no effect.
  function onLost(): void {
    dropPage();
    opening?.fail(notOpened());
    queue.stuck();
  }

  function open(signal: AbortSignal): Promise<RecordingFacts> {
    return runTask(signal, (task) => {
      opening = task;
      waitForFacts();
      task.signal.addEventListener('abort', () => stopPatience());
      // The page hangs on `closed` and not on the task's signal, so it outlives the opening and
      // goes on to make stills.
      openPage();
    });
  }

  function logFigures(): void {
    const { made, medianMs, slowestMs, retried, gaveUp } = queue.stats();
    if (made + gaveUp === 0) return;
    const mishaps = `${retried ? `, ${retried} asked for again` : ''}${gaveUp ? `, ${gaveUp} given up` : ''}`;
    log(`stills: ${made} made, ${medianMs} ms each (median), slowest ${slowestMs} ms${mishaps}`);
  }

  return { open, ask: queue.ask, hurry: queue.hurry, failAll: queue.failAll, logFigures };
}
