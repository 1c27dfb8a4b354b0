// The review of a recording before anything is sent: its records, and the rules that say which places are hidden.
// The page draws by these rules and the main process covers by them, so the two cannot drift apart.

import { keyOf } from './find-words.ts';
import type { SpeechSegment } from './recording.ts';
import { overlapOf, type Rect, type Size } from './rects.ts';

export const MAX_BLURS = 1000;
export const MAX_TEXT = 200;

/** A screen is named by its time in the recording; a segment by its place in `transcript`. */
export interface PrivacyReviewMaterial {
  frames: number[];
  duration: number;
  transcript: SpeechSegment[];
  size: Size | null;
}

/** Where one text was found. */
export interface FoundItem {
  id: string;
  text: string;
  frames: { t: number; boxes: Rect[] }[];
  spans: { seg: number; start: number; end: number }[];
}

export interface ReviewBlur {
  /** "b" and a number that grows with every blur. */
  id: string;
  kind: 'box' | 'text';
  on: boolean;
  /** Single places that differ from `on`, by their key. */
  here: Record<string, boolean>;
  /** The screens that a drawn box covers. */
  spots: number[];
  texts: string[];
  items: FoundItem[];
  status: 'matching' | 'done';
  checked: number;
  of: number;
  unclear: boolean;
  /** Removed, and kept for Undo. */
  gone: boolean;
  text: string | null;
  t: number | null;
  box: Rect | null;
  /** What lies under a drawn box has been looked for. */
  aimed?: boolean;
  words?: boolean;
}

/** Of the screens that are `read`, the `unread` failed, and on the `fast` and `unclear` small text may be missed. */
export const SCREEN_MARKS = ['read', 'unread', 'fast', 'unclear'] as const;
export type ScreenMark = (typeof SCREEN_MARKS)[number];

export interface ReviewSnapshot extends Record<ScreenMark, number[]> {
  rev: number;
  blurs: ReviewBlur[];
  /** The text reader has stopped working. */
  down?: true;
  limits: { blurs: number; text: number };
}

export interface ReviewPatch extends Partial<Record<ScreenMark, number[]>> {
  /** The import's. */
  id?: string;
  rev: number;
  blurs: ReviewBlur[];
  /** For the blurs of which only the progress changed. */
  counts?: Record<string, Pick<ReviewBlur, 'checked' | 'status'>>;
  down?: true;
  /** No blur changed. */
  quiet?: true;
}

export const PRIVACY_OPS = ['add-box', 'add-text', 'toggle', 'remove', 'restore', 'view', 'drawn-note'] as const;
export const DRAWN_NOTES = ['too-small', 'no-end', 'waits-for-picture'] as const;
export type DrawnNote = (typeof DRAWN_NOTES)[number];

export interface PrivacyOp {
  op: (typeof PRIVACY_OPS)[number];
  id?: string;
  t?: number;
  box?: number[];
  text?: string;
  words?: true;
  on?: boolean;
  item?: string;
  k?: number;
  seg?: number;
  start?: number;
  why?: DrawnNote;
}

// The keys of `here`.
export const spotKey = (t: number) => `${t}`;
export const textBoxKey = (item: string, t: number, k: number) => `${item}|${t}|${k}`;
export const saidKey = (item: string, seg: number, start: number) => `${item}|s${seg}:${start}`;

export const spotsOf = ({ spots, t }: ReviewBlur): number[] => (spots.length > 0 || t === null ? spots : [t]);

/** The drawn box stands for a text that was found under it. */
export const isUnderDrawnBox = (blur: ReviewBlur, t: number, box: Rect): boolean =>
  blur.box !== null && blur.spots.includes(t) && overlapOf(blur.box, box) > 0;

export const spotOn = (blur: ReviewBlur, t: number): boolean => blur.here[spotKey(t)] ?? blur.on;

