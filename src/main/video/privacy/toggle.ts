// Switches a blur, or one of its places. Blurs that share a text lie on top of each other, and a place is hidden
// when any of them hides it, so a click switches the place in all of them.

import {
  blurPlaces,
  type PrivacyOp,
  type ReviewBlur,
  type ReviewPlace,
  type SaidPlace,
  textBoxKey,
} from '../../../shared/privacy-review.ts';
import { overlapOf, same } from '../../../shared/rects.ts';
import { type Failure, failure } from '../../../shared/reply.ts';

type AnyPlace = ReviewPlace | SaidPlace;

const NOT_ITS_PLACE = failure('That is no longer part of this blur.');

function placesOf(blur: ReviewBlur): AnyPlace[] {
  const { places, said } = blurPlaces(blur);
  return [...places, ...said];
}

function isSamePlace(a: AnyPlace, b: AnyPlace): boolean {
  if ('seg' in a || 'seg' in b) return 'seg' in a && 'seg' in b && a.seg === b.seg && a.start === b.start;
  return a.t === b.t && (a.spot || b.spot ? overlapOf(a.box, b.box) > 0 : same(a.box, b.box));
}

function setPlace(blur: ReviewBlur, place: AnyPlace, on: boolean): void {
  blur.here[place.key.slice(blur.id.length + 1)] = on;
  if ('seg' in place || !place.spot) return;
  // A drawn box takes the rest of its screen along.
  for (const { id, frames } of blur.items) {
    const boxes = frames.find(({ t }) => t === place.t)?.boxes ?? [];
    for (const k of boxes.keys()) delete blur.here[textBoxKey(id, place.t, k)];
  }
}

/** The places that the operation names: one that is said, one on a screen, the drawn box, or all of a screen. */
function aimedAt(blur: ReviewBlur, op: PrivacyOp, frames: ReadonlySet<number>): AnyPlace[] | Failure {
  const { item, seg, start, t, k } = op;
  const { places, said } = blurPlaces(blur);
  const isOwn = blur.items.some(({ id }) => id === item);
  if (item !== undefined && seg !== undefined && start !== undefined) {
    return isOwn
      ? said.filter((place) => place.op.item === item && place.seg === seg && place.start === start)
      : NOT_ITS_PLACE;
  }
  if (t === undefined || !frames.has(t)) return failure('Choose a screen.');
  const here = places.filter((place) => place.t === t);
  if (item !== undefined && k !== undefined) {
    return isOwn ? here.filter((place) => place.op.item === item && place.op.k === k) : NOT_ITS_PLACE;
  }
  return here.some(({ spot }) => spot) ? here.filter(({ spot }) => spot) : here;
}

/** `row` holds the blur and those that share a text with it. Answers the blurs that it changed. */
export function toggle(
  blur: ReviewBlur,
  row: readonly ReviewBlur[],
  op: PrivacyOp,
  frames: ReadonlySet<number>,
): ReviewBlur[] | Failure {
  if (op.on !== undefined) return [Object.assign(blur, { on: op.on, here: {} })];
  const aimed = aimedAt(blur, op, frames);
  if ('ok' in aimed) return aimed;
  const twins = row.flatMap((member) =>
    (member === blur ? aimed : placesOf(member).filter((place) => aimed.some((one) => isSamePlace(one, place)))).map(
      (place) => ({ member, place }),
    ),
  );
  const on = !twins.some(({ place }) => place.on);
  for (const { member, place } of twins) setPlace(member, place, on);
  return [blur, ...twins.map(({ member }) => member)];
}
