// Reads a session's photos one at a time, and aims each box once its photo is read.

import { type BoxBlur, newBlur, textBlurFor } from '../../../shared/blurs.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { countLettersAndDigits } from '../../../shared/find-words.ts';
import type { ScreenReading } from '../../../shared/reading.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { boxTexts } from '../box-texts.ts';
import { awaitsAim, isSettled, type SessionState, type StepPhoto } from './state.ts';

export const MAX_BLURS = 500;
const MAX_LINES_PER_BOX = 8;

export type ReadPhoto = (png: string) => Promise<ScreenReading | undefined>;

export const usable = (text: string): boolean => countLettersAndDigits(text) >= 3;

/** The next few lines under a box become blurs of their own, so that each can be switched off. */
function aim(state: SessionState, blur: BoxBlur, photo: StepPhoto): void {
  const texts = boxTexts(photo, blur.box, usable).map(({ text }) => text);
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

  function next(): StepPhoto | undefined {
    const isQueued = (photo?: StepPhoto) => photo?.state === 'queued';
    return needed.map((key) => state.photos.get(key)).findLast(isQueued) ?? state.photos.values().find(isQueued);
  }

  function need(key: string): void {
    if (state.photos.get(key)?.state === 'queued') needed = [...needed.filter((other) => other !== key), key];
  }

  /** Aims every box whose photo is read, and has the photos of the others read first. */
  function aimWaiting(): void {
    for (const blur of [...state.blurs.filter(awaitsAim), ...state.reaim]) {
      const photo = state.photos.get(blur.key);
      if (photo && isSettled(photo)) aim(state, blur, photo);
      else if (!needed.includes(blur.key)) need(blur.key);
    }
  }

  async function readOne(photo: StepPhoto): Promise<void> {
    photo.state = 'reading';
    const reading = await (state.down === null ? readPhoto(photo.png) : undefined)?.catch((error) =>
      log(`[blur] reading a step photo failed: ${errorMessage(error).slice(0, 120)}`),
    );
    if (state.closed || state.photos.get(photo.key) !== photo) return;
    if (reading?.down) state.down = reading.error ?? 'the text reader did not start';
    photo.state = reading && !reading.error ? 'read' : 'unread';
    photo.lines = reading?.lines ?? [];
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
    /** Waits for the boxes that were drawn on these photos. */
    async untilAimed(isOne: (key: string) => boolean): Promise<void> {
      const waits = ({ key }: BoxBlur) => isOne(key) && state.photos.has(key);
      while (isRunning && state.blurs.filter(awaitsAim).some(waits)) await oneMoreRead.promise;
    },
    /** Gives how many photos are read again. */
    reread(): number {
      const unread = [...state.photos.values()].filter((photo) => photo.state === 'unread');
      if (unread.length === 0) return 0;
      state.down = null;
      for (const photo of unread) photo.state = 'queued';
      for (const blur of state.blurs) {
        if (blur.kind !== 'box' || !blur.aimed || blur.texts.length > 0) continue;
        if (unread.some(({ key }) => key === blur.key)) state.reaim.add(blur);
      }
      state.changed('reread');
      resume();
      return unread.length;
    },
  };
}
