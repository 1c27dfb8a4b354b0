// What is done with a recording on this computer alone: reading it, finding activity, and hearing what was said there.

import { sum } from '../../../../shared/numbers.ts';
import { type Keyframe, SAMPLE_H, type TimeRange } from '../../../../shared/recording.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import type { KeyframeSlice, TranscriptWindow } from '../../engine/door.ts';
import {
  joinRanges,
  narrationScore,
  quietStretches,
  type Stretch,
  withoutNoise,
  workStretches,
} from '../../signals/activity-regions.ts';
import { type ScreenAction, screenActions } from '../../signals/novelty.ts';
import { collapseSegmentRepeats } from '../../signals/repetition-guard.ts';
import type { KeptImport, Recording } from './kept.ts';

/** Speech this close to a stretch of activity is heard too. */
const CONTEXT_SECONDS = 30;
/** At most this share of the picture high, at least this many times as wide, and so new: in a meeting, text is small. */
const TEXT_LINE = Object.freeze({ height: 0.1, ratio: 2, novelty: 4 });
/** So many screens tell a short or slow task from a still picture. */
const FEWEST_SCREENS = 3;
/** A screen that was still this shortly before the end of its slice has not been left: somebody types or points. */
const REST_SECONDS = 2;
const LIVE = Object.freeze({ lines: 20, chars: 300 });

const speechLanguage = ({ meta }: KeptImport) => meta.language.split('-')[0];
const byTime = (a: { t: number }, b: { t: number }) => a.t - b.t;

/** Freshly typed text is as uneven as a camera's picture; but it is new, and has the shape of a line. */
function showsCamera({ box }: Keyframe, score?: ScreenAction): boolean {
  const [width, height] = box ? [box.x1 - box.x0 + 1, box.y1 - box.y0 + 1] : [0, SAMPLE_H];
  const isNew = score !== undefined && score.novelty >= TEXT_LINE.novelty;
  const isTyping = isNew && height <= SAMPLE_H * TEXT_LINE.height && width >= height * TEXT_LINE.ratio;
  return score?.camera === true && !isTyping;
}

/** The user chose this file: where it is nowhere busy, all of it is the task. */
function stretchesIn({ keyframes, actions, duration }: Recording): Stretch[] {
  const screens = keyframes.filter(({ camera }) => !camera).map(({ t }) => t);
  const busy = workStretches(actions, screens, duration);
  const whole = { start: 0, end: duration };
  if (busy.length === 0 && screens.length >= FEWEST_SCREENS)
    return [{ ...whole, events: screens.length, dense: whole }];
  const quiet = quietStretches(busy, actions, screens, duration, FEWEST_SCREENS);
  return [...busy, ...quiet].sort((a, b) => a.start - b.start);
}

/** A state that lasts beyond its slice is done only in a later one. */
export function joinSlices(slices: KeyframeSlice[]): Keyframe[] {
  const joined: Keyframe[] = [];
  for (const { from, keyframes, heldUntil } of slices.toSorted((a, b) => a.from - b.from)) {
    const last = joined.at(-1);
    if (last && last.done >= from - REST_SECONDS)
      joined.splice(-1, 1, { ...last, done: Math.max(last.done, heldUntil) });
    joined.push(...keyframes.toSorted(byTime));
  }
  return joined;
}

export async function readRecording(kept: KeptImport): Promise<void> {
  const { engine, owner, videoPath, scratchDir, link } = kept;
  const slices: KeyframeSlice[] = [];
  const { duration, width, height } = await engine.analyzeVideo({
    owner,
    videoPath,
    scratchDir,
    language: speechLanguage(kept),
    onKeyframeSlice: (slice) => slices.push(slice),
    onProgress: link.onProgress,
    onPreview: (frame) => link.onProgress({ stage: 'preview', ...frame }),
  });
  const found = joinSlices(slices);
  const thumbs = slices.flatMap((slice) => slice.thumbs).sort(byTime);
  const scores = await screenActions(found, thumbs);
  const keyframes = found.map((keyframe, at) => ({ ...keyframe, camera: showsCamera(keyframe, scores[at]) }));
  const actions = scores.filter(({ action }) => action).map(({ t }) => t);

  kept.recording = { duration, width, height, keyframes, thumbs, actions };
  kept.candidates = stretchesIn(kept.recording);
  link.onProgress({ stage: 'candidates', duration, regions: kept.candidates });
}

export function transcriptRanges(regions: TimeRange[], duration: number): TimeRange[] {
  const widened = regions.map(({ start, end }) => ({
    start: Math.max(0, start - CONTEXT_SECONDS),
    end: Math.min(duration, end + CONTEXT_SECONDS),
  }));
  return joinRanges(widened.sort((a, b) => a.start - b.start));
}

export async function listen(kept: KeptImport): Promise<void> {
  const { engine, owner, link } = kept;
  stopIfCancelled(link.signal);
  const ranges = transcriptRanges(kept.candidates, kept.recording.duration);
  const windows = new Map<number, TranscriptWindow>();

  function onTranscriptWindow(window: TranscriptWindow): void {
    windows.set(window.id, window);
    const lines = window.segments
      .slice(0, LIVE.lines)
      .map(({ start, text }) => ({ t: start, text: text.slice(0, LIVE.chars) }));
    link.onProgress({ stage: 'heard', from: window.from, to: window.to, lines });
  }

  link.onProgress({ stage: 'transcript', ranges });
  const onModelProgress = (sentence: string | null) => link.onProgress({ stage: 'model', sentence });
  await engine.transcribeRanges({ owner, ranges, onTranscriptWindow, onModelProgress });
  const inOrder = [...windows.values()].sort((a, b) => a.id - b.id);
  const heard = inOrder.flatMap(({ segments }) => segments);
  kept.segments = collapseSegmentRepeats(withoutNoise(heard, kept.candidates));
  kept.transcribedSeconds = Math.round(sum(ranges.map(({ start, end }) => end - start)));
}

/** Keeps the stretches that are silent or sound like a procedure. Only English can be told by its words. */
export function judgeNarration(kept: KeptImport): void {
  const isEnglish = speechLanguage(kept) === 'en';
  const judged = kept.candidates.map((region) => {
    const { silent, pass } = narrationScore(kept.segments, region.dense, isEnglish);
    return { ...region, silent, passed: region.isQuiet && silent ? false : pass || !isEnglish };
  });
  kept.regions = judged.filter(({ passed }) => passed);
  kept.link.onProgress({ stage: 'regions', regions: judged.map(({ start, end, passed }) => ({ start, end, passed })) });
  if (kept.regions.length > 0) kept.link.onProgress({ stage: 'judging', regions: kept.regions.length });
}
