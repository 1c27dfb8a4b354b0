// Takes a list of photos into a session: each is copied once as an upright PNG, and one that fails is tried again.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import type { Clock } from '../../../shared/clock.ts';
import { errorMessage } from '../../../shared/errors.ts';
import { digestOfBytes } from '../../kit/file-digest.ts';
import { createLocks } from '../../kit/locks.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { greyCopy } from '../spot-carry.ts';
import { createLeftBoxes } from './left-boxes.ts';
import type { ReadingQueue } from './reading-queue.ts';
import { everyBlur, isSettled, type SessionState, type StepPhoto } from './state.ts';
import { createTurnFinder, turnPlaces } from './turns.ts';

const MAX_PHOTOS = 1000;

export interface PhotoItem {
  key: string;
  /** Gives the source bytes; fails for a picture that can't be had. */
  load(): Promise<Uint8Array>;
  /** Equal names mean equal bytes, so that nothing is loaded twice. */
  name?: string;
  turned?: number;
  /** It comes from the page, not from a file. */
  isBrought?: boolean;
}

export interface IntakeDeps {
  scratchDir: string;
  /** Any picture as an upright PNG of our own making. */
  normalise(bytes: Uint8Array): Promise<Uint8Array>;
  /** The pause before each timed retry. */
  retryMs: readonly number[];
  clock: Clock;
  log: LogLine;
}

export function createIntake(state: SessionState, queue: ReadingQueue, deps: IntakeDeps) {
  const { clock, log } = deps;
  const lane = createLocks();
  const findTurn = createTurnFinder();
  const leftBoxes = createLeftBoxes(state);
  const names = new WeakMap<StepPhoto, string | undefined>();
  let wanted: PhotoItem[] = [];
  /** Of the last intake: how many items it has, and the photo, or null, of each that it has handled. */
  let progress: { of: number; slots: (StepPhoto | null)[] } = { of: 0, slots: [] };
  let loading = 0;
  let retrying: Promise<void> | null = null;
  let cancelTimer: (() => void) | null = null;

  const missing = () => [...state.given].filter((key) => !state.photos.has(key));

  async function copyOf(key: string, bytes: Uint8Array, digest: string): Promise<StepPhoto> {
    const picture = await deps.normalise(bytes);
    const grey = await greyCopy(picture);
    const png = path.join(deps.scratchDir, `p-${randomBytes(8).toString('hex')}.png`);
    await fs.writeFile(png, picture, { mode: 0o600 });
    const unread = { state: 'queued' as const, lines: [], sameAreas: new Map() };
    return { key, digest, sig: digest.slice(0, 32), png, grey, w: grey.w, h: grey.h, ...unread };
  }

  async function open({ key, name, load, isBrought }: PhotoItem): Promise<StepPhoto | null> {
    const held = state.photos.get(key);
    if (held && name !== undefined && names.get(held) === name) return held;
    try {
      const bytes = await load();
      const digest = await digestOfBytes(bytes);
      if (isBrought) state.brought.add(digest);
      const photo = held?.digest === digest ? held : await copyOf(key, bytes, digest);
      names.set(photo, name);
      return photo;
    } catch (error) {
      if (!state.closed) log(`[blur] a step photo could not be opened: ${errorMessage(error).slice(0, 120)}`);
      return null;
    }
  }

  /** In one step, so that no placement sees the new photos with the old boxes. */
  function install(photos: Map<string, StepPhoto>, given: Set<string>, turns: [StepPhoto, StepPhoto, number][]): void {
    leftBoxes.partFrom((key) => !given.has(key));
    leftBoxes.comeBackWith(photos);
    for (const [before, after, quarters] of turns) {
      turnPlaces(state, before, after, quarters);
      log(`[blur] a step photo came back turned (${quarters * 90}°): its covers turned with it`);
    }
    for (const old of state.photos.values()) {
      if (photos.get(old.key) !== old) fs.rm(old.png, { force: true }).catch(() => {});
    }
    Object.assign(state, { photos, given });
    for (const { off } of everyBlur(state)) {
      for (const [key, { sig }] of off) if ((photos.get(key)?.sig ?? sig) !== sig) off.delete(key);
    }
    state.changed('photos');
    queue.resume();
  }

  async function takePhotos(items: PhotoItem[]): Promise<void> {
    const photos = new Map<string, StepPhoto>();
    const turns: [StepPhoto, StepPhoto, number][] = [];
    progress = { of: items.length, slots: [] };
    for (const [at, item] of items.entries()) {
      if (state.closed) return;
      const before = state.photos.get(item.key);
      const photo = photos.has(item.key) || at >= MAX_PHOTOS ? null : await open(item);
      progress.slots.push(photo);
      if (photo) photos.set(item.key, photo);
      if (!photo || !before || before === photo) continue;
      const quarters = await findTurn(before, photo, item.turned);
      if (quarters > 0) turns.push([before, photo, quarters]);
    }
    const given = new Set(items.map(({ key }) => key));
    // A box on a photo that goes must first learn what it hides on the others.
    await queue.untilAimed((key) => !given.has(key));
    if (!state.closed) install(photos, given, turns);
  }

  async function openMissing(): Promise<void> {
    const photos = new Map<string, StepPhoto>();
    for (const item of wanted.slice(0, MAX_PHOTOS)) {
      const photo = photos.get(item.key) ?? state.photos.get(item.key) ?? (state.closed ? null : await open(item));
      if (photo) photos.set(item.key, photo);
    }
    if (!state.closed && photos.size > state.photos.size) install(photos, state.given, []);
  }

  async function retry(): Promise<void> {
    if (state.closed || missing().length === 0) return;
    retrying ??= lane.run('', openMissing).finally(() => {
      retrying = null;
    });
    return retrying;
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
    async setPhotos(items: PhotoItem[]): Promise<void> {
      loading++;
      await lane
        .run('', async () => {
          await takePhotos(items);
          wanted = items;
          armRetry(0);
        })
        .finally(() => loading--);
    },
    photosTaken: () => lane.run('', async () => {}),
    retry,
    missing,
    isLoading: () => loading > 0,
    isRetrying: () => cancelTimer !== null || retrying !== null,
    load: () => ({
      done: progress.slots.reduce((done, photo) => done + (photo && !isSettled(photo) ? 1 : 2), 0),
      of: 2 * progress.of,
    }),
    stop: () => cancelTimer?.(),
  };
}
