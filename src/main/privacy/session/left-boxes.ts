// A box leaves with the photo it was drawn on, and comes back with the same picture, as after an Undo. Meanwhile its heirs
// keep hidden what it hid on the other photos.

import { type Blur, type BoxBlur, blursWithout } from '../../../shared/blurs.ts';
import { placesAll, placesOf } from './placement.ts';
import type { SessionState, StepPhoto } from './state.ts';

interface LeftBox {
  box: BoxBlur;
  sig: string | undefined;
  heirs: readonly Blur[];
}

export function createLeftBoxes(state: SessionState) {
  let left: LeftBox[] = [];

  /** To be called while the session still holds the photos that go. */
  function partFrom(isGone: (key: string) => boolean): void {
    const placement = placesAll(state);
    state.blurs = state.blurs.flatMap((blur) => {
      const heirs = blursWithout([blur], isGone, (each) => placesOf(each, state, placement), state.nextId);
      if (blur.kind === 'text' || !isGone(blur.key)) return heirs;
      left.push({ box: blur, sig: state.photos.get(blur.key)?.sig, heirs });
      return heirs;
    });
  }

  function comeBackWith(photos: ReadonlyMap<string, StepPhoto>): void {
    const isBack = ({ box, sig }: LeftBox) => sig !== undefined && photos.get(box.key)?.sig === sig;
    for (const { box, heirs } of left.filter(isBack)) {
      const at = state.blurs.findIndex((blur) => heirs.includes(blur));
      state.blurs.splice(at === -1 ? state.blurs.length : at, 0, box);
      state.blurs = state.blurs.filter((blur) => !heirs.includes(blur));
    }
    left = left.filter((one) => !isBack(one));
  }

  return { partFrom, comeBackWith };
}
