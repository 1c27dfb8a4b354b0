// The blurs of one capture: they are kept in its state, and a moment after each change they are baked into cover files,
// which are sent in place of the screenshots. The state never names a cover that is not on the disk.

import { readFile, rm } from 'node:fs/promises';
import { savedBlurs } from '../../../shared/blurs.ts';
import type { CaptureFrame, CaptureState } from '../../../shared/capture.ts';
import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { SessionStore } from '../../capture/session/session-store.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sideBySide } from '../../kit/side-by-side.ts';
import { writeFileSafely } from '../../kit/write-file.ts';
import type { StepBlur, StepBlurDeps } from '../session/session.ts';
import {
  blursDamaged,
  blursSig,
  brushOf,
  coveredBoxes,
  coverNumber,
  framesOfCapture,
  hasCover,
  keyOfFrame,
} from './capture-record.ts';

/**
 * A bake waits this long after the latest change, but BAKE_AT_MOST_MS counts from the first change
 * that still waits for one. A steady run of changes can thus delay the covers, though not without
 * end.
 */
const BAKE_DELAY_MS = 300;
const BAKE_AT_MOST_MS = 1500;
/**
 * The covers of one group are in the state before the next group begins, so a bake that is cut
 * short keeps the groups it has finished.
 */
const CHUNK = 8;

export interface CaptureCoversDeps {
  store: Pick<SessionStore, 'read' | 'write'>;
  openSession(own: Pick<StepBlurDeps, 'restore' | 'onChange'>): StepBlur;
  clock: Clock;
  log: LogLine;
}

type Cover = Pick<CaptureFrame, 'blurred_image_path' | 'cover_boxes' | 'cover_of'>;

export const sidOf = ({ session_id = '' }: CaptureState): string => session_id;

/** What the covers of lost blurs hid stays hidden: new covers are drawn on them. */
function withLossKept(state: CaptureState): CaptureState {
  // Without its blurs, the old cover alone still shows what was hidden. As the frame's brush
  // picture it is what brushOf gives, so takeFrames loads it as the base of later covers, and
  // putCovers doesn't remove it.
  const keep = (frame: CaptureFrame) =>
    hasCover(frame) ? { ...frame, brush_image_path: frame.blurred_image_path ?? undefined } : frame;
  const frames = savedBlurs(state.blurs).whole ? state.frames : state.frames.map(keep);
  return { ...state, frames, ...(blursDamaged(state) && { blurs_lost: true }) };
}

export type CaptureCovers = ReturnType<typeof openCaptureCovers>;

