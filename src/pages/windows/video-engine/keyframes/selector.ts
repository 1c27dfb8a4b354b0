// Watches a recording as small grey samples and picks the moments at which the screen settled into a new state.
// It passes over the pointer, motion, scrolling, half-drawn screens and pop-ups that merely closed, and folds a quick
// run of small edits in one place into the last of them. What never stands still counts as standing still.

import { median, roundTo } from '../../../../shared/numbers.ts';
import { type Keyframe, SAMPLE_H, SAMPLE_W } from '../../../../shared/recording.ts';
import { meaningfulChange, type ScreenChange } from './changes.ts';
import { isInProgress } from './in-progress.ts';
import { boxDetail, countEdges, flatness, type Grey, partOf } from './measures.ts';
import { createRestlessParts } from './restless-parts.ts';
import { hasScrolled } from './scroll.ts';

export const KEYFRAME_DEFAULTS = Object.freeze({
  width: SAMPLE_W,
  height: SAMPLE_H,
  pixelDelta: 24,
  /** The changed part, against a neighbouring sample, from which a sample counts as moving. */
  stable: 0.0015,
  /** The changed part, against the last settled state, that a new state must exceed. */
  realChange: 0.0012,
  inProgressSeconds: 6,
  inProgressArea: 0.07,
});

const DISMISSAL = Object.freeze({ area: 0.04, detailLeft: 0.1 });
const LOADING = Object.freeze({ ofMedian: 0.4, ofNeighbours: 0.55, shortLivedSeconds: 4 });

type Limits = Record<keyof typeof KEYFRAME_DEFAULTS, number>;

/** Of the first picture, there is no change to measure. */
type NewState = Omit<ScreenChange, 'frac'> & { frac: number | null };

export interface Candidate extends NewState {
  t: number;
  done: number;
  flat: number;
  /** Edges in the whole picture, for each pixel. */
  detail: number;
  /** Edges in the box, over those that the candidate before had there. */
  detailLeft: number;
}

function verdictsOn(candidates: Candidate[], limits: Limits): ('dismissal' | 'loading' | 'kept')[] {
  const usual = median(candidates.map(({ detail }) => detail));
  return candidates.map((candidate, at) => {
    const [before, next] = [candidates[at - 1], candidates[at + 1]];
    if (!before) return 'kept';
    if (partOf(limits, candidate.box) < DISMISSAL.area && candidate.detailLeft < DISMISSAL.detailLeft)
      return 'dismissal';
    // A screen that stands longer, such as a dialog over an empty window, was not on its way.
    const isShortLived = !next || next.t - candidate.t <= LOADING.shortLivedSeconds;
    const neighbours = Math.min(before.detail, next?.detail ?? Infinity);
    const isBare = candidate.detail < Math.max(LOADING.ofMedian * usual, LOADING.ofNeighbours * neighbours);
    return isShortLived && isBare ? 'loading' : 'kept';
  });
}

function toKeyframe({ t, done, frac, box, flat }: Candidate): Keyframe {
  return { t, done, frac: frac === null ? null : roundTo(frac, 4), box, flat: roundTo(flat, 3) };
}

/** The samples are kept without a copy: the caller must not change one afterwards. */
export function createKeyframeSelector(options: Partial<Limits> = {}) {
  const limits = { ...KEYFRAME_DEFAULTS, ...options };
  const { width, height } = limits;
  const whole = { x0: 0, y0: 0, x1: width - 1, y1: height - 1 };
  const parts = createRestlessParts(limits);
  const candidates: Candidate[] = [];
  const stats = { samples: 0, unsettled: 0, cursor_or_tiny: 0, scroll: 0 };
  /** Judged one sample late, when it is known whether the screen went on moving. */
  let newest: { grey: Grey; t: number; motionIn: number } | null = null;
  let reference: Grey | null = null;
  let lastCandidate: Grey | null = null;
  /** The last candidate, until something else of its page has come into view. */
  let current: Candidate | undefined;

  function addCandidate(grey: Grey, t: number, state: NewState): void {
    const { box } = state;
    const detailBefore = Math.max(1e-6, boxDetail(lastCandidate ?? grey, limits, box));
    const detailLeft = boxDetail(grey, limits, box) / detailBefore;
    const detail = countEdges(grey, limits, whole) / grey.length;
    candidates.push({ ...state, t, done: t, detail, detailLeft, flat: flatness(grey, limits, box) });
    current = candidates.at(-1);
    lastCandidate = reference = grey;
  }

  function judgeNewest(motionOut: number): unknown {
    if (!newest) return;
    const { t, motionIn } = newest;
    if (!reference) return addCandidate(newest.grey, t, { box: whole, frac: null, clusters: [] });
    if (Math.max(motionIn, motionOut) >= limits.stable) return stats.unsettled++;
    const grey = parts.calmed(newest.grey, reference);
    const change = meaningfulChange(grey, reference, limits);
    if (!change) {
      if (current) current.done = t;
      return stats.cursor_or_tiny++;
    }
    if (!hasScrolled(grey, reference, limits, change)) return addCandidate(grey, t, change);
    stats.scroll++;
    current = undefined;
    reference = grey;
  }

  function push(grey: Grey, t: number): void {
    if (grey.length !== width * height) throw new Error(`keyframes: expected a ${width}x${height} greyscale frame`);
    stats.samples++;
    const motion = parts.follow(grey, newest?.grey ?? grey) / grey.length;
    judgeNewest(motion);
    newest = { grey, t, motionIn: motion };
  }

  function finish() {
    judgeNewest(0);
    newest = reference = lastCandidate = null;
    const verdicts = verdictsOn(candidates, limits);
    const count = (wanted: string) => verdicts.filter((verdict) => verdict === wanted).length;
    const kept = candidates.filter((_, at) => verdicts[at] === 'kept');
    const settled = kept.filter((candidate, at) => at === 0 || !isInProgress(candidate, kept[at + 1], limits));
    const dropped = { loading: count('loading'), dismissal: count('dismissal') };
    return {
      keyframes: settled.map(toKeyframe),
      candidates: candidates.length,
      stats: { ...stats, ...dropped, merged_in_progress: kept.length - settled.length },
    };
  }

  return { push, finish, latestCandidate: () => candidates.at(-1) };
}
