// Tells the page of an import, and no more often than it can use.

import type { Cancel, Clock } from '../../../../shared/clock.ts';
import { type ImportJob, type ImportJobState, jobElapsedMs } from '../../../../shared/video-import.ts';
import type { SendEvent } from '../../../gate/handle.ts';
import type { PipelineProgress } from '../contract.ts';

const EMIT_EVERY_MS = 250;
const LIVE_PREVIEW_EVERY_MS = 250;

export const IDLE: ImportJobState = Object.freeze({ state: 'idle', elapsedMs: 0 });

export type Herald = ReturnType<typeof createHerald>;

/**
 * The job goes on changing while the import runs, so what is sent is a deep copy with the elapsed
 * time worked out for this moment.
 */
export const jobSnapshotOf = (job: ImportJob, now: number): ImportJob =>
  structuredClone({ ...job, elapsedMs: jobElapsedMs(job, now) });

export function createHerald(send: SendEvent, clock: Clock) {
  // Lets the first report and the first preview through, whatever the clock shows.
  let lastSend = Number.NEGATIVE_INFINITY;
  let lastPreview = Number.NEGATIVE_INFINITY;
  let owed: Cancel | null = null;

  function tell(state: ImportJobState): void {
    // Any send settles the owed report. Otherwise a timer from before could fire after IDLE and
    // show the old import again.
    owed?.();
    owed = null;
    lastSend = clock.elapsed();
    send('video-import-progress', state);
  }

  const now = (job: ImportJob): void => tell(jobSnapshotOf(job, clock.now()));

  /** One that comes too early is made up for: it may be the last before a long wait. */
  function soon(job: ImportJob): void {
    // With the last send at 1000 and the clock at 1100, 150 ms remain. Further reports in that
    // time share the one timer, and its snapshot is taken when it fires, so it shows the latest
    // state.
    const wait = lastSend + EMIT_EVERY_MS - clock.elapsed();
    if (wait <= 0) now(job);
    else owed ??= clock.after(wait, () => now(job));
  }

  function live(record: PipelineProgress): void {
    // Previews that come too early are dropped and not made up for; heard lines and frames all go
    // out.
    if (record.stage === 'preview' && clock.elapsed() - lastPreview >= LIVE_PREVIEW_EVERY_MS) {
      lastPreview = clock.elapsed();
      const { t, slice, w, h, rgba } = record;
      send('video-import-live', { kind: 'preview', t, slice, w, h, rgba });
    } else if (record.stage === 'heard') {
      send('video-import-live', { kind: 'heard', from: record.from, to: record.to, lines: record.lines });
    } else if (record.stage === 'frame') {
      send('video-import-live', { kind: 'frame', t: record.t, thumb: record.thumb });
    }
  }

  return { now, soon, live, idle: () => tell(IDLE) };
}
