// From the blurs of a review to what is hidden: first what the user decided, then a plan for every screen and the
// speech without its blurred words. A place is hidden when any live blur hides it.

import { keyOf } from '../../../shared/find-words.ts';
import {
  type ReviewBlur,
  saidKey,
  saidOn,
  spotOn,
  spotsOf,
  textBoxKey,
  textBoxOn,
} from '../../../shared/privacy-review.ts';
import type { SpeechSegment } from '../../../shared/recording.ts';
import type { Rect } from '../../../shared/rects.ts';
import { type CustomValue, collectItems, redactSegments, type SensitiveItem } from '../../privacy/sensitive-values.ts';
import { type CoverPlan, coverFor } from './cover-plan.ts';
import type { ScannedScreen } from './frame-scanner.ts';

export interface ReviewDecision {
  /** The texts to look for. The same text may stand here twice, under both rules. */
  custom: { text: string; words: boolean }[];
  /** By the id of a text that was found: whether it is hidden where no exception says otherwise. */
  redact: Map<string, boolean>;
  /** By the key of a place on a screen or in the speech. */
  exceptions: Map<string, boolean>;
  /** The drawn boxes, each with the screens on which it is switched on. */
  boxes: { box: Rect; at: number[] }[];
}

/** A shorter value would be found inside too many other words. */
const MIN_LENGTH_TO_CUT = 6;

export const valuesOf = ({ texts, kind, words = false }: ReviewBlur) =>
  texts.map((text) => ({ text, words: kind === 'box' || words }));

/** Every place at which the blur's texts were found, and whether this blur hides it. */
function foundPlaces(blur: ReviewBlur) {
  return blur.items.flatMap(({ id, frames, spans }) => [
    ...frames.flatMap(({ t, boxes }) =>
      boxes.map((box, k) => ({ id, key: textBoxKey(id, t, k), on: textBoxOn(blur, id, t, k, box) })),
    ),
    ...spans.map(({ seg, start }) => ({ id, key: saidKey(id, seg, start), on: saidOn(blur, id, seg, start) })),
  ]);
}

export function decisionOf(blurs: readonly ReviewBlur[]): ReviewDecision {
  const live = blurs.filter(({ gone }) => !gone).map((blur) => ({ blur, places: foundPlaces(blur) }));
  const hiding = live.filter(({ blur, places }) => blur.on || places.some(({ on }) => on));

  const values = hiding.flatMap(({ blur }) => valuesOf(blur));
  const custom = [...new Map(values.map((value) => [`${value.words}|${keyOf(value.text)}`, value])).values()];

  const redact = new Map<string, boolean>();
  for (const { blur } of hiding) for (const { id } of blur.items) redact.set(id, redact.get(id) || blur.on);

  const exceptions = new Map<string, boolean>();
  const everyPlace = hiding.flatMap(({ places }) => places);
  for (const [key, votes] of Map.groupBy(everyPlace, (place) => place.key)) {
    const hidden = votes.some(({ on }) => on);
    if (votes.some(({ id }) => redact.get(id) !== hidden)) exceptions.set(key, hidden);
  }

  const boxes = live.flatMap(({ blur }) => {
    const at = spotsOf(blur).filter((t) => spotOn(blur, t));
    return blur.box && at.length > 0 ? [{ box: blur.box, at }] : [];
  });
  return { custom, redact, exceptions, boxes };
}

/** What is also taken out of every text that goes with the pictures. It may stand there and on no screen. */
export function hiddenValues({ custom }: ReviewDecision, items: readonly SensitiveItem[]): CustomValue[] {
  const shown = new Set(items.filter(({ redact }) => !redact).map(({ text }) => keyOf(text)));
  return custom
    .filter(({ text }) => !shown.has(keyOf(text)))
    .map(({ text }) => ({ text, words: text.length < MIN_LENGTH_TO_CUT }));
}

/** The texts are looked for once more, so that a screen which the matcher failed on is covered all the same. */
export function decide(
  decision: ReviewDecision,
  screens: readonly ScannedScreen[],
  segments: readonly SpeechSegment[],
) {
  const { custom, redact, exceptions, boxes } = decision;
  const items = collectItems({ screens, segments, custom }).map((item) => ({
    ...item,
    redact: redact.get(item.id) ?? true,
  }));

  function planFor(t: number): CoverPlan {
    const screen = screens.find((each) => each.t === t) ?? { t };
    const found = coverFor(screen, items, (id, _t, k, hidden) => exceptions.get(textBoxKey(id, t, k)) ?? hidden);
    const drawn = boxes.filter(({ at }) => at.includes(t)).map(({ box }) => box);
    return drawn.length > 0 ? { ...found, boxes: [...found.boxes, ...drawn], reason: 'blurred' } : found;
  }

  const spoken = items.map(({ id, spans, redact: hidden }) => ({
    redact: true,
    spans: spans.filter(({ seg, start }) => exceptions.get(saidKey(id, seg, start)) ?? hidden),
  }));
  return { items, planFor, segments: redactSegments(segments, spoken) };
}
