// Turns what the recogniser wrote for one window into speech at the recording's times.

import { numberWithin } from '../../../../shared/numbers.ts';
import { fieldsOf } from '../../../../shared/plain.ts';
import type { SpeechSegment } from '../../../../shared/recording.ts';
import { SAMPLE_RATE } from '../../../../shared/video-engine.ts';
import { collapseRepeats, keepWords, MAX_WINDOW_WORDS } from '../../signals/repetition-guard.ts';
import { mapTime, type SpeechWindow } from './window-packing.ts';

const MAX = Object.freeze({ chunks: 2000, characters: 20_000, seconds: 60 });
/** Such as "[Music]" or "(laughs)". */
const SOUND_NOTE = /\[[^[\]]*\]|\([^()]*\)/g;

/**
 * Looks for a letter or digit outside the notes: "[Music] Click Save. [Music]" passes, "(laughs)
 * ♪" does not. The text itself keeps its notes.
 */
const holdsSpeech = (text: string) => /[\p{L}\p{N}]/u.test(text.replace(SOUND_NOTE, ''));

export function readChunks(window: SpeechWindow, chunks: readonly unknown[]) {
  const segments: SpeechSegment[] = [];
  let [left, cut] = [MAX_WINDOW_WORDS, false];
  for (const chunk of chunks.slice(0, MAX.chunks)) {
    if (left <= 0) return { segments, cut: true };
    const { ts, text: written } = fieldsOf(chunk);
    if (typeof written !== 'string' || !Array.isArray(ts)) continue;
    const kept = keepWords(written.slice(0, MAX.characters), left);
    const text = collapseRepeats(kept.text);
    // Words are charged as they were before repeats were collapsed, and also for chunks that are
    // then dropped as mere notes.
    left -= kept.words;
    cut ||= kept.cut;
    if (!holdsSpeech(text)) continue;
    const start = mapTime(window, numberWithin(ts[0], 0, MAX.seconds) ?? 0);
    // A missing end becomes the end of the window, a missing start its beginning. Both are mapped
    // separately, so the end is then kept from falling before the start.
    const end = mapTime(window, numberWithin(ts[1], 0, MAX.seconds) ?? window.n / SAMPLE_RATE);
    segments.push({ start, end: Math.max(start, end), text });
  }
  return { segments, cut };
}
