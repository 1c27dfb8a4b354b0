// One blur session over a set of photos: it copies and reads them, holds the blurs, and says what covers what.
// It knows nothing of captures, SOPs or requests. Its owner makes and removes the scratch folder.

import { readFile } from 'node:fs/promises';
import { type Blur, idsAfter, isSearching, savedBlurs, textsOf, toSavedBlur } from '../../../shared/blurs.ts';
import { type Rect, type Size, scaleBox, turnBox } from '../../../shared/rects.ts';
import type { BlurCover, BlurRow, StepBlurView } from '../../../shared/requests/step-blur.ts';
import { blurStill } from '../hatch.ts';
import { createBlurList } from './blur-list.ts';
import { createIntake, type IntakeDeps } from './intake.ts';
import { createKin } from './kin.ts';
import { createNewPictures } from './new-pictures.ts';
import { type BlurPlacement, isAimedBlind, placesAll, placesOf } from './placement.ts';
import { createReadingQueue, type ReadPhoto } from './reading-queue.ts';
import { awaitsAim, isSettled, isToken, isUncertain, type SessionChange, type SessionState } from './state.ts';

export interface StepBlurDeps extends IntakeDeps {
  /** A stored list to start from. */
  restore?: unknown;
  readPhoto: ReadPhoto;
  onChange?(what: SessionChange): void;
}

function inFractions(box: Rect, { w, h }: Size): Rect {
  const [x, y, width, height] = scaleBox(box, 1e5 / w, 1e5 / h);
  return [Math.round(x) / 1e5, Math.round(y) / 1e5, Math.round(width) / 1e5, Math.round(height) / 1e5];
}

const WHOLE: Size = { w: 1, h: 1 };

/** Turned ahead of a photo that is not open yet, where the one before it is. */
function coversOn(
  key: string,
  state: SessionState,
  { per }: BlurPlacement,
): { sig: string; covers: BlurCover[] } | null {
  const [photo, given] = [state.photos.get(key), state.given.get(key)];
  const turnsTo = (picture: string) => state.kin.turnsBetween(picture, given?.token ?? '');
  const ahead = given?.photo ? 0 : photo ? turnsTo(photo.id) : null;
  const placed = photo && ahead !== null ? (per.get(key) ?? []) : [];
  const boxes = [
    ...placed.map(({ blur, box }) => ({ blur, box: photo ? inFractions(box, photo) : box, quarters: ahead })),
    ...state.blurs.flatMap((blur) =>
      blur.kind === 'box' && blur.key === key && blur.drawn
        ? [{ blur, box: blur.drawn, quarters: turnsTo(blur.of) }]
        : [],
    ),
  ];
  const covers = boxes.flatMap(({ blur: { id, on }, box, quarters }) =>
    quarters === null ? [] : [{ id, on, box: turnBox(box, WHOLE, quarters) }],
  );
  return covers.length > 0 ? { sig: `${photo?.sig} ${ahead}`, covers } : null;
}

function coversOf(state: SessionState, placement: BlurPlacement): Pick<StepBlurView, 'covers' | 'sigs'> {
  const covered = [...state.given.keys()].flatMap((key) => {
    const on = coversOn(key, state, placement);
    return on ? [[key, on] as const] : [];
  });
  return {
    covers: Object.fromEntries(covered.map(([key, { covers }]) => [key, covers])),
    sigs: Object.fromEntries(covered.map(([key, { sig }]) => [key, sig])),
  };
}

function rowOf(blur: Blur, state: SessionState, { at }: BlurPlacement): Omit<BlurRow, 'matching'> {
  const { id, kind, on } = blur;
  const texts = textsOf(blur);
  return {
    id,
    kind,
    on,
    texts,
    mode: isSearching(blur) ? 'everywhere' : 'here',
    label: texts[0] ?? 'An area of the screen',
    steps: blur.kind === 'box' && blur.drawn ? [blur.key] : [...(at.get(blur)?.keys() ?? [])],
    pending: awaitsAim(blur) && state.photos.has(blur.key) ? blur.key : null,
  };
}

export type StepBlur = ReturnType<typeof createStepBlur>;

