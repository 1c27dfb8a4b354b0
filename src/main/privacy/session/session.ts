// One blur session over a set of photos: it copies and reads them, holds the blurs, and says what covers what.
// It knows nothing of captures, SOPs or requests. Its owner makes and removes the scratch folder.

import { readFile } from 'node:fs/promises';
import { type Blur, idsAfter, isSearching, savedBlurs, textsOf, toSavedBlur } from '../../../shared/blurs.ts';
import { type Rect, type Size, scaleBox, turnBox } from '../../../shared/rects.ts';
import type { BlurCover, BlurRow, StepBlurView } from '../../../shared/requests/step-blur.ts';
import { blurStill } from '../hatch.ts';
import { createBlurList } from './blur-list.ts';
import { createIntake, type IntakeDeps } from './intake.ts';
import { type BlurPlacement, isAimedBlind, placesAll, placesOf, UNOPENED } from './placement.ts';
import { createReadingQueue, type ReadPhoto } from './reading-queue.ts';
import {
  awaitsAim,
  boxOnPicture,
  isSettled,
  type Photo,
  photosListed,
  type SessionChange,
  type SessionState,
} from './state.ts';

export interface StepBlurDeps extends IntakeDeps {
  /** A stored list to start from, and how the pictures lie that its session had turned. */
  restore?: unknown;
  turned?: Iterable<[string, number]>;
  readPhoto: ReadPhoto;
  onChange?(what: SessionChange): void;
}

/** In fractions of the picture that the photo shows now. */
function coverOn({ size, turns }: Photo, box: Rect): Rect {
  const { w, h } = size ?? UNOPENED;
  const [x, y, width, height] = turnBox(scaleBox(box, 1 / w, 1 / h), UNOPENED, turns);
  const rounded = (value: number) => Math.round(value * 1e5) / 1e5;
  return [rounded(x), rounded(y), rounded(width), rounded(height)];
}

function coversOf(state: SessionState, { per }: BlurPlacement): Pick<StepBlurView, 'covers' | 'sigs'> {
  const covered = photosListed(state).filter(({ item }) => per.has(item.key));
  const coversOn = (photo: Photo): BlurCover[] =>
    (per.get(photo.item.key) ?? []).map(({ blur: { id, on }, box }) => ({ id, on, box: coverOn(photo, box) }));
  return {
    covers: Object.fromEntries(covered.map((photo) => [photo.item.key, coversOn(photo)])),
    sigs: Object.fromEntries(covered.map(({ item, picture }) => [item.key, picture?.sig ?? ''])),
  };
}

export type StepBlur = ReturnType<typeof createStepBlur>;

