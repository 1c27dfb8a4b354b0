// A blur, and the form in which it is stored. Places are in pixels of their photo as it lay at first, before any turn.

import { countLettersAndDigits, keyOf } from './find-words.ts';
import { fieldsOf, listOf, textOr, textOrNull } from './plain.ts';
import { isBox, type Rect } from './rects.ts';
import { type Failure, failure } from './reply.ts';
import { type BlurMode, MAX_TEXT } from './requests/step-blur.ts';

const MAX_STORED_TEXT = 2000;

/** Boxes by photo key. */
export type Places = Map<string, Rect[]>;

interface Common {
  id: string;
  on: boolean;
  /** Places that are remembered rather than found, by picture: from the stored list, or carried through a turn. */
  known: Places;
  /** Places that were switched off. They count only while the photo has that signature. */
  off: Map<string, { sig: string; boxes: Rect[] }>;
}

export interface TextBlur extends Common {
  kind: 'text';
  text: string;
}

export interface BoxBlur extends Common {
  kind: 'box';
  mode: BlurMode;
  /** The photo that it was drawn on. Another photo under that key is covered at the same place. */
  key: string;
  /** In fractions of that photo. Older lists have it in pixels, which count until that is open. */
  box: Rect;
  /** The texts under it have been looked for. */
  aimed: boolean;
  texts: string[];
}

export type Blur = TextBlur | BoxBlur;

export const isSearching = (blur: Blur): boolean => blur.kind === 'text' || blur.mode === 'everywhere';

export const textsOf = (blur: Blur): string[] =>
  blur.kind === 'text' ? [blur.text] : isSearching(blur) ? blur.texts : [];

export const newBlur = (id: string): Common => ({ id, on: true, known: new Map(), off: new Map() });

/** Counts on from the highest of them. */
export function idsAfter(blurs: readonly Blur[]): () => string {
  let last = Math.max(0, ...blurs.map(({ id }) => Number(id.slice(1))));
  return () => `b${++last}`;
}

export function textBlurFor(blurs: readonly Blur[], text: string): Blur | undefined {
  return blurs.find((blur) => blur.kind === 'text' && keyOf(blur.text) === keyOf(text));
}

/** Why this can't be blurred wherever it stands; null when it can. */
export function refusedText(text: string): Failure | null {
  if (countLettersAndDigits(text) < 2) return failure('Type at least two letters or digits.');
  return text.length > MAX_TEXT ? failure(`No more than ${MAX_TEXT} characters.`) : null;
}

const boxesIn = (value: unknown): Rect[] => listOf(value).filter(isBox);
const isStoredText = (value: unknown): value is string =>
  !!textOrNull(value) && textOr(value).length <= MAX_STORED_TEXT;

function savedBlur(stored: unknown): Blur | null {
  const { id, kind, text, mode, key, box, on, aimed, texts, places, off } = fieldsOf(stored);
  if (!/^b\d{1,6}$/.test(textOr(id))) return null;
  const common = { ...newBlur(textOr(id)), on: on !== false };
  for (const [photo, boxes] of Object.entries(fieldsOf(places))) {
    if (boxesIn(boxes).length > 0) common.known.set(photo, boxesIn(boxes));
  }
  for (const [photo, entry] of Object.entries(fieldsOf(off))) {
    const [sig, boxes] = [textOr(fieldsOf(entry).sig), boxesIn(fieldsOf(entry).boxes)];
    if (/^[0-9a-f]{32}$/.test(sig) && boxes.length > 0) common.off.set(photo, { sig, boxes });
  }
  if (kind === 'text') return isStoredText(text) ? { ...common, kind, text: text.normalize() } : null;
  if (kind !== 'box' || !textOrNull(key) || !isBox(box)) return null;
  const aim = { aimed: aimed === true, texts: listOf(texts).filter(isStoredText) };
  return { ...common, kind, mode: mode === 'here' ? mode : 'everywhere', key: textOr(key), box, ...aim };
}

/** `whole`: it was a list, and nothing of it had to be dropped. */
export function savedBlurs(stored: unknown): { blurs: Blur[]; whole: boolean } {
  const byId = new Map<string, Blur>();
  for (const blur of listOf(stored).map(savedBlur)) if (blur && !byId.has(blur.id)) byId.set(blur.id, blur);
  return { blurs: [...byId.values()], whole: Array.isArray(stored) && byId.size === stored.length };
}

export type SavedBlur = ReturnType<typeof toSavedBlur>;

/** Its `known` places are the ones that are stored. */
export function toSavedBlur(blur: Blur) {
  const { id, on, known, off } = blur;
  const places = { places: Object.fromEntries(known), ...(off.size > 0 && { off: Object.fromEntries(off) }) };
  if (blur.kind === 'text') return { id, kind: blur.kind, text: blur.text, on, ...places };
  const { kind, mode, key, box, aimed, texts } = blur;
  return { id, kind, mode, key, box, on, aimed, texts, ...places };
}

/**
 * The list once some photos are gone. A box that was drawn on one of them goes too, but what it hid elsewhere stays
 * hidden: its texts become text blurs, and without texts each of its other places becomes a box of its own.
 */
export function blursWithout(
  blurs: readonly Blur[],
  isGone: (key: string) => boolean,
  placesOf: (blur: Blur) => Places = ({ known }) => known,
  nextId = idsAfter(blurs),
): Blur[] {
  return blurs.flatMap((blur): Blur[] => {
    if (blur.kind === 'text' || !isGone(blur.key)) return [blur];
    const { on, off } = blur;
    const left = [...placesOf(blur)].filter(([key]) => !isGone(key));
    if (textsOf(blur).length > 0) {
      return blur.texts.map((text, at) => {
        const known = new Map(at === 0 ? left : []);
        return { id: nextId(), kind: 'text', text, on, known, off: structuredClone(off) };
      });
    }
    return left.flatMap(([key, boxes]) =>
      boxes.map(
        (box): Blur => ({
          ...newBlur(nextId()),
          on,
          kind: 'box',
          mode: 'here',
          key,
          box,
          aimed: false,
          texts: [],
        }),
      ),
    );
  });
}
