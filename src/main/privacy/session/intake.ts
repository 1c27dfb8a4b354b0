// Takes lists of photos into a session. Which picture each key has now is known at once; the pictures are then opened one
// by one, each copied once as an upright PNG, and one that fails is tried again.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import type { BoxBlur } from '../../../shared/blurs.ts';
import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { clampBox, type Rect, scaleBox, turnBox } from '../../../shared/rects.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { sniffImageType } from '../../pictures/picture-type.ts';
import { greyCopy } from '../spot-carry.ts';
import { keepBoxes } from './placement.ts';
import type { ReadingQueue } from './reading-queue.ts';
import {
  everyBlur,
  type GivenPhoto,
  ID_LENGTH,
  isSettled,
  newToken,
  type PhotoItem,
  type SessionState,
  type StepPhoto,
  sightsOf,
} from './state.ts';

const MAX_PHOTOS = 1000;
const LEAST_PIXELS = 2;

export interface IntakeDeps {
  scratchDir: string;
  /** Any picture as an upright PNG of our own making. */
  normalise(bytes: Uint8Array): Promise<Uint8Array>;
  /** The pause before each timed retry. */
  retryMs: readonly number[];
  clock: Clock;
  log: LogLine;
}

const isToOpen = (given: GivenPhoto | undefined) => given?.isTried === false;

