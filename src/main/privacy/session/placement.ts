// Turns the blurs into places on the photos. It is worked out once for each state of the session.

import { type Blur, type BoxBlur, type Places, textsOf } from '../../../shared/blurs.ts';
import { clampBox, type Rect, same, within } from '../../../shared/rects.ts';
import { boxesOfValue } from '../sensitive-values.ts';
import { patchOf, samePatch } from '../spot-carry.ts';
import type { SessionState, StepPhoto } from './state.ts';

export interface Placement {
  /** By photo key. */
  per: Map<string, { blur: Blur; box: Rect }[]>;
  at: Map<Blur, Places>;
}

/** A box aimed at a photo that the reader never saw says nothing about what lies under it. */
export const isAimedBlind = ({ down, photos }: SessionState, { key, texts }: BoxBlur): boolean =>
  down !== null && texts.length === 0 && photos.get(key)?.state !== 'read';

function carriedTo(photo: StepPhoto, blur: BoxBlur, state: SessionState): Rect[] {
  const own = state.photos.get(blur.key);
  if (!own || blur.mode === 'here' || !blur.aimed || blur.texts.length > 0 || isAimedBlind(state, blur)) return [];
  const area = `${own.sig} ${blur.box}`;
  const isSame = photo.sameAreas.get(area) ?? samePatch(patchOf(own.grey, blur.box), patchOf(photo.grey, blur.box));
  photo.sameAreas.set(area, isSame);
  return isSame ? [blur.box] : [];
}

function placesOn(photo: StepPhoto, blur: Blur, state: SessionState): Rect[] {
  const drawn = blur.kind === 'text' ? [] : blur.key === photo.key ? [blur.box] : carriedTo(photo, blur, state);
  const matches = (photo.state === 'read' ? textsOf(blur) : []).flatMap((text) =>
    boxesOfValue(photo.lines, text, true),
  );
  const places = [...drawn, ...matches];
  for (const known of blur.known.get(photo.key) ?? []) {
    const box = clampBox(known, photo);
    if (box && !places.some((place) => within(box, place))) places.push(box);
  }
  const off = blur.off.get(photo.key);
  return off?.sig === photo.sig ? places.filter((box) => !off.boxes.some((other) => same(box, other))) : places;
}

export function placesAll(state: SessionState): Placement {
  const placement: Placement = { per: new Map(), at: new Map(state.blurs.map((blur) => [blur, new Map()])) };
  for (const photo of state.photos.values()) {
    const places = state.blurs.flatMap((blur) => {
      const boxes = placesOn(photo, blur, state);
      if (boxes.length > 0) placement.at.get(blur)?.set(photo.key, boxes);
      return boxes.map((box) => ({ blur, box }));
    });
    if (places.length > 0) placement.per.set(photo.key, places);
  }
  return placement;
}

/** Where it lies now, and where it lay on photos that the session does not hold. */
export function placesOf(blur: Blur, { photos }: SessionState, { at }: Placement): Places {
  return new Map([...[...blur.known].filter(([key]) => !photos.has(key)), ...(at.get(blur) ?? [])]);
}
