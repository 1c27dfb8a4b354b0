// Has the audio page decode the recording's sound, stores it, and finds the speech in it as it arrives.
// A track that can't be decoded is logged and fails nothing: the pictures alone still make an SOP.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { textOr } from '../../../../shared/plain.ts';
import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';
import { type AnalysisRequest, PassingError } from '../door.ts';
import type { Routes } from '../hidden-pages.ts';
import { empty } from '../replies.ts';
import type { EngineSurroundings } from '../surroundings.ts';
import { runTask, watchOver } from '../task.ts';
import { SOUND_UNREAD, type SoundFile } from './sound-file.ts';
import { createAudioWindower } from './speech-finder.ts';
import type { SpeechRegion } from './window-packing.ts';

const SILENCE_MS = 60_000;
const BLOCK_BYTES = 16 * 2 ** 20;
/** A millisecond of work; a whole block at once would hold up the process. */
const SAMPLES_PER_TURN = 4 * SAMPLE_RATE;

interface Order extends Pick<AnalysisRequest, 'onProgress'> {
  soundFile: SoundFile;
  signal: AbortSignal;
}

export async function readSound({ pages, recordingRoutes, clock, log }: EngineSurroundings, order: Order) {
  const found: SpeechRegion[] = [];
  const windower = createAudioWindower((from, to) => found.push([from, to]));
  let lastSignAt = clock.elapsed();

  await runTask<void>(order.signal, (task) => {
    const giveUp = () => task.fail(new PassingError(SOUND_UNREAD));
    const routes: Routes = {
      ...recordingRoutes,
      media(call) {
        lastSignAt = clock.elapsed();
        return recordingRoutes.media?.(call);
      },
      async 'audio-block'(call) {
        const bytes = await call.bytes(BLOCK_BYTES);
        if (bytes.length % 2 !== 0) return empty(400);
        await order.soundFile.append(bytes).catch(task.fail);
        task.signal.throwIfAborted();
        const block = new Int16Array(bytes.buffer, bytes.byteOffset, bytes.length / 2);
        for (let at = 0; at < block.length; at += SAMPLES_PER_TURN) {
          windower.push(block.subarray(at, at + SAMPLES_PER_TURN));
          await nextTurn();
        }
        lastSignAt = clock.elapsed();
        order.onProgress?.({ stage: 'audio' });
      },
      async 'audio-done'(call) {
        const { ok, noAudio, error } = await call.json();
        if (!ok && !noAudio) log(`audio: ${textOr(error).slice(0, 200)}`);
        task.finish();
      },
    };
    pages.open({ name: 'audio', routes, signal: task.signal, onLost: giveUp });
    watchOver(task, clock, () => clock.elapsed() - lastSignAt > SILENCE_MS && giveUp());
  });

  windower.finish();
  return found;
}
