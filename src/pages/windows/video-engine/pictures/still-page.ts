// The still page: tells the recording's length and size, and then draws whichever moment the engine asks for.

import { clamp } from '../../../../shared/numbers.ts';
import { linkToEngine } from '../engine-link.ts';
import { openRanges } from '../mp4/ranges.ts';
import { openCutStills } from './cut-stills.ts';
import { createSurface, openPlayer } from './player.ts';

/** At the very end there is no picture any more. */
const END_MARGIN = 0.05;

const engine = linkToEngine();

async function serveStills(): Promise<never> {
  const { video, seek } = await openPlayer(engine.mediaUrl);
  const { duration, videoWidth: width, videoHeight: height } = video;
  await engine.tell('still-ready', { duration, width, height });
  const cutStills = await openCutStills(await openRanges(engine));
  const surface = createSurface(width, height);
  for (;;) {
    const { id, t } = await engine.ask('still-next');
    const wanted = clamp(t, 0, duration - END_MARGIN);
    if (cutStills) {
      const frame = await cutStills.at(wanted);
      surface.draw(frame, cutStills.turns);
      frame.close();
    } else {
      await seek(wanted);
      surface.draw(video);
    }
    await engine.post('still-result', { id, w: width, h: height }, surface.rgba());
  }
}

serveStills().catch((error) => engine.tellFailure('still-ready', error));
