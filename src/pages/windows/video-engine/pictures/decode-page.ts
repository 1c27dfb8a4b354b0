// A decode page: reads one slice of the recording and tells the engine its keyframes and thumbs.

import { errorCode, errorMessage } from '../../../../shared/errors.ts';
import { linkToEngine } from '../engine-link.ts';
import { openRanges } from '../mp4/ranges.ts';
import { type CollectedSlice, createCollector } from './collector.ts';
import { createReporter } from './reporter.ts';
import { sampleFrames } from './sample-frames.ts';
import { samplePlayback } from './sample-playback.ts';
import { NOT_TO_BE_PLAYED } from './track-frames.ts';

const engine = linkToEngine();

/**
 * Decodes first and plays only when that fails. The playback attempt covers the whole slice again.
 */
async function readSlice(): Promise<CollectedSlice> {
  const [slice, reporter] = [await engine.ask('slice'), createReporter(engine)];
  try {
    const collector = createCollector(slice);
    await sampleFrames(await openRanges(engine), collector, reporter);
    return collector.result({ sampler: 'frames', slowed_at: [] });
  } catch (error) {
    // Set for a track of several clips, where playback would show what was cut out.
    if (errorCode(error) === NOT_TO_BE_PLAYED) throw error;
    // The first collector may have moved its mark on and taken samples before the failure, so it
    // can't be used again.
    const collector = createCollector(slice);
    await engine.post('starting-over');
    const slowedAt = await samplePlayback(engine.mediaUrl, collector, reporter);
    return collector.result({ sampler: 'playback', slowed_at: slowedAt, fallback: errorMessage(error).slice(0, 160) });
  }
}

/**
 * The body is all thumbs end to end, then the record as JSON; `thumbs` gives the byte at which the
 * JSON starts.
 */
function send({ record, thumbs }: CollectedSlice): Promise<void> {
  const picture = new Blob(thumbs);
  return engine.post('slice-result', { thumbs: picture.size }, new Blob([picture, JSON.stringify(record)]));
}

// A result that can't be posted ends in the same failure message as a slice that can't be read.
readSlice()
  .then(send)
  .catch((error) => engine.tellFailure('slice-result', error));
