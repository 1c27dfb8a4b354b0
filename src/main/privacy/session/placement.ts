// Turns the blurs into places on the photos. It is worked out once for each state of the session.

import { type Blur, type BoxBlur, type Places, textsOf } from '../../../shared/blurs.ts';
import { clampBox, type Rect, same, turnBox, within } from '../../../shared/rects.ts';
import { boxesOfValue } from '../sensitive-values.ts';
import { patchOf, samePatch } from '../spot-carry.ts';
import { everyBlur, ID_LENGTH, type SessionState, type StepPhoto, sightsOf } from './state.ts';

export interface BlurPlacement {
  /** By photo key. */
  per: Map<string, { blur: Blur; box: Rect }[]>;
  at: Map<Blur, Places>;
}

/** A box aimed at a photo that the reader never saw says nothing about what lies under it. */
export const isAimedBlind = ({ down, pictures }: SessionState, { of, texts }: BoxBlur): boolean =>
  down !== null && texts.length === 0 && pictures.get(of)?.state !== 'read';

/** Where boxes of one picture lie on another that shows the same; null when it is not known to. */
export function boxesFrom(
  { kin }: SessionState,
  from: string,
  photo: StepPhoto,
  boxes: readonly Rect[],
): Rect[] | null {
  const quarters = kin.turnsBetween(from, photo.id);
  if (quarters === null) return null;
  const size = quarters % 2 ? { w: photo.h, h: photo.w } : photo;
  return boxes.map((box) => turnBox(box, size, quarters));
}

/**
 * A box keeps the picture that it was drawn on; on another, its `known` place counts. What may show the same under its
 * key is covered whole.
 */
function drawnOn(photo: StepPhoto, blur: BoxBlur, state: SessionState): Rect[] {
  const isAnother = state.pictures.has(blur.of) || state.brought.has(photo.id);
  return boxesFrom(state, blur.of, photo, [blur.box]) ?? (isAnother ? [] : [[0, 0, photo.w, photo.h]]);
}

/** A key's new picture keeps the boxes of the one before it at their coordinates. */
export function keepBoxes(state: SessionState, key: string, before: StepPhoto, photo: StepPhoto): void {
  if (state.kin.turnsBetween(before.id, photo.id) !== null) return;
  for (const blur of everyBlur(state)) {
    const isKept = blur.kind === 'box' && blur.key === key && state.kin.turnsBetween(blur.of, photo.id) === null;
    const own = isKept && boxesFrom(state, blur.of, before, [blur.box]);
    const known = isKept && boxesFrom(state, state.first.get(key) ?? '', before, blur.known.get(key) ?? []);
    blur.known.set(key, own || known || []);
  }
  state.first.set(key, photo.id);
}

function carriedTo(photo: StepPhoto, blur: BoxBlur, state: SessionState): Rect[] {
  const own = state.pictures.get(blur.of);
  if (!own || blur.mode === 'here' || !blur.aimed || blur.texts.length > 0 || isAimedBlind(state, blur)) return [];
  const area = `${own.id} ${blur.box}`;
  const isSame = photo.sameAreas.get(area) ?? samePatch(patchOf(own.grey, blur.box), patchOf(photo.grey, blur.box));
  photo.sameAreas.set(area, isSame);
  return isSame ? [blur.box] : [];
}

/** Also where it was read before the picture was turned: lying on its side, text is not read. */
function matchesOn(photo: StepPhoto, text: string, state: SessionState): Rect[] {
  return sightsOf(state, photo.id).flatMap(({ photo: seen, quarters }) =>
    boxesOfValue(seen, text, true).map((box) => turnBox(box, seen, quarters)),
  );
}

function placesOn(key: string, photo: StepPhoto, blur: Blur, state: SessionState): Rect[] {
  const ofBox = (box: BoxBlur) =>
    box.drawn ? [] : box.key === key ? drawnOn(photo, box, state) : carriedTo(photo, box, state);
  const places = blur.kind === 'text' ? [] : ofBox(blur);
  const remembered = boxesFrom(state, state.first.get(key) ?? photo.id, photo, blur.known.get(key) ?? []) ?? [];
  const found = textsOf(blur).flatMap((text) => matchesOn(photo, text, state));
  for (const box of [...found, ...remembered.map((known) => clampBox(known, photo))]) {
    if (box && !places.some((place) => within(box, place))) places.push(box);
  }
  const off = offBoxes(state, blur, key);
  return places.filter((box) => !off.some((other) => same(box, other)));
}

/** The places on the key's photo at which the blur was switched off. */
export function offBoxes(state: SessionState, blur: Blur, key: string): Rect[] {
  const [off, photo] = [blur.off.get(key), state.photos.get(key)];
  return (off && photo && boxesFrom(state, off.sig.slice(0, ID_LENGTH), photo, off.boxes)) ?? [];
}

export function placesAll(state: SessionState): BlurPlacement {
  const placement: BlurPlacement = { per: new Map(), at: new Map(state.blurs.map((blur) => [blur, new Map()])) };
  for (const [key, photo] of state.photos) {
    const places = state.blurs.flatMap((blur) => {
      const boxes = placesOn(key, photo, blur, state);
      if (boxes.length > 0) placement.at.get(blur)?.set(key, boxes);
      return boxes.map((box) => ({ blur, box }));
    });
    if (places.length > 0) placement.per.set(key, places);
  }
  return placement;
}

/** Where it lies now, and where it lay on photos that the session does not hold. */
export function placesOf(blur: Blur, { photos }: SessionState, { at }: BlurPlacement): Places {
  return new Map([...[...blur.known].filter(([key]) => !photos.has(key)), ...(at.get(blur) ?? [])]);
}
