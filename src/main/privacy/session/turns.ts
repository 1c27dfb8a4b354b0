// When a photo comes back turned, its covers turn with it.

import { type Rect, same, turnBox } from '../../../shared/rects.ts';
import { loadSharp } from '../../pictures/load-sharp.ts';
import { placesAll } from './placement.ts';
import { everyBlur, type SessionState, type StepPhoto } from './state.ts';

const TURN_THUMB = 24;
const TURN_MATCH = 10;
const TURN_MARGIN = 4;

async function thumbnail({ grey }: StepPhoto, quarters: number): Promise<Buffer> {
  const picture = (await loadSharp())(grey.px, { raw: { width: grey.cw, height: grey.ch, channels: 1 } });
  const small = picture.rotate(90 * quarters).resize(TURN_THUMB, TURN_THUMB, { fit: 'fill' });
  return small.greyscale().raw().toBuffer();
}

/** By how many quarters the old photo must be turned to look like the new one; 0 when that can't be told. */
async function turnOf(before: StepPhoto, after: StepPhoto): Promise<number> {
  const sameShape = after.w === before.w && after.h === before.h;
  const swapped = after.w === before.h && after.h === before.w;
  const wanted = await thumbnail(after, 0);
  async function scored(quarters: number) {
    const turned = await thumbnail(before, quarters);
    const difference = turned.reduce((total, value, at) => total + Math.abs(value - (wanted[at] ?? 0)), 0);
    return { quarters, score: difference / turned.length };
  }
  const candidates = await Promise.all([...(swapped ? [1, 3] : []), ...(sameShape ? [2] : [])].map(scored));
  const [best] = candidates.sort((a, b) => a.score - b.score);
  if (!best || best.score > TURN_MATCH) return 0;
  return sameShape && (await scored(0)).score < best.score + TURN_MARGIN ? 0 : best.quarters;
}

/** What the page told comes first, then what is known of a picture that Undo brings back, and only then the test. */
export function createTurnFinder() {
  const known = new Map<string, Map<string, number>>();
  return async (before: StepPhoto, after: StepPhoto, told: number | undefined): Promise<number> => {
    const seen = known.get(before.key);
    const lying = seen?.has(before.sig) ? seen : new Map([[before.sig, 0]]);
    const [from = 0, to] = [lying.get(before.sig), lying.get(after.sig)];
    const quarters = told ?? (to === undefined ? await turnOf(before, after).catch(() => 0) : (to - from + 4) % 4);
    if (quarters > 0) known.set(before.key, lying.set(after.sig, (from + quarters) % 4));
    return quarters;
  };
}

/** To be called while the session still holds `before`. What was found on it is remembered until `after` is read. */
export function turnPlaces(state: SessionState, before: StepPhoto, after: StepPhoto, quarters: number): void {
  const { key } = before;
  const { at } = placesAll(state);
  const turn = (box: Rect) => turnBox(box, before, quarters);
  for (const blur of everyBlur(state)) {
    const places = [...(blur.known.get(key) ?? []), ...(at.get(blur)?.get(key) ?? [])];
    const distinct = places.filter((box, index) => places.findIndex((other) => same(box, other)) === index);
    if (distinct.length > 0) blur.known.set(key, distinct.map(turn));
    if (blur.kind === 'box' && blur.key === key) blur.box = turn(blur.box);
    const off = blur.off.get(key);
    if (off?.sig === before.sig) blur.off.set(key, { sig: after.sig, boxes: off.boxes.map(turn) });
  }
}
