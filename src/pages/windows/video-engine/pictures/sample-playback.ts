// Samples a slice by playing it fast, for a recording that the browser can play but whose samples we cannot feed it.

import { clamp } from '../../../../shared/numbers.ts';
import { type Collector, MARK_SECONDS } from './collector.ts';
import { greyOfRgb, SAMPLE_SIZE } from './grey.ts';
import { createSurface, openPlayer } from './player.ts';
import type { Reporter } from './reporter.ts';

const SPEED = Object.freeze({ fastest: 16, slowest: 4 });
const TICK_MS = 2000;
/** Before a picture that comes later than this after its mark, a busy computer may have skipped a whole screen. */
const TRUSTED_GAP_SECONDS = 0.5;

/** Halves the speed while marks are taken late, and doubles it again when none is. */
function createPace(video: HTMLVideoElement) {
  const slowedAt: number[] = [];
  let counts = { taken: 0, late: 0 };
  video.playbackRate = SPEED.fastest;

  function count(marks: number): void {
    if (marks > 0) counts.taken++;
    if (marks > 1) counts.late++;
  }

  function adjust(): void {
    const isBehind = counts.taken >= 10 && counts.late > counts.taken / 10;
    const wanted = video.playbackRate * (isBehind ? 0.5 : counts.late === 0 ? 2 : 1);
    const speed = clamp(wanted, SPEED.slowest, SPEED.fastest);
    if (speed < video.playbackRate) slowedAt.push(Math.round(video.currentTime));
    video.playbackRate = speed;
    counts = { taken: 0, late: 0 };
  }

  return { slowedAt, count, adjust };
}

/** Gives the times at which it had to slow down. */
export async function samplePlayback(mediaUrl: string, collector: Collector, reporter: Reporter): Promise<number[]> {
  const { video, seek, nextPicture } = await openPlayer(mediaUrl);
  const surface = createSurface(SAMPLE_SIZE.width, SAMPLE_SIZE.height);
  const end = Math.min(collector.end, video.duration);
  const pace = createPace(video);

  /** With the picture that was drawn last. */
  function fillUntil(t: number): void {
    if (!collector.wantsBefore(t)) return;
    reporter.progress(collector.nextMark());
    reporter.preview(video, collector.nextMark(), collector.latest(), 0);
    collector.fillUntil(t, greyOfRgb(surface.rgba(), SAMPLE_SIZE));
  }

  async function seekThrough(t: number): Promise<void> {
    video.pause();
    while (collector.wantsBefore(t)) {
      await seek(collector.nextMark());
      surface.draw(video);
      fillUntil(collector.nextMark() + MARK_SECONDS);
    }
  }

  // A screen that stands still may have no new picture for minutes.
  const ticking = setInterval(() => {
    if (!video.paused) reporter.progress(video.currentTime);
    pace.adjust();
  }, TICK_MS);
  try {
    await seekThrough(Math.min(end, collector.nextMark() + MARK_SECONDS));
    while (collector.wantsBefore(end)) {
      const mark = collector.nextMark();
      const t = Math.min(end, await nextPicture());
      if (t - mark > TRUSTED_GAP_SECONDS) await seekThrough(t);
      else fillUntil(t);
      surface.draw(video);
      pace.count((collector.nextMark() - mark) / MARK_SECONDS);
    }
    fillUntil(Infinity);
    return pace.slowedAt;
  } finally {
    clearInterval(ticking);
    video.pause();
  }
}
