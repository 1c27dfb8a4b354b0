// Speech in the two forms in which a model gets it.

import type { SpeechSegment } from '../../../shared/recording.ts';

const HEARD_SECONDS = Object.freeze({ beforeFirst: 8, after: 1.5 });

export function transcriptLines(segments: readonly SpeechSegment[]): string {
  return segments.map(({ start, end, text }) => `[${start.toFixed(1)}-${end.toFixed(1)}] ${text}`).join('\n');
}

/** Each keyframe hears what was said since the one before it, and a little more; the last one, all until `end`. */
export function attachSpeech<Frame extends { t: number }>(
  keyframes: readonly Frame[],
  segments: readonly SpeechSegment[],
  end = 0,
): (Frame & { speech: string })[] {
  return keyframes.map((keyframe, at) => {
    const from = keyframes[at - 1]?.t ?? keyframe.t - HEARD_SECONDS.beforeFirst;
    const to = Math.max(keyframe.t + HEARD_SECONDS.after, at === keyframes.length - 1 ? end : 0);
    const heard = segments.filter((segment) => segment.end > from && segment.start < to);
    const speech = heard.map(({ text }) => text).join(' ');
    return { ...keyframe, speech: speech.trim() };
  });
}