export function createStepBlur(deps: StepBlurDeps) {
  const { blurs } = savedBlurs(deps.restore);
  const state: SessionState = {
    keys: new Set(),
    photos: new Map(),
    pictures: new Map(),
    under: new Map(),
    made: new Map(),
    needed: [],
    turned: new Map(deps.turned),
    removed: new Map(),
    blurs,
    nextId: idsAfter(blurs),
    down: null,
    closed: false,
    rev: 0,
    changed(what) {
      state.rev++;
      if (!state.closed) deps.onChange?.(what);
    },
  };

  /** The page asks many times for each change. */
  function oncePerRev<Value>(make: () => Value): () => Value {
    let made: { rev: number; value: Value } | undefined;
    return () => {
      if (made?.rev !== state.rev) made = { rev: state.rev, value: make() };
      return made.value;
    };
  }
  const placement = oncePerRev(() => placesAll(state));
  const covers = oncePerRev(() => coversOf(state, placement()));

  const queue = createReadingQueue(state, deps.readPhoto, deps.log);
  const intake = createIntake(state, queue, deps);

  const photoOf = (key: string) => (state.keys.has(key) ? state.photos.get(key) : undefined);
  const activeOn = (key: string) => (placement().per.get(key) ?? []).flatMap(({ blur, box }) => (blur.on ? [box] : []));

  /** In pixels of the picture that the key shows now. */
  function boxesOn(key: string): Rect[] {
    const photo = photoOf(key);
    const { picture = null } = photo ?? {};
    return photo && picture ? activeOn(key).map((box) => boxOnPicture(box, picture, photo)) : [];
  }

  const allRead = () =>
    !intake.isLoading() && photosListed(state).every(isSettled) && !state.blurs.some((blur) => awaitsAim(state, blur));
  /** A save may have a file out of the way for a moment. */
  const scanned = () => allRead() && !intake.isRetrying();

  const unread = () =>
    photosListed(state).flatMap(({ isTried, picture, item }) =>
      isTried && (picture?.state ?? 'unread') === 'unread' ? [item.key] : [],
    );

  /** A box leaves with its photo when it hides nothing on the others, and comes back with it, as after an Undo. */
  function isShown(blur: Blur): boolean {
    if (blur.kind === 'text' || blur.texts.length > 0 || state.keys.has(blur.key)) return true;
    return awaitsAim(state, blur) || (placement().at.get(blur)?.size ?? 0) > 0;
  }

  function rowOf(blur: Blur): Omit<BlurRow, 'matching'> {
    const { id, kind, on } = blur;
    const texts = textsOf(blur);
    return {
      id,
      kind,
      on,
      texts,
      mode: isSearching(blur) ? 'everywhere' : 'here',
      label: texts[0] ?? 'An area of the screen',
      steps: [...(placement().at.get(blur)?.keys() ?? [])],
      pending: awaitsAim(state, blur) && state.keys.has(blur.key) ? blur.key : null,
    };
  }
  const rows = oncePerRev(() => state.blurs.filter(isShown).map(rowOf));

  /** A photo that could not be opened counts as one that could not be read. */
  function view(): Omit<StepBlurView, 'baked'> {
    const photos = photosListed(state);
    const isSearchOver = scanned();
    return {
      keys: [...state.keys],
      total: photos.length,
      unread: unread(),
      ...covers(),
      read: photos.filter(isSettled).length,
      loading: intake.isLoading(),
      load: intake.load(),
      reading: queue.isReading(),
      down: state.down !== null,
      downReason: state.down ?? '',
      rows: rows().map((row) => ({ ...row, matching: !isSearchOver && row.mode === 'everywhere' })),
    };
  }

  /** The blurs with all their places in `known`. A box whose aim is worth nothing is aimed afresh next time. */
  function placedBlurs(): Blur[] {
    return state.blurs.map((blur) => {
      const known = placesOf(blur, state, placement());
      const isBlind = blur.kind === 'box' && isAimedBlind(state, blur);
      return { ...blur, known, ...(isBlind && { aimed: false }) };
    });
  }

  /** The photo under the covers that are on, as it is at the call; null when there are none. */
  async function bake(key: string, as: 'png' | 'as it was' = 'png') {
    const [picture, boxes] = [photoOf(key)?.picture, boxesOn(key)];
    if (!picture || boxes.length === 0) return null;
    const covered = await blurStill(await readFile(picture.png), boxes, picture.isJpeg && as !== 'png');
    return { picture: covered, boxes, sig: picture.sig, digest: picture.digest };
  }

  function reread(): number {
    const missing = intake.missing().length;
    void intake.retry();
    return missing + queue.reread();
  }

  function close(): void {
    intake.stop();
    const nothing = { keys: new Set(), photos: new Map(), pictures: new Map(), blurs: [], removed: new Map() };
    Object.assign(state, { closed: true, ...nothing });
    state.rev++;
  }

  return {
    ...createBlurList(state, { queue, placement, openFirst: intake.openFirst }),
    view,
    bake,
    reread,
    close,
    allRead,
    scanned,
    unread,
    boxesOn,
    placedBlurs,
    setPhotos: intake.setPhotos,
    retry: intake.retry,
    need: queue.need,
    snapshot: () => placedBlurs().map(toSavedBlur),
    turned: () => [...state.turned],
    /** It can't be told yet where all blurs are that are on. One that hides its own place alone needs no reading. */
    isSearching: () => !scanned() && state.blurs.some((blur) => blur.on && isSearching(blur)),
    /** The keys on which something is hidden, once their pictures are open; null when one can't be opened. */
    async covered(): Promise<string[] | null> {
      const photos = photosListed(state).filter(({ item }) => activeOn(item.key).length > 0);
      await Promise.all(photos.map(intake.open));
      return photos.every(({ picture }) => picture) ? photos.map(({ item }) => item.key) : null;
    },
    picture: (key: string): (Size & { sig: string }) | null => photoOf(key)?.picture ?? null,
    isListed: (key: string) => state.keys.has(key),
    opened: () => photosListed(state).filter(({ picture }) => picture).length,
    count: () => state.blurs.length,
    rev: () => state.rev,
    isClosed: () => state.closed,
  };
}
