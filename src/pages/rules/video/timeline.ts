// The recording as a line: what has been read, where something happens, and which of it becomes an SOP.

import { clamp } from '../../../shared/numbers.ts';
import type { TimeRange } from '../../../shared/recording.ts';
import type { ImportJob, ImportTimeline } from '../../../shared/video-import.ts';

/** Of the whole length. */
const JOINED_GAP = 0.01;

export interface TimelineBar extends TimeRange {
  /** "offered": found, and not written. */
  kind: 'read' | 'activity' | 'procedure' | 'offered';
}

export interface TimelineMarks {
  saved: number[];
  hashes: number[];
  pos: number | null;
}

/** All but `duration` are percentages of it. */
export interface TimelineModel extends TimelineMarks {
  duration: number;
  bars: TimelineBar[];
}

/** Several pages read the recording at once, each a slice of its own. */
function readBars(reads: TimeRange[], duration: number): TimelineBar[] {
  const bars: TimelineBar[] = [];
  for (const { start, end } of reads.toSorted((a, b) => a.start - b.start)) {
    const last = bars.at(-1);
    if (last && start <= last.end + JOINED_GAP * duration) last.end = Math.max(last.end, end);
    else bars.push({ kind: 'read', start, end });
  }
  return bars;
}

function procedureBars({ candidates, procedures, chosen }: ImportTimeline): TimelineBar[] {
  const isChosen = ({ start, end }: TimeRange) =>
    chosen.length === 0 || chosen.some((range) => start < range.end && end > range.start);
  return [
    ...candidates.map((range): TimelineBar => ({ ...range, kind: 'activity' })),
    ...procedures.map((range): TimelineBar => ({ ...range, kind: isChosen(range) ? 'procedure' : 'offered' })),
  ];
}

export function timelineModel(
  job: ImportJob,
  reads: TimeRange[],
  { saved, hashes, pos }: TimelineMarks,
): TimelineModel {
  const duration = job.videoSeconds || job.timeline.duration;
  if (!duration) return { duration: 0, bars: [], saved: [], hashes: [], pos: null };
  const place = (t: number) => clamp((100 * t) / duration, 0, 100);
  const isRunning = job.state === 'running';
  const isReading = isRunning && (job.stage === 'reading' || job.stage === 'finding');
  const bars = [...(isReading ? readBars(reads, duration) : []), ...procedureBars(job.timeline)];
  return {
    duration,
    bars: bars.map(({ kind, start, end }) => ({ kind, start: place(start), end: place(end) })),
    saved: [...new Set(saved.map(place))],
    hashes: [...new Set(hashes.map(place))],
    pos: isRunning && pos !== null ? place(pos) : null,
  };
}
