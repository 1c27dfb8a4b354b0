// Takes lists of photos into a session. What each key shows now is known at once; the pictures are then opened, a few at once,
// each copied once as it lies upright, and one that fails is tried again.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Places } from '../../../shared/blurs.ts';
import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { scaleBox } from '../../../shared/rects.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import { createLocks } from '../../kit/locks.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sniffImageType } from '../../pictures/picture-type.ts';
import { greyCopy } from '../spot-carry.ts';
import { placesOn } from './placement.ts';
import { aimAgain, type ReadingQueue } from './reading-queue.ts';
import {
  byUrgency,
  everyBlur,
  everyLie,
  isSettled,
  type Photo,
  type PhotoItem,
  type Picture,
  photosListed,
  placesKey,
  type SessionState,
  sizeAfter,
} from './state.ts';

const MAX_PHOTOS = 1000;
const OPENED_AT_ONCE = 4;
/** As long as the digest in the name of a picture that a page sent. */
const ID_LENGTH = 20;

export interface IntakeDeps {
  scratchDir: string;
  /** Any picture as an upright PNG or JPEG of our own making. */
  normalise(bytes: Uint8Array): Promise<Uint8Array>;
  /** The pause before each timed retry. */
  retryMs: readonly number[];
  clock: Clock;
  log: LogLine;
}

function rename(places: Places, from: string, to: string): void {
  const boxes = places.get(from);
  places.delete(from);
  if (boxes) places.set(to, boxes);
}

/** The next save may remove its file. */
function holdBytes(photo: Photo): void {
  const bytes = photo.item.load();
  bytes.catch(() => {});
  photo.item = { ...photo.item, load: () => bytes };
}

