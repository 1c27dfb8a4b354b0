// Reads a recording's pictures in several decode pages at once, one for each running slice.

import type { Clock } from '../../../../shared/clock.ts';
import { roundTo } from '../../../../shared/numbers.ts';
import { textOr } from '../../../../shared/plain.ts';
import { UnreadableRecording } from '../check-recording.ts';
import type { AnalysisRequest } from '../door.ts';
import type { Routes } from '../hidden-pages.ts';
import type { EngineSurroundings } from '../surroundings.ts';
import { runTask, type Task, watchOver } from '../task.ts';
import { createDecodeScheduler, type RunningSlice } from './decode-scheduler.ts';
import { readPreview, readSlice, readSliceReport, type SliceReport, secondsOrNull } from './page-reports.ts';

/**
 * Connects the decode scheduler, which decides what to read, with the hidden pages that read it.
 * Each slice taken from the scheduler gets its own page, whose routes report signs of life and
 * finally the result. A result frees a place for the next slice, and a regular look takes back
 * slices that stall. The task ends when the scheduler has nothing queued or running.
 */
const GAP_MS = Object.freeze({ progress: 250, preview: 200 });

interface Order extends Pick<AnalysisRequest, 'onKeyframeSlice' | 'onPreview' | 'onProgress'> {
  duration: number;
  concurrency: number;
  signal: AbortSignal;
}

/** Says yes at most once in `ms`. */
function rarely(clock: Clock, ms: number): () => boolean {
  // Makes the first call say yes.
  let last = -Infinity;
  return () => {
    const isDue = clock.elapsed() - last >= ms;
    // A yes uses up the turn: with 250 ms, a yes at 1000 means no at 1200 and yes again from 1250.
    if (isDue) last = clock.elapsed();
    return isDue;
  };
}

export const readPictures = (around: EngineSurroundings, order: Order) =>
  runTask<void>(order.signal, (task) => runSlices(around, order, task));

function runSlices(around: EngineSurroundings, order: Order, task: Task<void>): void {
  const { pages, clock, log } = around;
  const { duration, concurrency, onProgress, onPreview } = order;
  const scheduler = createDecodeScheduler({ duration, concurrency });
  const closers = new Map<number, () => void>();
  const isProgressDue = rarely(clock, GAP_MS.progress);
  const isPreviewDue = rarely(clock, GAP_MS.preview);

  const routesFor = (slice: RunningSlice): Routes => ({
    ...around.recordingRoutes,
    slice() {
      scheduler.pageStarted(slice.id, clock.elapsed());
      // The slices' ends were rounded to 3 places, so the duration must be too: a recording of
      // 100.0004 s ends its last slice at 100, which would otherwise not count as last.
      return Response.json({ from: slice.from, to: slice.to, isLast: slice.to >= roundTo(duration, 3) });
    },
    preparing: () => scheduler.preparing(slice.id, clock.elapsed()),
    'starting-over': () => scheduler.startOver(slice.id, clock.elapsed()),
    progress(call) {
      // An unusable time becomes -1, which is never above what was reported and so doesn't pass
      // for movement.
      scheduler.progress(slice.id, secondsOrNull(call.number('t')) ?? -1, clock.elapsed());
      if (isProgressDue()) onProgress?.({ stage: 'picture', read: scheduler.readSeconds(), duration });
    },
    async preview(call) {
      const frame = await readPreview(call, slice.id);
      // The frame is tested first, so that an unusable one doesn't use up the turn.
      if (frame && isPreviewDue()) onPreview?.(frame);
    },
    async 'slice-result'(call) {
      const report = await readSliceReport(call);
      // An error that reached the route would merely be logged and answered with 400, so the
      // report is handled through the task.
      task.attempt(() => takeReport(slice, report));
    },
  });

  function startSlices(): void {
    for (const slice of scheduler.take(clock.elapsed())) {
      // The next look takes it back, like one that stalls.
      const onLost = () => {
        log(`slice ${slice.id} renderer gone`);
        scheduler.lost(slice.id);
      };
      // The task's signal closes the pages that are still open when it aborts.
      closers.set(slice.id, pages.open({ name: 'decode', routes: routesFor(slice), signal: task.signal, onLost }));
    }
  }

  function takeReport(slice: RunningSlice, report: SliceReport): void {
    if (report.error !== null) log(`slice ${slice.id}: ${report.error.slice(0, 200)}`);
    const found = report.error === null ? readSlice(report, slice) : null;
    // Unlike a stall, this is not tried again: one slice that a page reports as unreadable fails
    // the whole reading.
    if (!found) throw new UnreadableRecording('The video could not be decoded.');
    // False for a slice that was taken back, whose range is read again under a new id; going on
    // would deliver its pictures twice.
    if (!scheduler.complete(slice.id)) return;
    // Closed before `startSlices`, so that the old page is gone when the next one opens.
    closers.get(slice.id)?.();
    if (found.stats.fallback) log(`slice ${slice.id} was played: ${textOr(found.stats.fallback).slice(0, 160)}`);
    order.onKeyframeSlice?.(found);
    onProgress?.({ stage: 'picture', read: scheduler.readSeconds(), duration });
    if (scheduler.finished()) task.finish();
    else startSlices();
  }

  watchOver(task, clock, () => {
    // The stalled slices are already back in the queue here, and their pages must close before the
    // ranges are given out again. Beyond the permitted number of stalls, `checkStalls` throws
    // instead.
    for (const { id, at } of scheduler.checkStalls(clock.elapsed())) {
      log(`decode stalled at ${at.toFixed(0)} s in slice ${id}; resuming with fewer windows`);
      closers.get(id)?.();
    }
    // May start nothing: if one of four pages stalled, the limit is now three and the other three
    // fill it.
    startSlices();
  });
  startSlices();
}
