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
import { isAimedBlind, type Placement, placesAll, placesOf } from './placement.ts';
import { createReadingQueue, type ReadPhoto } from './reading-queue.ts';
import {
  awaitsAim,
  isSettled,
  isToken,
  isUncertain,
  type SessionChange,
  type SessionState,
  type StepPhoto,
} from './state.ts';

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

/** By how many quarters the key's new photo, which is not open yet, was turned from the one that is. */
function turnAhead({ given, kin }: SessionState, key: string, { id }: StepPhoto): number | null {
  const { photo, token = '' } = given.get(key) ?? {};
  return photo ? 0 : kin.turnsBetween(id, token);
}

function coversOf(state: SessionState, { per }: Placement): Pick<StepBlurView, 'covers' | 'sigs'> {
  const placed = [...state.photos].flatMap(([key, photo]) => {
    const [places, quarters] = [per.get(key), turnAhead(state, key, photo)];
    return places && quarters !== null ? [{ key, photo, places, quarters }] : [];
  });
  const covers = placed.map(({ key, photo, places, quarters }) => {
    const boxOf = (box: Rect) => turnBox(inFractions(box, photo), { w: 1, h: 1 }, quarters);
    return [key, places.map(({ blur, box }): BlurCover => ({ id: blur.id, on: blur.on, box: boxOf(box) }))] as const;
  });
  return {
    covers: Object.fromEntries(covers),
    sigs: Object.fromEntries(placed.map(({ key, photo, quarters }) => [key, `${photo.sig} ${quarters}`])),
  };
}

function rowOf(blur: Blur, state: SessionState, { at }: Placement): Omit<BlurRow, 'matching'> {
  const { id, kind, on } = blur;
  const texts = textsOf(blur);
  return {
    ...{ id, kind, on, texts },
    mode: isSearching(blur) ? 'everywhere' : 'here',
    label: texts[0] ?? 'An area of the screen',
    steps: [...(at.get(blur)?.keys() ?? [])],
    pending: awaitsAim(blur) && state.photos.has(blur.key) ? blur.key : null,
  };
}

export type StepBlur = ReturnType<typeof createStepBlur>;

export function createStepBlur(deps: StepBlurDeps) {
  const { blurs } = savedBlurs(deps.restore);
  const state: SessionState = {
    ...{ given: new Map(), photos: new Map(), pictures: new Map(), kin: createKin(), first: new Map() },
    ...{ brought: new Set(), removed: new Map(), reaim: new Set() },
    ...{ blurs, nextId: idsAfter(blurs), down: null, closed: false, rev: 0 },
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
  function isShown(blur: Blur) {
    if (textsOf(blur).length > 0 || (placement().at.get(blur)?.size ?? 0) > 0) return true;
    const shown = blur.kind === 'box' && state.photos.get(blur.key);
    return shown && state.kin.turnsBetween(blur.of, shown.id) !== null;
  }

  const queue = createReadingQueue(state, deps.readPhoto, deps.log);
  const intake = createIntake(state, queue, deps);

  const boxesOn = (key: string) => (placement().per.get(key) ?? []).flatMap(({ blur, box }) => (blur.on ? [box] : []));
  const newPictures = createNewPictures(state, boxesOn);

  const allRead = () => !intake.isLoading() && state.photos.values().every(isSettled);
  const unread = () => [...state.given.keys()].filter((key) => (state.photos.get(key)?.state ?? 'unread') === 'unread');

  /** A photo that could not be opened counts as one that could not be read. */
  function view(): Omit<StepBlurView, 'baked'> {
    const keys = [...state.given.keys()];
    const isSearchOver = state.down !== null || allRead();
    return {
      ...{ keys, total: keys.length, unread: unread(), ...covers() },
      read: keys.length - [...state.photos.values()].filter((photo) => !isSettled(photo)).length,
      ...{ loading: intake.isLoading(), load: intake.load(), reading: queue.isReading() },
      ...{ down: state.down !== null, downReason: state.down ?? '', isFileBehind: newPictures.isFileBehind() },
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
  async function bake(key: string) {
    const [photo, boxes] = [state.given.get(key)?.photo, boxesOn(key)];
    if (!photo || boxes.length === 0) return null;
    return { png: await blurStill(await readFile(photo.png), boxes), boxes, sig: photo.sig, digest: photo.digest };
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
    ...{ view, bake, reread, close, allRead, unread, boxesOn, placedBlurs },
    ...{ coverOf: newPictures.coverOf, mayUncover: newPictures.mayUncover, noteFinished: newPictures.noteFinished },
    setPhotos: intake.setPhotos,
    retry: intake.retry,
    need: queue.need,
    untilRead: () => queue.untilRead([...state.photos.keys()]),
    snapshot: () => placedBlurs().map(toSavedBlur),
    uncertain: () => [...state.given.keys()].filter((key) => isUncertain(state, key)),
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
