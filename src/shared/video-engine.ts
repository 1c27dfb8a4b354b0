// What the video engine and its hidden pages agree on.

import type { Keyframe } from './recording.ts';

/** Of the sound, as it is stored and heard: mono, 16 bits. */
export const SAMPLE_RATE = 16_000;

export const PREVIEW = Object.freeze({ width: 480, minHeight: 120, maxHeight: 480 });

/** Each page finds a key of its own under this name in its address, and sends it with every request. */
export const PAGE_KEY = 'page';

export interface Slice {
  from: number;
  to: number;
}

export interface SliceOrder extends Slice {
  /** The recording ends with it. */
  isLast: boolean;
}

/** Before its JSON stand the thumbs as bare bytes, laid end to end; the query "thumbs" tells how many there are. */
export interface SliceResult {
  keyframes: Keyframe[];
  /** The last moment of the state that the screen was in when the slice began. */
  heldUntil: number;
  stats: Record<string, unknown>;
  thumbTimes: number[];
}

export interface RecordingFacts {
  duration: number;
  width: number;
  height: number;
}

export interface StillOrder {
  id: number;
  t: number;
}

export interface SpeechConfig {
  workers: number;
  threads: number;
  language: string;
  modelId: string;
}

/** What each of the engine's reading routes answers. */
export interface EngineAnswers {
  slice: SliceOrder;
  'audio-info': { size: number };
  'still-next': StillOrder;
  'asr-config': SpeechConfig;
}
