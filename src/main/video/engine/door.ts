// What the video engine offers. It holds one open recording at a time: `analyzeVideo` opens and reads it, stills and
// speech can then be asked for, and `dispose` closes it. This file loads nothing of the engine.

import type { FrameThumb, Keyframe, PreviewFrame, SpeechSegment, TimeRange } from '../../../shared/recording.ts';
import type { RecordingFacts } from '../../../shared/video-engine.ts';

export const STILL_PRI = Object.freeze({ now: 0, soon: 1, later: 2 });
export type StillPriority = (typeof STILL_PRI)[keyof typeof STILL_PRI];

/** A call with an owner acts only on a recording that was opened with that very token; one without acts on any. */
export interface Owned {
  owner?: unknown;
}

export interface AnalysisPlan {
  decodeWindows: number;
  asrThreads: number;
  asrWorkers: number;
}

export interface KeyframeSlice {
  from: number;
  to: number;
  keyframes: Keyframe[];
  /** The last moment of the state that the screen was in at `from`. */
  heldUntil: number;
  thumbs: FrameThumb[];
  /** The decode page's own figures. */
  stats: Record<string, unknown>;
}

export type AnalysisProgress =
  { stage: 'opened'; duration: number } | { stage: 'picture'; read: number; duration: number } | { stage: 'audio' };

export interface AnalysisRequest extends Owned {
  videoPath: string;
  /** Gets the recording's sound. The caller makes and removes it. */
  scratchDir: string;
  /** Of the speech; "en" when missing. */
  language?: string;
  plan?: Partial<AnalysisPlan>;
  /** In the order in which they are finished. */
  onKeyframeSlice?(slice: KeyframeSlice): void;
  onProgress?(progress: AnalysisProgress): void;
  onPreview?(frame: PreviewFrame): void;
}

export interface TranscriptWindow {
  id: number;
  from: number;
  to: number;
  segments: SpeechSegment[];
}

export interface TranscriptionRequest extends Owned {
  /** They must not overlap. */
  ranges: readonly TimeRange[];
  /** In the order in which they are finished; the ids give the order in time. */
  onTranscriptWindow?(window: TranscriptWindow): void;
  /** How far the speech model's download is, while the run waits for it; null when that wait is over. */
  onModelProgress?(sentence: string | null): void;
}

/** A failure of the moment: a busy computer, a full disk, a model that is not there yet. Trying again may help. */
export class PassingError extends Error {}

/** Failures are thrown with a sentence for the user. Those of a cancel or a closed recording are marked cancelled. */
export interface VideoEngine {
  /** The recording stays open when this succeeds, and is closed when it fails. */
  analyzeVideo(request: AnalysisRequest): Promise<RecordingFacts>;
  transcribeRanges(request: TranscriptionRequest): Promise<void>;
  /** The picture at `t` seconds in its full size, as PNG. */
  grabStill(t: number, options?: Owned & { pri?: StillPriority }): Promise<Buffer>;
  hurryStill(t: number, pri: StillPriority, options?: Owned): void;
  /** Fails whatever is under way. A recording that was read to its end stays open. */
  cancel(owner?: unknown): void;
  dispose(owner?: unknown): void;
}
