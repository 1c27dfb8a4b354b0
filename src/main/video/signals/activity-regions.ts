// Where in a recording somebody works on the screen, and whether the speech there talks about it.

import { roundTo, sum } from '../../../shared/numbers.ts';
import type { SpeechSegment, TimeRange } from '../../../shared/recording.ts';

const LIMITS = Object.freeze({
  window: 120,
  step: 10,
  minEvents: 5,
  /** Events a minute. */
  minRate: 2.5,
  mergeGap: 45,
  minLen: 60,
  minRegionEvents: 6,
  edgePad: 5,
  cuePer100: 3,
  silentCoverage: 0.15,
  /** A minute, some thirty words. Fewer that speak of no work are silence: a word in passing, or a mere noise. */
  silentLetters: 150,
});

const GAP_WINDOW = 30;
const GAP_WINDOW_STEP = 10;
const COVERED_PAD = 10;

const anyOf = (words: string) => new RegExp(`\\b(?:${words.split(/\s+/).join('|')})\\b`, 'g');
const ACTIONS = anyOf(`click clicks clicking clicked select selecting selected open opening opened type typing typed
  enter entering choose go going navigate press save add create drag check uncheck right-click double-click hit paste
  copy configure set name edit delete apply capture crop blur submit export`);
const INTERFACE_THINGS = anyOf(`button tab menu field dropdown checkbox window dialog settings option icon panel toolbar
  screen page box list rule wizard screenshot shortcut`);
const SEQUENCE_WORDS = anyOf('first then next now here step');

export interface ActivityRegion extends TimeRange {
  events: number;
}

/** A region with the slower work around it. */
export interface Stretch extends ActivityRegion {
  /** Where its narration is judged: the talk around a demonstration may be long. */
  dense: TimeRange;
  /** Too little changes in it to be work by itself; somebody must also speak of it. */
  isQuiet?: true;
}

export interface Narration {
  /** Cue words in a hundred. */
  per100: number;
  silent: boolean;
  pass: boolean;
}

const inside = (events: readonly number[], { start, end }: TimeRange) => events.filter((t) => t >= start && t < end);
const overlaps = (a: TimeRange) => (b: TimeRange) => b.end > a.start && b.start < a.end;
const lengthOf = ({ start, end }: TimeRange) => end - start;

function windowsOver({ start, end }: TimeRange, length: number, step: number): TimeRange[] {
  const windows = [];
  for (let at = start; at < end; at += step) windows.push({ start: at, end: Math.min(end, at + length) });
  return windows;
}

/** Joins ranges, given in the order of their starts, that lie at most `gap` apart. */
export function joinRanges(ranges: readonly TimeRange[], gap = 0): TimeRange[] {
  const joined: TimeRange[] = [];
  for (const { start, end } of ranges) {
    const last = joined.at(-1);
    if (last && start <= last.end + gap) last.end = Math.max(last.end, end);
    else joined.push({ start, end });
  }
  return joined;
}

/** `events` are the times of screen actions, in any order. */
export function densityRegions(events: readonly number[], duration: number): ActivityRegion[] {
  const sorted = events.toSorted((a, b) => a - b);
  const active = windowsOver({ start: 0, end: duration }, LIMITS.window, LIMITS.step).filter((window) => {
    const count = inside(sorted, window).length;
    return count >= LIMITS.minEvents && count / (lengthOf(window) / 60) >= LIMITS.minRate;
  });
  return joinRanges(active, LIMITS.mergeGap).flatMap((span) => {
    const times = inside(sorted, span);
    const [first, last] = [times[0], times.at(-1)];
    if (first === undefined || last === undefined) return [];
    const [start, end] = [Math.max(0, first - LIMITS.edgePad), Math.min(duration, last + LIMITS.edgePad)];
    return end - start >= LIMITS.minLen && times.length >= LIMITS.minRegionEvents
      ? [{ start, end, events: times.length }]
      : [];
  });
}

/** How far one gets from `start` by those times, the nearest first, without a longer pause. */
const reach = (start: number, times: number[], pause: number) =>
  times.reduce((at, t) => (Math.abs(t - at) <= pause ? t : at), start);

/**
 * People slow down before the last click. What is done near a region belongs to it, unless the next one has it.
 * `screens` are all changes of the screen: the last click, such as Save, often leads back to one that was seen before.
 */
export function workStretches(events: readonly number[], screens: readonly number[], duration: number): Stretch[] {
  const regions = densityRegions(events, duration);
  const stretches: Stretch[] = [];
  for (const [at, dense] of regions.entries()) {
    const [from, to] = [stretches.at(-1)?.end ?? 0, regions[at + 1]?.start ?? duration];
    const times = inside(events, { start: from, end: to }).sort((a, b) => a - b);
    const before = times.filter((t) => t <= dense.start + LIMITS.edgePad).reverse();
    const after = times.filter((t) => t >= dense.end - LIMITS.edgePad);
    const first = reach(dense.start + LIMITS.edgePad, before, LIMITS.mergeGap);
    const done = reach(dense.end - LIMITS.edgePad, after, LIMITS.mergeGap);
    const last = Math.max(done, ...inside(screens, { start: done, end: Math.min(to, done + LIMITS.mergeGap) }));
    const [start, end] = [Math.max(from, first - LIMITS.edgePad), Math.min(to, last + LIMITS.edgePad)];
    stretches.push({ start, end, events: inside(times, { start, end }).length, dense });
  }
  return stretches;
}