export function createStepBlur(deps: StepBlurDeps) {
  const { blurs } = savedBlurs(deps.restore);
  const state: SessionState = {
    given: new Map(),
    photos: new Map(),
    pictures: new Map(),
    kin: createKin(),
    first: new Map(),
    brought: new Set(),
    removed: new Map(),
    reaim: new Set(),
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
  for (const blur of blurs) {
    if (blur.kind === 'box') for (const [id, quarters] of blur.lies ?? []) state.kin.link(blur.of, id, quarters);
  }
  const placement = oncePerRev(() => placesAll(state));
  const covers = oncePerRev(() => coversOf(state, placement()));
  const rows = oncePerRev(() => state.blurs.filter(isShown).map((blur) => rowOf(blur, state, placement())));

  /** A box leaves with its photo when it hides nothing on the others, and comes back with it, as after an Undo. */
  function isShown(blur: Blur): boolean {
    if (blur.kind === 'text' || blur.texts.length > 0 || (placement().at.get(blur)?.size ?? 0) > 0) return true;
    const given = state.given.get(blur.key);
    return given !== undefined && (!given.photo || state.kin.turnsBetween(blur.of, given.photo.id) !== null);
  }

  const queue = createReadingQueue(state, deps.readPhoto, deps.log);
  const intake = createIntake(state, queue, deps);

  const boxesOn = (key: string) => (placement().per.get(key) ?? []).flatMap(({ blur, box }) => (blur.on ? [box] : []));
  const newPictures = createNewPictures(state, boxesOn);

  const allRead = () => !intake.isLoading() && state.photos.values().every(isSettled);
  /** It can't be told yet what is hidden on some photo. A save may have a file out of the way for a moment. */
  function isAnyUncertain(): boolean {
    const missing = intake.missing();
    const mayCome = (intake.isLoading() || intake.isRetrying()) && state.blurs.some(({ on }) => on);
    return [...state.given.keys()].some((key) => (missing.includes(key) ? mayCome : isUncertain(state, key)));
  }
  const unread = () =>
    [...state.given].flatMap(([key, { isTried, photo }]) =>
      isTried && (photo?.state ?? 'unread') === 'unread' ? [key] : [],
    );

  /** A photo that could not be opened counts as one that could not be read. */
  function view(): Omit<StepBlurView, 'baked'> {
    const keys = [...state.given.keys()];
    const isSearchOver = state.down !== null || allRead();
    return {
      keys,
      total: keys.length,
      unread: unread(),
      ...covers(),
      read: [...state.given.values()].filter(({ isTried, photo }) => isTried && (!photo || isSettled(photo))).length,
      loading: intake.isLoading(),
      load: intake.load(),
      reading: queue.isReading(),
      down: state.down !== null,
      downReason: state.down ?? '',
      isFileBehind: newPictures.isFileBehind(),
      isUncertain: isAnyUncertain(),
      rows: rows().map((row) => ({ ...row, matching: !isSearchOver && row.mode === 'everywhere' })),
    };
  }

  /** The blurs with all their places in `known`. A box whose aim is worth nothing is aimed afresh next time. */
  function placedBlurs(): Blur[] {
    return state.blurs.map((blur) => {
      const isUnaimed = blur.kind === 'box' && (state.reaim.has(blur) || isAimedBlind(state, blur));
      const known = placesOf(blur, state, placement());
      if (blur.kind === 'text') return { ...blur, known };
      const lies = state.kin.kinOf(blur.of).filter(([id]) => id !== blur.of && !isToken(id));
      return { ...blur, known, lies, ...(isUnaimed && { aimed: false }) };
    });
  }

  /** The photo under the covers that are on, as it is at the call; null when there are none. */
  async function bake(key: string, as: 'png' | 'as it was' = 'png') {
    const [photo, boxes] = [state.given.get(key)?.photo, boxesOn(key)];
    if (!photo || boxes.length === 0) return null;
    const picture = await blurStill(await readFile(photo.png), boxes, photo.isPhoto && as !== 'png');
    return { picture, boxes, sig: photo.sig, digest: photo.digest };
  }

  function reread(): number {
    const missing = intake.missing().length;
    void intake.retry();
    return missing + queue.reread();
  }

  function close(): void {
    intake.stop();
    const nothing = { photos: new Map(), given: new Map(), pictures: new Map(), blurs: [], removed: new Map() };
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
    unread,
    boxesOn,
    placedBlurs,
    coverOf: newPictures.coverOf,
    noteFinished: newPictures.noteFinished,
    setPhotos: intake.setPhotos,
    named: intake.named,
    retry: intake.retry,
    need: queue.need,
    untilRead: () => queue.untilRead([...state.photos.keys()]),
    snapshot: () => placedBlurs().map(toSavedBlur),
    isUncertain: isAnyUncertain,
    /** Somebody has drawn a box on a photo that can't be opened for it. */
    isOutOfReach: () => intake.missing().some((key) => isUncertain(state, key)),
    covered: () => [...placement().per.keys()].filter((key) => boxesOn(key).length > 0),
    photo: (key: string): (Size & { sig: string }) | undefined => state.photos.get(key),
    given: (key: string) => state.given.has(key),
    scanned: () => allRead() && !intake.isRetrying(),
    opened: () => state.photos.size,
    count: () => state.blurs.length,
    rev: () => state.rev,
    isClosed: () => state.closed,
  };
}