export function createIntake(state: SessionState, queue: ReadingQueue, deps: IntakeDeps) {
  const { clock, log } = deps;
  /** Photos on which somebody waits, the most urgent last. Also those that their keys no longer have. */
  let awaited: GivenPhoto[] = [];
  let opening: Promise<void> | null = null;
  let cancelTimer: (() => void) | null = null;
  const naming = new Set<Promise<void>>();
  /** By key, the picture that was opened last. */
  const latest = new Map<string, StepPhoto>();

  const missing = () => [...state.given].flatMap(([key, { isTried, photo }]) => (isTried && !photo ? [key] : []));

  async function copyOf(id: string, digest: string, bytes: Uint8Array): Promise<StepPhoto> {
    const picture = await deps.normalise(bytes);
    const grey = await greyCopy(picture);
    const png = path.join(deps.scratchDir, `p-${randomBytes(8).toString('hex')}.png`);
    await fs.writeFile(png, picture, { mode: 0o600 });
    const unread = { state: 'queued' as const, lines: [], sameAreas: new Map() };
    const isPhoto = sniffImageType(bytes) === 'jpeg';
    return { id, digest, sig: digest.slice(0, 32), png, isPhoto, grey, w: grey.w, h: grey.h, ...unread };
  }

  async function pictureOf({ load, isBrought, ...item }: PhotoItem): Promise<StepPhoto> {
    if (isBrought && item.id) state.brought.add(item.id);
    const known = item.id && state.pictures.get(item.id);
    if (known) return known;
    const bytes = await load();
    const digest = await digestOfBytes(bytes);
    const id = item.id ?? digest.slice(0, ID_LENGTH);
    if (isBrought) state.brought.add(id);
    return state.pictures.get(id) ?? copyOf(id, digest, bytes);
  }

  async function open(given: GivenPhoto): Promise<void> {
    const photo = await pictureOf(given.item).catch((error) => {
      if (!state.closed) log(`[blur] a step photo could not be opened: ${errorMessage(error).slice(0, 120)}`);
      return null;
    });
    if (state.closed) return;
    Object.assign(given, { photo, isTried: true });
    if (photo) takeIn(given, photo);
  }

  function takeIn({ item, token }: GivenPhoto, photo: StepPhoto): void {
    state.pictures.set(photo.id, photo);
    state.kin.link(token, photo.id, 0);
    if (!state.first.has(item.key)) state.first.set(item.key, photo.id);
    for (const blur of everyBlur(state)) {
      if (blur.kind !== 'box') continue;
      // From a list that names no pictures, or of a screenshot, which lies as it always did.
      if (blur.key === item.key) blur.of ||= photo.id;
      if (blur.key === item.key && item.turned === 0) state.kin.link(blur.of, photo.id, 0);
      place(blur, photo);
    }
    const before = latest.get(item.key);
    latest.set(item.key, photo);
    if (before) keepBoxes(state, item.key, before, photo);
    showGiven();
    state.changed('read');
    queue.resume();
  }

  /** A box that was drawn before any of the pictures was open that show the same. */
  function place(blur: BoxBlur, photo: StepPhoto): void {
    const quarters = state.kin.turnsBetween(blur.of, photo.id);
    if (!blur.drawn || quarters === null) return;
    const [x, y, w, h] = scaleBox(turnBox(blur.drawn, { w: 1, h: 1 }, quarters), photo.w, photo.h);
    const box: Rect = [x, y, Math.max(w, LEAST_PIXELS), Math.max(h, LEAST_PIXELS)];
    Object.assign(blur, { of: photo.id, box: clampBox(box, photo) ?? box, drawn: undefined });
  }

  /** For a key whose new photo is not open yet stands one that shows the same, or the one before it. */
  function showGiven(): void {
    state.photos = new Map(
      [...state.given].flatMap(([key, given]) => {
        const [same] = sightsOf(state, given.token);
        const photo = given.photo ?? (isToOpen(given) ? (same?.photo ?? state.photos.get(key)) : null);
        return photo ? [[key, photo]] : [];
      }),
    );
  }

  const next = () => awaited.findLast(isToOpen) ?? state.given.values().find(isToOpen);

  async function openAll(): Promise<void> {
    for (let given = next(); given && !state.closed; given = next()) await open(given);
    awaited = [];
    opening = null;
    if (!state.closed) state.changed('photos');
  }

  async function openRest(): Promise<void> {
    if (next()) opening ??= openAll();
    await opening;
  }

  /** Long before it is open: a save gives a picture that the page sent another address, and a kill ends the session. */
  function name({ item, token }: GivenPhoto): void {
    const named = (async () => {
      const id = item.id ?? (await digestOfBytes(await item.load())).slice(0, ID_LENGTH);
      state.kin.link(token, id, 0);
      if (item.isBrought) state.brought.add(id);
      if (!state.closed) state.changed('blurs');
    })().catch(() => {});
    naming.add(named);
    void named.then(() => naming.delete(named));
  }

  function give(item: PhotoItem): GivenPhoto {
    const before = state.given.get(item.key);
    const isFailed = before?.isTried && !before.photo;
    if (before && !isFailed && item.name !== undefined && before.item.name === item.name) return before;
    const given: GivenPhoto = { item, token: newToken(), photo: null, isTried: false };
    if (item.isBrought || state.brought.has(item.id ?? '')) state.brought.add(given.token);
    if (before && item.turned !== undefined) state.kin.link(before.token, given.token, item.turned);
    if (item.id) state.kin.link(given.token, item.id, 0);
    else if (item.isBrought) name(given);
    // Until its covers are known, its file shows nothing of it.
    if (item.isBrought) awaited.push(given);
    if (item.isBrought) queue.need(item.key);
    return given;
  }

  async function retry(): Promise<void> {
    const keys = missing();
    if (state.closed || keys.length === 0) return;
    for (const key of keys) Object.assign(state.given.get(key) ?? {}, { isTried: false });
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
      const given = new Map<string, GivenPhoto>();
      for (const item of items.slice(0, MAX_PHOTOS)) if (!given.has(item.key)) given.set(item.key, give(item));
      state.given = given;
      showGiven();
      state.changed('photos');
      queue.resume();
      await openRest();
      armRetry(0);
    },
    /** A box was drawn on it. The next save may remove its file. */
    openFirst(given: GivenPhoto): void {
      const bytes = given.item.load();
      bytes.catch(() => {});
      given.item = { ...given.item, load: () => bytes };
      awaited.push(given);
      name(given);
      void openRest();
    },
    /** Ends once it is known which pictures are the same. */
    named: () => Promise.all(naming),
    retry,
    missing,
    isLoading: () => opening !== null,
    isRetrying: () => cancelTimer !== null,
    load() {
      const given = [...state.given.values()];
      const doneOf = ({ isTried, photo }: GivenPhoto) => (!isTried ? 0 : photo && !isSettled(photo) ? 1 : 2);
      return { done: given.reduce((done, one) => done + doneOf(one), 0), of: 2 * given.length };
    },
    stop: () => cancelTimer?.(),
  };
}