/** A task with long explanations between few clicks: the rest of the recording, wherever at least `fewest` screens change. */
export function quietStretches(
  busy: readonly TimeRange[],
  events: readonly number[],
  screens: readonly number[],
  duration: number,
  fewest: number,
): Stretch[] {
  const { edgePad } = LIMITS;
  return openStretches({ start: 0, end: duration }, busy, 0).flatMap((open) => {
    const times = inside(screens, open);
    const [first = 0, last = 0] = [times[0], times.at(-1)];
    if (times.length < fewest) return [];
    const range = { start: Math.max(open.start, first - edgePad), end: Math.min(open.end, last + edgePad) };
    return [{ ...range, events: inside(events, range).length, dense: range, isQuiet: true }];
  });
}

/** The cue words are English. In another language, only how much is said tells silence. */
export function narrationScore(segments: readonly SpeechSegment[], range: TimeRange, isEnglish = true): Narration {
  const heard = segments.filter(overlaps(range));
  const text = heard.map((segment) => segment.text.toLowerCase()).join(' ');
  const count = (pattern: RegExp) => text.match(pattern)?.length ?? 0;
  const words = count(/\S+/g);
  const cues = count(ACTIONS) + count(INTERFACE_THINGS) + count(SEQUENCE_WORDS) / 2;
  const spoken = sum(heard.map(({ start, end }) => Math.min(end, range.end) - Math.max(start, range.start)));
  const coverage = spoken / Math.max(1e-6, lengthOf(range));
  const per100 = words === 0 ? 0 : (100 * cues) / words;
  const isAboutWork = per100 >= LIMITS.cuePer100;
  const isScarce = isEnglish && !isAboutWork && count(/\p{L}/gu) < (LIMITS.silentLetters * lengthOf(range)) / 60;
  const silent = coverage < LIMITS.silentCoverage || isScarce;
  return { per100: roundTo(per100, 1), silent, pass: silent || isAboutWork };
}

const textLength = (texts: Iterable<string>) => [...texts].join('').length;

/** In a fan and in key clicks, the recogniser hears one sentence again and again that nobody has said. */
export function withoutNoise(segments: readonly SpeechSegment[], ranges: readonly TimeRange[]): SpeechSegment[] {
  const noisy = ranges.filter((range) => {
    const texts = segments.filter(overlaps(range)).map(({ text }) => text);
    const isRepeated = 2 * textLength(new Set(texts)) <= textLength(texts);
    return isRepeated && narrationScore(segments, range).per100 < LIMITS.cuePer100;
  });
  return segments.filter((segment) => !noisy.some(overlaps(segment)));
}

function openStretches(region: TimeRange, covered: readonly TimeRange[], pad: number): TimeRange[] {
  const taken = covered
    .map(({ start, end }) => ({ start: Math.max(region.start, start - pad), end: Math.min(region.end, end + pad) }))
    .filter((range) => lengthOf(range) > 0)
    .sort((a, b) => a.start - b.start);
  const joined = joinRanges(taken);
  const starts = [region.start, ...joined.map(({ end }) => end)];
  return starts.map((start, at) => ({ start, end: joined[at]?.start ?? region.end }));
}

/** Long, busy and well narrated stretches of a region that lie outside all of `covered`. */
export function coverageGaps(
  region: TimeRange,
  covered: readonly TimeRange[],
  events: readonly number[],
  segments: readonly SpeechSegment[],
): ActivityRegion[] {
  function isNarrated(range: TimeRange): boolean {
    const { silent, per100 } = narrationScore(segments, range);
    return !silent && per100 >= LIMITS.cuePer100;
  }

  function busyParts(open: TimeRange): TimeRange[] {
    const shifted = inside(events, open).map((t) => t - open.start);
    const found = densityRegions(shifted, lengthOf(open));
    return found.map(({ start, end }) => ({ start: start + open.start, end: end + open.start }));
  }

  const narratedRuns = (busy: TimeRange) =>
    joinRanges(windowsOver(busy, GAP_WINDOW, GAP_WINDOW_STEP).filter(isNarrated));

  return openStretches(region, covered, COVERED_PAD)
    .filter((open) => lengthOf(open) >= LIMITS.minLen)
    .flatMap(busyParts)
    .flatMap(narratedRuns)
    .map((run) => ({ ...run, events: inside(events, run).length }))
    .filter((gap) => lengthOf(gap) >= LIMITS.minLen && gap.events >= LIMITS.minRegionEvents && isNarrated(gap));
}
