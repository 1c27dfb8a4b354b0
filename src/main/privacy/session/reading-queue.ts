// Reads a session's photos one at a time, and aims each box once its photo is read.

import { type BoxBlur, newBlur, textBlurFor } from '../../../shared/blurs.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { countLettersAndDigits } from '../../../shared/find-words.ts';
import type { ScreenReading } from '../../../shared/reading.ts';
import { turnBox } from '../../../shared/rects.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { boxTexts } from '../box-texts.ts';
import { awaitsAim, isSettled, type SessionState, type StepPhoto, sightsOf } from './state.ts';

export const MAX_BLURS = 500;
const MAX_LINES_PER_BOX = 8;

export type ReadPhoto = (png: string) => Promise<ScreenReading | undefined>;

export const usable = (text: string): boolean => countLettersAndDigits(text) >= 3;

/** What is read under the box: on the picture that it was drawn on, else on one that shows the same. */
function textsUnder(state: SessionState, { of, box }: BoxBlur): string[] {
  const texts = sightsOf(state, of).map(({ photo, quarters }) => {
    const drawnOn = quarters % 2 ? { w: photo.h, h: photo.w } : photo;
    return boxTexts(photo, turnBox(box, drawnOn, -quarters), usable).map(({ text }) => text);
  });
  return texts.find((found) => found.length > 0) ?? [];
}

/** The next few lines under a box become blurs of their own, so that each can be switched off. */
function aim(state: SessionState, blur: BoxBlur): void {
  const texts = textsUnder(state, blur);
  for (const text of texts.splice(1, MAX_LINES_PER_BOX - 1)) {
    if (textBlurFor(state.blurs, text) || state.blurs.length >= MAX_BLURS) continue;
    state.blurs.push({ ...newBlur(state.nextId()), kind: 'text', text });
  }
  Object.assign(blur, { aimed: true, texts });
  state.reaim.delete(blur);
  state.changed('blurs');
}

export type ReadingQueue = ReturnType<typeof createReadingQueue>;

export function createReadingQueue(state: SessionState, readPhoto: ReadPhoto, log: LogLine) {
  /** Keys that were asked for, the most urgent last. */
  let needed: string[] = [];
  let isRunning = false;
  let oneMoreRead = Promise.withResolvers<void>();

  const toAim = () => [...state.blurs.filter(awaitsAim), ...state.reaim];

  /** What somebody looks at, then what lies under a new box, then all others. */
  function next(): StepPhoto | undefined {
    const isQueued = (photo?: StepPhoto) => photo?.state === 'queued';
    const underBoxes = toAim().map(({ of }) => state.pictures.get(of));
    return (
      needed.map((key) => state.photos.get(key)).findLast(isQueued) ??
      underBoxes.find(isQueued) ??
      state.photos.values().find(isQueued)
    );
  }

  function need(key: string): void {
    needed = [...needed.filter((other) => other !== key), key];
  }

  function aimWaiting(): void {
    for (const blur of toAim()) {
      const photo = state.pictures.get(blur.of);
      if (photo && isSettled(photo)) aim(state, blur);
    }
  }

  /** Turned upright, a picture may show text that nobody could read before. */
  function aimAgainAt({ id, lines }: StepPhoto): void {
    for (const blur of state.blurs) {
      if (blur.kind !== 'box' || !blur.aimed || blur.texts.length > 0 || lines.length === 0) continue;
      if (blur.mode === 'everywhere' && state.kin.turnsBetween(blur.of, id) !== null) state.reaim.add(blur);
    }
  }

  async function readOne(photo: StepPhoto): Promise<void> {
    photo.state = 'reading';
    const reading = await (state.down === null ? readPhoto(photo.png) : undefined)?.catch((error) =>
      log(`[blur] reading a step photo failed: ${errorMessage(error).slice(0, 120)}`),
    );
    if (state.closed) return;
    if (reading?.down) state.down = reading.error ?? 'the text reader did not start';
    photo.state = reading && !reading.error ? 'read' : 'unread';
    photo.lines = reading?.lines ?? [];
    aimAgainAt(photo);
    aimWaiting();
    state.changed('read');
  }

  async function pump(): Promise<void> {
    if (isRunning) return;
    isRunning = true;
    for (let photo = next(); photo; photo = next()) {
      await readOne(photo);
      oneMoreRead.resolve();
      oneMoreRead = Promise.withResolvers();
    }
    needed = [];
    isRunning = false;
  }

  /** After a change of the photos or the boxes. */
  function resume(): void {
    aimWaiting();
    void pump();
  }

  return {
    need,
    resume,
    isReading: () => isRunning,
    async untilRead(keys: readonly string[]): Promise<void> {
      for (const key of keys) need(key);
      const isUnsettled = (photo?: StepPhoto) => photo !== undefined && !isSettled(photo);
      while (isRunning && keys.some((key) => isUnsettled(state.photos.get(key)))) await oneMoreRead.promise;
    },
    /** Gives how many photos are read again. */
    reread(): number {
      const unread = [...state.photos.values()].filter((photo) => photo.state === 'unread');
      if (unread.length === 0) return 0;
      state.down = null;
      for (const photo of unread) photo.state = 'queued';
      for (const blur of state.blurs) {
        if (blur.kind !== 'box' || !blur.aimed || blur.texts.length > 0) continue;
        if (unread.some(({ id }) => id === blur.of)) state.reaim.add(blur);
      }
      state.changed('reread');
      resume();
      return unread.length;
    },
  };
}
