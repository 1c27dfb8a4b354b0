// Speech in the two forms in which a model gets it.

import type { SpeechSegment } from '../../../shared/recording.ts';

const HEARD_SECONDS = Object.freeze({ beforeFirst: 8, after: 1.5 });

export function transcriptLines(segments: readonly SpeechSegment[]): string {
  return segments.map(({ start, end, text }) => `[${start.toFixed(1)}-${end.toFixed(1)}] ${text}`).join('\n');
}

/** Each keyframe hears what was said since the one before it, and a little more. */
export function attachSpeech<Frame extends { t: number }>(
  keyframes: readonly Frame[],
  segments: readonly SpeechSegment[],
): (Frame & { speech: string })[] {
  return keyframes.map((keyframe, at) => {
    const from = keyframes[at - 1]?.t ?? keyframe.t - HEARD_SECONDS.beforeFirst;
    const heard = segments.filter(({ start, end }) => end > from && start < keyframe.t + HEARD_SECONDS.after);
    const speech = heard.map(({ text }) => text).join(' ');
    return { ...keyframe, speech: speech.trim() };
  });
}
