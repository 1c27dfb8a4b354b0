// From what the model marked to the procedures that can be written, each with its screens.

import type { TimeRange } from '../../../../shared/recording.ts';
import type { Procedure, Triage } from './triage.ts';

/** A screen this close to a stretch still belongs to it. */
export const PAD_SECONDS = 10;
const GAP_MIN_SECONDS = 30;
const GAP_MIN_STATES = 4;

export interface PlannedProcedure extends Procedure {
  /** The times of its keyframes, ascending. */
  frames: number[];
}

export const timesIn = (times: number[], { start, end }: TimeRange, pad = 0): number[] =>
  times.filter((t) => t >= start - pad && t <= end + pad);

/** Why a procedure that was found at second look is not believed; null when it is. */
export function doubtAboutGap(procedure: TimeRange, actions: number[]): string | null {
  const seconds = Math.round(procedure.end - procedure.start);
  const states = timesIn(actions, procedure).length;
  const doubts = [
    ...(seconds < GAP_MIN_SECONDS ? [`${seconds} s long (needs ${GAP_MIN_SECONDS})`] : []),
    ...(states < GAP_MIN_STATES ? [`${states} new screen states (needs ${GAP_MIN_STATES})`] : []),
  ];
  return doubts.join('; ') || null;
}

function mergeOverlaps(procedures: Procedure[]): PlannedProcedure[] {
  const merged: PlannedProcedure[] = [];
  for (const procedure of procedures.toSorted((a, b) => a.start - b.start)) {
    const last = merged.at(-1);
    if (!last || procedure.start >= last.end) merged.push({ ...procedure, frames: [] });
    else {
      last.end = Math.max(last.end, procedure.end);
      last.title = [...new Set([last.title, procedure.title])].filter(Boolean).join('; ');
    }
  }
  return merged;
}

/** Each keyframe goes to the nearest procedure, unless it lies in a detour. One that gets none is left out. */
export function planRanges({ procedures, detours }: Triage, keyframes: number[]): PlannedProcedure[] {
  const planned = mergeOverlaps(procedures);
  for (const t of keyframes) {
    if (detours.some(({ start, end }) => t >= start && t <= end)) continue;
    const distances = planned.map(({ start, end }) => Math.max(0, start - t, t - end));
    const least = Math.min(...distances);
    if (least <= PAD_SECONDS) planned[distances.indexOf(least)]?.frames.push(t);
  }
  return planned.filter(({ frames }) => frames.length > 0);
}
