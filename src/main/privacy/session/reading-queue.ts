// Reads a session's photos, a few at once, and aims each box once its photo is read.

import { type Blur, type BoxBlur, newBlur, textBlurFor } from '../../../shared/blurs.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { countLettersAndDigits } from '../../../shared/find-words.ts';
import type { ScreenReading } from '../../../shared/reading.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { boxTexts } from '../box-texts.ts';
import { drawnOn } from './placement.ts';
import {
  awaitsAim,
  boxOnPicture,
  byUrgency,
  everyLie,
  isSettled,
  type Photo,
  type Picture,
  photosListed,
  type SessionState,
} from './state.ts';

export const MAX_BLURS = 500;
const MAX_LINES_PER_BOX = 8;
const READ_AT_ONCE = 3;

/**
 * A result of undefined leaves the photo unread, as does a reading with an `error`. One with
 * `down` also stops further calls until `reread`.
 */
export type ReadPhoto = (png: string) => Promise<ScreenReading | undefined>;

export const usable = (text: string): boolean => countLettersAndDigits(text) >= 3;

/** The next few lines under a box become blurs of their own, so that each can be switched off. */
function aim(state: SessionState, blur: BoxBlur, under: Photo): void {
  // Each way the photo has lain is searched with the box turned to fit. A lie without an open
  // picture adds nothing.
  const found = everyLie(under).flatMap((photo) => {
    const { picture } = photo;
    return picture ? boxTexts(picture, boxOnPicture(drawnOn(photo, blur), picture, photo), usable) : [];
  });
  const texts = [...new Set(found.map(({ text }) => text))];
  const made = state.made.get(blur) ?? new Set();
  state.made.set(blur, made);
  // `splice` takes these lines out of `texts`, so the box keeps the rest. Of ten distinct lines,
  // the second to the eighth are taken here, and the box keeps the first, ninth and tenth.
  for (const text of texts.splice(1, MAX_LINES_PER_BOX - 1)) {
    if (textBlurFor(state.blurs, text) || state.blurs.length >= MAX_BLURS) continue;
    const line: Blur = { ...newBlur(state.nextId()), kind: 'text', text };
    state.blurs.push(line);
    made.add(line);
  }
  Object.assign(blur, { aimed: true, texts });
  state.changed('blurs');
}

/** For boxes under which no text was found: perhaps it can be read now. */
export function aimAgain({ blurs, under }: SessionState, isUnder: (photo: Photo) => boolean): void {
  for (const blur of blurs) {
    const photo = blur.kind === 'box' && blur.texts.length === 0 && under.get(blur);
    if (photo && isUnder(photo)) blur.aimed = false;
  }
}

export type ReadingQueue = ReturnType<typeof createReadingQueue>;

export function createReadingQueue(state: SessionState, readPhoto: ReadPhoto, log: LogLine) {
  let reading = 0;

  function need(key: string): void {
    // A key asked for again moves to the end, which `byUrgency` reads first.
    state.needed = [...state.needed.filter((other) => other !== key), key];
  }

  function aimWaiting(): void {
    // `aim` appends to this list while the loop runs. What it appends are text blurs, which
    // `awaitsAim` turns down, so the loop ends.
    for (const blur of state.blurs) {
      const photo = awaitsAim(state, blur) && state.under.get(blur);
      if (photo && isSettled(photo)) aim(state, blur, photo);
    }
  }

  async function readOne(photo: Picture): Promise<void> {
    // Set before the first wait, or `next` in `pump` would hand out the same picture again.
    photo.state = 'reading';
    // With the reader down there is no call: the picture goes straight to unread, and the queue
    // still drains.
    const reading = await (state.down === null ? readPhoto(photo.png) : undefined)?.catch((error) =>
      log(`[blur] reading a step photo failed: ${errorMessage(error).slice(0, 120)}`),
    );
    // The session may have closed during the wait, and its emptied state must stay as it is.
    if (state.closed) return;
    if (reading?.down) state.down = reading.error ?? 'the text reader did not start';
    photo.state = reading && !reading.error ? 'read' : 'unread';
    photo.lines = reading?.lines ?? [];
    aimWaiting();
    state.changed('read');
  }

  const next = () => byUrgency(state).find(({ picture }) => picture?.state === 'queued')?.picture;

  function pump(): void {
    for (let picture = next(); picture && reading < READ_AT_ONCE; picture = next()) {
      reading++;
      // A finished reading frees its place and pumps again, so the queue goes on without a timer.
      void readOne(picture).finally(() => {
        reading--;
        pump();
      });
    }
  }

  /** After a change of the photos or the boxes. */
  function resume(): void {
    aimWaiting();
    pump();
  }

  return {
    need,
    resume,
    isReading: () => reading > 0,
    /** Gives how many photos are read again. */
    reread(): number {
      const unread = photosListed(state).filter(({ picture }) => picture?.state === 'unread');
      if (unread.length === 0) return 0;
      // Cleared before the pictures are queued, or `readOne` would mark them unread again without
      // asking the reader.
      state.down = null;
      for (const { picture } of unread) if (picture) picture.state = 'queued';
      aimAgain(state, (photo) => unread.includes(photo));
      state.changed('reread');
      resume();
      return unread.length;
    },
  };
}