export function openCaptureCovers({ store, openSession, clock, log }: CaptureCoversDeps) {
  const opening = store.read();
  const sid = sidOf(opening);
  const logFailure = (what: string) => (error: unknown) => log(`[blur] ${what}: ${errorMessage(error).slice(0, 160)}`);
  // Numbering goes on from the highest cover that the state names: after cover-3 and cover-7 comes
  // cover-8. Starting again at 1 could overwrite a file that a frame still sends.
  let lastCover = Math.max(0, ...opening.frames.map((frame) => coverNumber(frame) ?? 0));
  let baked = 0;
  let cleanRev = -1;
  let timer: { cancel(): void; dueAt: number } | null = null;
  let running: Promise<boolean> | null = null;
  let waiting: Promise<boolean> | null = null;

  /** False when another capture has taken this one's place. */
  function update(change: (state: CaptureState) => CaptureState): boolean {
    const state = store.read();
    // Without a session id two captures can't be told apart, so one that has no frames left counts
    // as gone.
    if (sidOf(state) !== sid || (!sid && state.frames.length === 0)) return false;
    const next = change(state);
    // JSON leaves out undefined fields, so setting a missing field to undefined is no change and
    // causes no write.
    if (JSON.stringify(next) !== JSON.stringify(state)) store.write(next);
    return true;
  }

  /** A capture in which nobody blurs is never written to. */
  const withBlurs = (state: CaptureState): CaptureState =>
    session.count() === 0 && state.blurs === undefined ? state : { ...state, blurs: session.snapshot() };

  // The old covers must be recorded as brush pictures before the session can set off a bake that
  // would replace them.
  update(withLossKept);
  const session = openSession({
    restore: opening.blurs,
    onChange(what) {
      try {
        if (what !== 'read') update(withBlurs);
      } catch (error) {
        logFailure('the capture’s blurs could not be kept')(error);
      }
      // This also runs after a failed write: the end of the bake tries to store the blurs again.
      // What was merely read is stored there too.
      scheduleBake();
    },
  });

  function scheduleBake(): void {
    timer?.cancel();
    // The cancelled timer hands on its deadline. With a first change at 0 ms and another at 1400
    // ms, the delay is 100 ms and not 300. Once bake has set the timer to null, the next change
    // gets a new deadline.
    const dueAt = timer?.dueAt ?? clock.elapsed() + BAKE_AT_MOST_MS;
    const delay = Math.max(0, Math.min(BAKE_DELAY_MS, dueAt - clock.elapsed()));
    timer = { dueAt, cancel: clock.after(delay, () => void bakeQuietly()) };
  }

  function needsCover(frame: CaptureFrame): boolean {
    const key = keyOfFrame(frame);
    const boxes = session.boxesOn(key);
    // A frame with nothing to hide is left to staleCovers, which takes its cover away.
    if (boxes.length === 0) return false;
    // A cover is redrawn when it was made from another picture or hides other boxes. If its file
    // is gone, coveredBoxes gives none, so the texts differ and it is drawn again.
    return frame.cover_of !== session.picture(key)?.sig || String(coveredBoxes(frame)) !== String(boxes);
  }

  async function writeCover(frame: CaptureFrame, number: number): Promise<[string, Cover][]> {
    const cover = await session.bake(keyOfFrame(frame));
    // The session may have closed during the bake. After that putCovers neither records nor
    // removes files, so one written now would be left lying.
    if (!cover || session.isClosed()) return [];
    // For shot.png and number 4 this is shot.png.cover-4.png, from which coverNumber reads the 4
    // again. Frames baked together share the number, and the image path keeps their names apart.
    const file = `${frame.image_path}.cover-${number}.png`;
    await writeFileSafely(file, cover.picture, { mode: 0o600 });
    return [[frame.image_path, { blurred_image_path: file, cover_boxes: cover.boxes, cover_of: cover.sig }]];
  }

  /** Gives frames new covers, or none. Then it removes every file of the change that the state does not name. */
  async function putCovers(covers: Map<string, Cover>): Promise<boolean> {
    const files = [...covers.values()].map((cover) => cover.blurred_image_path);
    function put(frame: CaptureFrame): CaptureFrame {
      const cover = covers.get(frame.image_path);
      if (cover && hasCover(frame)) files.push(frame.blurred_image_path);
      // brushOf has to see the frame as it was: once a cover stands in blurred_image_path, a
      // brushed picture there could no longer be found.
      return cover ? { ...frame, brush_image_path: brushOf(frame), ...cover } : frame;
    }
    const isOwn = !session.isClosed() && update((state) => ({ ...state, frames: state.frames.map(put) }));
    if (isOwn) baked++;
    // This is read after the update. If the capture was replaced, its new covers are named nowhere
    // and are removed; otherwise the replaced ones go, except those that now serve as brush
    // pictures.
    const named = store.read().frames.flatMap((frame) => [frame.blurred_image_path, frame.brush_image_path]);
    // A session that has followed this one may be writing under the same name.
    const unwanted = session.isClosed() ? [] : files.filter((file) => !named.includes(file));
    await Promise.allSettled(unwanted.map((file) => file && rm(file)));
    return isOwn;
  }

  function staleCovers(): Map<string, Cover> {
    // Having no boxes counts only for a picture that the session holds. For one it doesn't hold,
    // the cover stays.
    const isBare = (key: string) => session.picture(key) && session.boxesOn(key).length === 0;
    const stale = framesOfCapture(store.read()).filter(
      (frame) => hasCover(frame) && frame.blurred_image_path !== brushOf(frame) && isBare(keyOfFrame(frame)),
    );
    const none = { cover_boxes: undefined, cover_of: undefined };
    return new Map(stale.map((frame) => [frame.image_path, { blurred_image_path: brushOf(frame), ...none }]));
  }

  /** Lets a capture leave after a restart without being read again. */
  function withSearchDone(state: CaptureState): CaptureState {
    // Only a session that has opened pictures and finished its search may record a result, as an
    // empty unread list would otherwise look like success.
    if (state.blurs === undefined || !session.scanned() || session.opened() === 0) return state;
    const keys = framesOfCapture(state).map(keyOfFrame).filter(session.isListed);
    const unread = session.unread().filter((key) => keys.includes(key));
    return { ...state, blur_done: { sig: blursSig(state.blurs), keys, unread } };
  }

  async function bakeOnce(): Promise<boolean> {
    // Taken before any waiting, so that a change made during the bake shows at the end and the
    // result isn't marked as clean.
    const rev = session.rev();
    const due = framesOfCapture(store.read()).filter(needsCover);
    for (let from = 0; from < due.length; from += CHUNK) {
      // Each group gets a new number, because the state names the old covers until putCovers has
      // run.
      const number = ++lastCover;
      const written = await sideBySide(due.slice(from, from + CHUNK), 2, (frame) =>
        writeCover(frame, number).catch((error) => void logFailure('a screenshot could not be covered')(error)),
      );
      const covers = new Map(written.flatMap((entries) => entries ?? []));
      if (covers.size > 0 && !(await putCovers(covers))) return false;
    }
    const stale = staleCovers();
    if ((stale.size > 0 && !(await putCovers(stale))) || session.isClosed()) return false;
    const isCurrent = session.rev() === rev;
    // withBlurs comes first, since withSearchDone signs the blurs as they are stored, and
    // searchResult later compares that signature.
    const isOwn = update((state) => (isCurrent ? withSearchDone(withBlurs(state)) : withBlurs(state)));
    if (isOwn && isCurrent) cleanRev = rev;
    return isOwn;
  }

  /** One runs and at most one waits. False when the session was closed or its capture replaced. */
  function bake(): Promise<boolean> {
    timer?.cancel();
    timer = null;
    // A call during a run gets a new bake, as the running one may have passed its frame already;
    // further calls share the waiting one. allSettled lets it start even when the run before it
    // failed.
    waiting ??= Promise.allSettled([running]).then(() => {
      waiting = null;
      running = bakeOnce().finally(() => {
        running = null;
      });
      return running;
    });
    return waiting;
  }

  const bakeQuietly = () => bake().catch(logFailure('covering the capture failed'));

  /** Gives how many there are. */
  async function takeFrames(): Promise<number> {
    const items = framesOfCapture(store.read()).map((frame) => {
      const file = brushOf(frame) ?? frame.image_path;
      return { key: keyOfFrame(frame), id: '', name: file, load: () => readFile(file) };
    });
    await session.setPhotos(items);
    return items.length;
  }

  return {
    sid,
    session,
    bake,
    bakeQuietly,
    takeFrames,
    hasAllFrames: () => framesOfCapture(store.read()).map(keyOfFrame).every(session.isListed),
    isClean: () => cleanRev === session.rev(),
    isBaking: () => running !== null || waiting !== null,
    baked: () => baked,
    // The session's own list replaces the damaged one. The brush pictures stay on the frames, so
    // what the lost blurs hid remains hidden.
    acceptLoss: () => update((state) => ({ ...withBlurs(state), blurs_lost: undefined, blur_done: undefined })),
    // This cancels the timer alone. A running bake stops by itself when it finds the session
    // closed.
    stop: () => timer?.cancel(),
  };
}
