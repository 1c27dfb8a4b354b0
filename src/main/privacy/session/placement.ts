// Turns the blurs into places on the photos. It is worked out once for each state of the session.

import { type Blur, type BoxBlur, type Places, textsOf } from '../../../shared/blurs.ts';
import { clampBox, type Rect, type Size, same, scaleBox, within } from '../../../shared/rects.ts';
import { boxesOfValue } from '../sensitive-values.ts';
import { patchOf, samePatch } from '../spot-carry.ts';
import {
  boxOnPhoto,
  boxOnPicture,
  everyLie,
  type Photo,
  type Picture,
  photosListed,
  placesKey,
  type SessionState,
} from './state.ts';

export interface BlurPlacement {
  /** By photo key. */
  per: Map<string, { blur: Blur; box: Rect }[]>;
  at: Map<Blur, Places>;
}

/** A photo that was never open has no pixels yet: its places are in fractions. */
export const UNOPENED: Size = { w: 1, h: 1 };

/** A box aimed at a photo that the reader never saw says nothing about what lies under it. */
export const isAimedBlind = ({ down, under }: SessionState, blur: BoxBlur): boolean =>
  down !== null && blur.texts.length === 0 && under.get(blur)?.picture?.state !== 'read';

export function drawnOn({ size }: Photo, { box: [x, y, w, h] }: BoxBlur): Rect {
  const box = scaleBox([x, y, w, h], size?.w ?? 1, size?.h ?? 1);
  return (size && clampBox(box, size)) ?? box;
}

/** Where it looks as under the box, a box without text covers the same pixels. */
function carriedTo(photo: Photo, picture: Picture, blur: BoxBlur, state: SessionState): Rect[] {
  const under = state.under.get(blur);
  if (!under || blur.mode === 'here' || !blur.aimed || blur.texts.length > 0 || isAimedBlind(state, blur)) return [];
  return everyLie(under).flatMap((own) => {
    if (!own.picture) return [];
    const box = boxOnPicture(drawnOn(own, blur), own.picture, own);
    const area = `${own.picture.sig} ${box}`;
    const isSame = picture.sameAreas.get(area) ?? samePatch(patchOf(own.picture.grey, box), patchOf(picture.grey, box));
    picture.sameAreas.set(area, isSame);
    return isSame ? [boxOnPhoto(box, picture, photo)] : [];
  });
}

function foundOn(photo: Photo, picture: Picture, blur: Blur): Rect[] {
  const boxes = textsOf(blur).flatMap((text) => boxesOfValue(picture, text, true));
  return boxes.map((box) => boxOnPhoto(box, picture, photo));
}

export function placesOn(photo: Photo, blur: Blur, state: SessionState): Rect[] {
  const { item, size } = photo;
  const isOwn = blur.kind === 'box' && blur.key === item.key;
  const places = isOwn ? [drawnOn(photo, blur)] : [];
  if (!size) return places;
  const found = everyLie(photo).flatMap((lie) => {
    if (!lie.picture) return [];
    const carried = blur.kind === 'box' && !isOwn ? carriedTo(lie, lie.picture, blur, state) : [];
    return [...carried, ...foundOn(lie, lie.picture, blur)];
  });
  for (const box of [...found, ...(blur.known.get(placesKey(photo)) ?? []).map((known) => clampBox(known, size))]) {
    if (box && !places.some((place) => within(box, place))) places.push(box);
  }
  const off = blur.off.get(item.key)?.boxes ?? [];
  return places.filter((box) => !off.some((other) => same(box, other)));
}

export function placesAll(state: SessionState): BlurPlacement {
  const placement: BlurPlacement = { per: new Map(), at: new Map(state.blurs.map((blur) => [blur, new Map()])) };
  for (const photo of photosListed(state)) {
    const places = state.blurs.flatMap((blur) => {
      const boxes = placesOn(photo, blur, state);
      if (boxes.length > 0) placement.at.get(blur)?.set(photo.item.key, boxes);
      return boxes.map((box) => ({ blur, box }));
    });
    if (places.length > 0) placement.per.set(photo.item.key, places);
  }
  return placement;
}

/** Where it lies now, and where it lay on pictures that are not shown: after a crash the file may have one of those. */
export function placesOf(blur: Blur, state: SessionState, { at }: BlurPlacement): Places {
  const places = new Map(blur.known);
  for (const photo of photosListed(state).filter(({ size }) => size)) {
    const boxes = at.get(blur)?.get(photo.item.key);
    places.delete(placesKey(photo));
    if (boxes) places.set(placesKey(photo), boxes);
  }
  return places;
}
