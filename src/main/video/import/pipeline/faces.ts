// The recording of a meeting shows faces beside the shared screen. They are cut away, and a screen that shows nothing
// but the meeting is left out. Whatever fails here counts as no meeting found.

import type { TimeRange } from '../../../../shared/recording.ts';
import type { FacesLook } from '../../../../shared/video-import.ts';
import { stopIfCancelled } from '../../../kit/cancelled.ts';
import type { Crop } from '../../privacy/camera-strip/crop.ts';
import { layoutFor, type MeetingLayout, meetingOnly, sameStrip } from '../../privacy/camera-strip/layout.ts';
import { timesIn } from '../finding/plan.ts';
import { spanText } from '../finding/triage.ts';
import { type KeptImport, keyframeTimes } from './kept.ts';

const STILLS = Object.freeze({ firstLook: 4, wholeRecording: 12, oneStretch: 6 });

interface Stretch extends TimeRange {
  frames: number[];
}

async function layoutOver({ stills, recording }: KeptImport, stretches: Stretch[], count: number) {
  const frames = stretches.flatMap((stretch) => stretch.frames);
  if (frames.length === 0) return null;
  const start = Math.min(...stretches.map((stretch) => stretch.start));
  const end = Math.max(...stretches.map((stretch) => stretch.end));
  return stills
    .someStills(frames, count)
    .then((some) => layoutFor({ thumbs: recording.thumbs, start, end, stills: some }))
    .catch(() => null);
}

/** So that the start form can say what its switch will do. */
export async function lookForFaces(kept: KeptImport): Promise<void> {
  const stretches = kept.regions.map((region) => ({ ...region, frames: timesIn(keyframeTimes(kept), region) }));
  const layout = await layoutOver(kept, stretches, STILLS.firstLook);
  const look: FacesLook = layout
    ? { looked: true, found: true, tiles: layout.live || 1, strip: layout.strip ?? undefined, corner: layout.corner }
    : { looked: true, found: false, tiles: 0, ...(stretches.length === 0 && { nothing: true }) };
  kept.link.onProgress({ stage: 'faces', look });
}

function sharedScreens({ recording }: KeptImport, frames: number[], crop?: Crop): number[] {
  const keyframes = recording.keyframes.filter(({ t }) => frames.includes(t));
  return keyframes.filter((keyframe) => !meetingOnly(keyframe, recording.actions, crop)).map(({ t }) => t);
}

async function showsStripOf({ stills }: KeptImport, whole: MeetingLayout, frames: number[]): Promise<boolean> {
  const { ref } = whole;
  if (!ref) return false;
  const probes = await stills.someStills(frames, STILLS.oneStretch).catch(() => []);
  const same = await Promise.all(probes.map((png) => sameStrip(png, ref, whole)));
  return same.filter(Boolean).length > probes.length / 2;
}

/** A stretch's own stills may not tell of a strip that the recording as a whole has. */
async function cropOf(kept: KeptImport, stretch: Stretch, whole: MeetingLayout | null): Promise<Crop | undefined> {
  const shared = sharedScreens(kept, stretch.frames);
  const own = await layoutOver(kept, [shared.length > 0 ? { ...stretch, frames: shared } : stretch], STILLS.oneStretch);
  return !own?.strip && whole && (await showsStripOf(kept, whole, shared)) ? whole.crop : own?.crop;
}

/** Answers the stretches with the screens that are left; from now on their pictures are cut. */
export async function cropFaces<Each extends Stretch>(kept: KeptImport, stretches: Each[]): Promise<Each[]> {
  if (kept.choices.keepFaces) return stretches;
  const allShared = stretches.map((stretch) => ({ ...stretch, frames: sharedScreens(kept, stretch.frames) }));
  const whole = await layoutOver(kept, allShared, STILLS.wholeRecording);
  const left: Each[] = [];
  for (const stretch of stretches) {
    const crop = await cropOf(kept, stretch, whole);
    stopIfCancelled(kept.link.signal);
    const frames = sharedScreens(kept, stretch.frames, crop);
    if (crop) for (const t of frames) kept.stills.setCrop(t, crop);
    if (frames.length > 0) left.push({ ...stretch, frames });
    else kept.log(`[video] procedure ${spanText(stretch)} shows only the meeting: nothing to write from`);
  }
  return left;
}
