// What the review screen shows, worked out from the page's copy of the review: its rows, and their places by screen
// and by spoken segment.

import { keyOf } from '../../../shared/find-words.ts';
import { sum } from '../../../shared/numbers.ts';
import {
  blurNumber,
  blurPlaces,
  joinedBlurs,
  type ReviewBlur,
  type ReviewPlace,
  type ReviewSnapshot,
  type SaidPlace,
} from '../../../shared/privacy-review.ts';

/** Blurs that share a text are one row. */
export interface ReviewRow {
  id: string;
  members: string[];
  newest: number;
  /** What a drawn box still waits for: its screen's reading, or the look under it. */
  pending: 'screen' | 'box' | null;
  lines: string[];
  places: ReviewPlace[];
  said: SaidPlace[];
  matching: boolean;
  unclear: boolean;
  /** The screen to show for it. */
  first: number | undefined;
  state: 'on' | 'off' | 'mixed';
  /** The screens on which it has places, in order. */
  screens: number[];
  /** The numbers of its places that are left visible, and blurred. */
  shown: number;
  blurred: number;
}

const WITHOUT_TEXT = { screen: 'Reading this screen…', box: 'Reading what’s under it…', none: 'An area of the screen' };
const NO_PLACES: ReviewPlace[] = [];

/** A blur of which only the progress changed keeps its `items`, and so its places. That is most patches. */
const knownPlaces = new WeakMap<ReviewBlur['items'], ReturnType<typeof blurPlaces>>();

function placesOf(blur: ReviewBlur) {
  const places = knownPlaces.get(blur.items) ?? blurPlaces(blur);
  knownPlaces.set(blur.items, places);
  return places;
}

function oneForEach<T>(list: T[], keyFor: (each: T) => string, isBetter = (_: T) => false): T[] {
  return [...Map.groupBy(list, keyFor).values()].flatMap((equal) => equal.find(isBetter) ?? equal.slice(0, 1));
}

function rowOf(blurs: ReviewBlur[], read: ReadonlySet<number>, down: boolean): ReviewRow {
  const places = blurs.flatMap((blur) => placesOf(blur).places);
  const spoken = blurs.flatMap((blur) => placesOf(blur).said);
  const said = oneForEach(
    spoken,
    ({ seg, start }) => `${seg}:${start}`,
    ({ on }) => on,
  );
  const lines = oneForEach(
    blurs.flatMap(({ texts }) => texts),
    keyOf,
  );
  const drawn = blurs.find(({ kind }) => kind === 'box');
  const isPending = lines.length === 0 && !down && drawn?.aimed === false;
  const pending = isPending ? (read.has(drawn.t ?? -1) ? 'box' : 'screen') : null;
  const blurred = [...places, ...said].filter(({ on }) => on).length;
  const shown = places.length + said.length - blurred;
  const isOn = blurred + shown > 0 ? blurred > 0 : blurs.some(({ on }) => on);
  return {
    pending,
    places,
    said,
    shown,
    blurred,
    id: `o:${blurs[0]?.id}`,
    members: blurs.map(({ id }) => id),
    newest: Math.max(...blurs.map(blurNumber)),
    lines: lines.length > 0 ? lines : [WITHOUT_TEXT[pending ?? 'none']],
    matching: blurs.some(({ status }) => status === 'matching'),
    unclear: blurs.some(({ unclear }) => unclear),
    first: drawn?.t ?? places[0]?.t,
    state: blurred > 0 && shown > 0 ? 'mixed' : isOn ? 'on' : 'off',
    screens: [...new Set(places.map(({ t }) => t))].sort((a, b) => a - b),
  };
}

export const groupBlurRows = (blurs: readonly ReviewBlur[], read: ReadonlySet<number>, down: boolean): ReviewRow[] =>
  joinedBlurs(blurs)
    .map((members) => rowOf(members, read, down))
    .sort((a, b) => b.newest - a.newest);

function withoutOverlaps(places: SaidPlace[]): SaidPlace[] {
  const inOrder = places.toSorted((a, b) => a.start - b.start);
  return inOrder.filter(({ start }, at) => inOrder.slice(0, at).every(({ end }) => end <= start));
}

/** How far a screen's reading can be trusted. */
export type ScreenTrust = 'waiting' | 'unread' | 'quick' | 'unclear' | 'read';

export type ReviewView = ReturnType<typeof reviewView>;

export function reviewView(frames: readonly number[], state: ReviewSnapshot) {
  const [read, unread, fast, unclear] = [
    new Set(state.read),
    new Set(state.unread),
    new Set(state.fast),
    new Set(state.unclear),
  ];
  const down = state.down === true;
  const rows = groupBlurRows(state.blurs, read, down);
  const rowByBlur = new Map(rows.flatMap((row) => row.members.map((id) => [id, row])));
  const byScreen = Map.groupBy(
    rows.flatMap(({ places }) => places),
    ({ t }) => t,
  );
  const bySegment = Map.groupBy(
    rows.flatMap(({ said }) => said),
    ({ seg }) => seg,
  );

  function trustOf(t: number): ScreenTrust {
    if (!read.has(t)) return 'waiting';
    return unread.has(t) ? 'unread' : fast.has(t) ? 'quick' : unclear.has(t) ? 'unclear' : 'read';
  }

  return {
    frames,
    rows,
    down,
    trustOf,
    rowOf: (blurId?: string | null) => rowByBlur.get(blurId ?? ''),
    placesAt: (t: number) => byScreen.get(t) ?? NO_PLACES,
    saidIn: (seg: number) => withoutOverlaps(bySegment.get(seg) ?? []),
    totals: {
      rows: rows.length,
      places: sum(rows.map(({ blurred }) => blurred)),
      shown: sum(rows.map(({ shown }) => shown)),
    },
  };
}

export interface StripMark {
  /** The screen's index. */
  i: number;
  left: string;
  /** "off" when something on the screen is left visible. */
  state: 'on' | 'off';
}

export function stripMarks({ frames, placesAt }: Pick<ReviewView, 'frames' | 'placesAt'>): StripMark[] {
  return frames.flatMap((t, i) => {
    const left = frames.length === 1 ? '50%' : `${((100 * i) / (frames.length - 1)).toFixed(2)}%`;
    return placesAt(t).length > 0 ? { i, left, state: placesAt(t).every(({ on }) => on) ? 'on' : 'off' } : [];
  });
}

/** The next or the previous of an ascending list, round its ends. */
export const stepAmong = (list: readonly number[], from: number, direction: 1 | -1): number | undefined =>
  direction > 0 ? (list.find((each) => each > from) ?? list[0]) : (list.findLast((each) => each < from) ?? list.at(-1));