export const textBoxOn = (blur: ReviewBlur, item: string, t: number, k: number, box: Rect): boolean =>
  blur.here[textBoxKey(item, t, k)] ?? (isUnderDrawnBox(blur, t, box) ? spotOn(blur, t) : blur.on);

export const saidOn = (blur: ReviewBlur, item: string, seg: number, start: number): boolean =>
  blur.here[saidKey(item, seg, start)] ?? blur.on;

interface Place {
  /** The blur's id, "|", and the key in its `here`. */
  key: string;
  on: boolean;
  /** Flips it. */
  op: PrivacyOp;
}

export interface ReviewPlace extends Place {
  t: number;
  box: Rect;
  /** The drawn box itself. */
  spot: boolean;
}

export interface SaidPlace extends Place {
  seg: number;
  start: number;
  end: number;
}

export function blurPlaces(blur: ReviewBlur): { places: ReviewPlace[]; said: SaidPlace[] } {
  const { id, box: drawn, items } = blur;
  const place = (key: string, on: boolean, aim: Omit<PrivacyOp, 'op'>): Place => ({
    key: `${id}|${key}`,
    on,
    op: { op: 'toggle', id, ...aim },
  });
  const spots = drawn
    ? spotsOf(blur).map((t) => ({ ...place(spotKey(t), spotOn(blur, t), { t }), t, box: drawn, spot: true }))
    : [];
  const found = items.flatMap(({ id: item, frames }) =>
    frames.flatMap(({ t, boxes }) =>
      boxes.flatMap((box, k) => {
        if (isUnderDrawnBox(blur, t, box)) return [];
        return {
          ...place(textBoxKey(item, t, k), textBoxOn(blur, item, t, k, box), { item, t, k }),
          t,
          box,
          spot: false,
        };
      }),
    ),
  );
  const said = items.flatMap(({ id: item, spans }) =>
    spans.map(({ seg, start, end }) => {
      const on = saidOn(blur, item, seg, start);
      return { ...place(saidKey(item, seg, start), on, { item, seg, start }), seg, start, end };
    }),
  );
  return { places: [...spots, ...found], said };
}

export const blurNumber = ({ id }: Pick<ReviewBlur, 'id'>): number => Number(id.slice(1));
const byNumber = (a: ReviewBlur, b: ReviewBlur) => blurNumber(a) - blurNumber(b);

/** The live blurs as the user sees them: those that share a text, also by way of a third, are one. */
export function joinedBlurs(blurs: readonly ReviewBlur[]): ReviewBlur[][] {
  const groupOf = new Map<string, ReviewBlur[]>();
  const groups = new Set<ReviewBlur[]>();
  const keysOf = (blur: ReviewBlur) => blur.texts.map(keyOf).filter(Boolean);
  for (const blur of blurs.filter(({ gone }) => !gone)) {
    const met = new Set(keysOf(blur).map((key) => groupOf.get(key) ?? []));
    const group = [...[...met].flat(), blur].sort(byNumber);
    for (const old of met) groups.delete(old);
    for (const key of group.flatMap(keysOf)) groupOf.set(key, group);
    groups.add(group);
  }
  return [...groups];
}

/** Null when the patch does not follow the state. What it leaves alone stays the very same value. */
export function applyPatch(state: ReviewSnapshot, patch: ReviewPatch): ReviewSnapshot | null {
  if (patch.rev !== state.rev + 1) return null;
  const blurs = new Map([...state.blurs, ...patch.blurs].map((blur) => [blur.id, blur]));
  for (const [id, progress] of Object.entries(patch.counts ?? {})) {
    const blur = blurs.get(id);
    if (blur) blurs.set(id, { ...blur, ...progress });
  }
  const next = { ...state, rev: patch.rev, blurs: [...blurs.values()].sort(byNumber) };
  for (const mark of SCREEN_MARKS) {
    if (patch[mark]?.length) next[mark] = [...new Set([...state[mark], ...patch[mark]])].sort((a, b) => a - b);
  }
  return patch.down ? { ...next, down: true } : next;
}