export function createIntake(state: SessionState, queue: ReadingQueue, deps: IntakeDeps) {
  const { clock, log } = deps;
  const underWay = new Map<Photo, Promise<void>>();
  const copying = createLocks();
  let opening: Promise<void> | null = null;
  let cancelTimer: (() => void) | null = null;

  const missing = () => photosListed(state).filter(({ isTried, picture }) => isTried && !picture);

  async function copyOf(digest: string, bytes: Uint8Array): Promise<Picture> {
    const picture = await deps.normalise(bytes);
    const grey = await greyCopy(picture);
    const png = path.join(deps.scratchDir, `p-${randomBytes(8).toString('hex')}.png`);
    await fs.writeFile(png, picture, { mode: 0o600 });
    const unread = { state: 'queued' as const, lines: [], sameAreas: new Map() };
    const isJpeg = sniffImageType(bytes) === 'jpeg';
    return { digest, sig: digest.slice(0, 32), png, isJpeg, grey, w: grey.w, h: grey.h, ...unread };
  }

  async function pictureOf({ load }: PhotoItem): Promise<Picture> {
    const bytes = await load();
    const digest = await digestOfBytes(bytes);
    return copying.run(digest, async () => {
      const picture = state.pictures.get(digest.slice(0, ID_LENGTH)) ?? (await copyOf(digest, bytes));
      state.pictures.set(digest.slice(0, ID_LENGTH), picture);
      return picture;
    });
  }

  async function openNow(photo: Photo): Promise<void> {
    const picture = await pictureOf(photo.item).catch((error) => {
      if (!state.closed) log(`[blur] a step photo could not be opened: ${errorMessage(error).slice(0, 120)}`);
      return null;
    });
    if (state.closed) return;
    photo.isTried = true;
    if (picture) takeIn(photo, picture);
    state.changed('read');
    queue.resume();
  }

  function open(photo: Photo): Promise<void> {
    const now = underWay.get(photo) ?? openNow(photo).finally(() => underWay.delete(photo));
    underWay.set(photo, now);
    return now;
  }

  /** Its places go by the digest from now on, so that they are found again after an Undo or a crash. */
  function identify(photo: Photo, digest: string): void {
    const from = placesKey(photo);
    if (photo.id) photo.id = digest.slice(0, ID_LENGTH);
    for (const { known } of everyBlur(state)) rename(known, from, placesKey(photo));
  }

  function takeIn(photo: Photo, picture: Picture): void {
    const { key } = photo.item;
    const size = sizeAfter(picture, photo.turns);
    Object.assign(photo, { picture, size });
    identify(photo, picture.digest);
    for (const blur of everyBlur(state)) {
      const { sig = '' } = blur.off.get(key) ?? {};
      if (sig && sig !== picture.sig) blur.off.delete(key);
      if (blur.kind === 'box' && blur.key === key && blur.box[2] > 1)
        blur.box = scaleBox(blur.box, 1 / size.w, 1 / size.h);
    }
  }

  /** What was found on the photo stays there when it is turned, for text on its side is not read; another has its own. */
  function passOn(before: Photo | undefined, photo: Photo): void {
    const { key } = photo.item;
    const isTurned = before !== undefined && before.turns !== photo.turns;
    const isSame = isTurned || before?.id === photo.id;
    if (isSame) photo.size = before.size;
    for (const blur of everyBlur(state)) {
      // An older release kept them by step.
      rename(blur.known, key, placesKey(photo));
      const off = blur.off.get(key);
      const places = isTurned && (before.size ? placesOn(before, blur, state) : blur.known.get(placesKey(before)));
      if (places) blur.known.set(placesKey(photo), places);
      if (isTurned && off) off.sig = '';
      if (!isSame && off?.sig === '') blur.off.delete(key);
      if (blur.kind !== 'box' || blur.key !== key) continue;
      const under = state.under.get(blur);
      if (!under || (isSame && under.id === before.id)) state.under.set(blur, photo);
    }
    aimAgain(state, (under) => under === photo);
  }

  /** A crash may come before or after the file has the picture, and the places are those of its photo as it lay at first. */
  async function noteTurns(photo: Photo): Promise<void> {
    identify(photo, await digestOfBytes(await photo.item.load()));
    state.turned.set(photo.id, photo.turns);
    if (!state.closed) state.changed('blurs');
  }

  function give(item: PhotoItem): Photo {
    const before = state.photos.get(item.key);
    const { turns: sinceStart = 0 } = item;
    const atStart = before ? before.turns - (before.item.turns ?? 0) : (state.turned.get(item.id ?? '') ?? 0);
    const turns = (atStart + sinceStart + 4) % 4;
    const isSame = before?.turns === turns && before.item.name === item.name;
    if (isSame && (before.picture || !before.isTried)) return before;

    const id = item.id ?? (isSame ? before.id : randomBytes(ID_LENGTH / 2).toString('hex'));
    const isTurned = before !== undefined && before.turns !== turns;
    if (isTurned && !before.isTried) holdBytes(before);
    const lies = before && (isTurned || before.id === id) ? everyLie(before) : [];
    const earlier = lies.filter((one) => one.turns !== turns);
    const photo: Photo = { item, id, turns, size: null, picture: null, isTried: false, earlier };
    passOn(before, photo);
    if (turns || before?.turns) noteTurns(photo).catch(() => {});
    const picture = state.pictures.get(id);
    if (picture) {
      photo.isTried = true;
      takeIn(photo, picture);
    }
    return photo;
  }

  /** Ends with those that are under way, so that whoever opens them waits for all. */
  function next(): Photo | undefined {
    const left = byUrgency(state).filter(({ isTried }) => !isTried);
    return left.find((photo) => !underWay.has(photo)) ?? left[0];
  }

  async function takeTurns(): Promise<void> {
    for (let photo = next(); photo && !state.closed; photo = next()) await open(photo);
  }

  async function openAll(): Promise<void> {
    await Promise.all(Array.from({ length: OPENED_AT_ONCE }, takeTurns));
    opening = null;
    if (!state.closed) state.changed('photos');
  }

  async function openRest(): Promise<void> {
    if (next()) opening ??= openAll();
    await opening;
  }

  async function retry(): Promise<void> {
    const photos = missing();
    if (state.closed || photos.length === 0) return;
    for (const photo of photos) photo.isTried = false;
    aimAgain(state, (under) => photos.includes(under));
    await openRest();
  }

  function armRetry(tries: number): void {
    cancelTimer?.();
    cancelTimer = null;
    const pause = deps.retryMs[tries];
    if (state.closed || pause === undefined || missing().length === 0) return;
    cancelTimer = clock.after(pause, async () => {
      await retry();
      armRetry(tries + 1);
      if (!cancelTimer) state.changed('retried');
    });
  }

  return {
    /** Ends once all of them are open. */
    async setPhotos(items: readonly PhotoItem[]): Promise<void> {
      if (state.closed) return;
      state.keys = new Set();
      for (const item of items.slice(0, MAX_PHOTOS)) {
        if (!state.keys.has(item.key)) state.photos.set(item.key, give(item));
        state.keys.add(item.key);
      }
      state.changed('photos');
      queue.resume();
      await openRest();
      armRetry(0);
    },
    /** A box was drawn on it. */
    openFirst(photo: Photo): void {
      holdBytes(photo);
      queue.need(photo.item.key);
      void openRest();
    },
    open: (photo: Photo) => (photo.isTried ? undefined : open(photo)),
    retry,
    missing,
    isLoading: () => opening !== null,
    isRetrying: () => cancelTimer !== null,
    load() {
      const photos = photosListed(state);
      const doneOf = (photo: Photo) => (!photo.isTried ? 0 : isSettled(photo) ? 2 : 1);
      return { done: photos.reduce((done, photo) => done + doneOf(photo), 0), of: 2 * photos.length };
    },
    stop: () => cancelTimer?.(),
  };
}
