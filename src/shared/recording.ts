// What is found in a screen recording. Times are seconds of the recording as it plays.

export const SUPPORTED_EXTENSIONS: readonly string[] = ['.mp4', '.m4v', '.mov'];

/** The grey picture in which changes are looked for, whatever the recording's own shape. */
export const SAMPLE_W = 640;
export const SAMPLE_H = 360;
export const THUMB_W = 64;
export const THUMB_H = 36;

/** A change that is less flat than this is a camera's picture: its noise leaves few equal neighbours. */
export const UI_FLAT_MIN = 0.3;

/** Columns and rows of the sample, both ends included. */
export interface SampleBox {
  x0: number;
  y0: number;
  x1: number;
  y1: number;
}

export interface TimeRange {
  start: number;
  end: number;
}

/** A moment at which the screen settled into a new state. */
export interface Keyframe {
  t: number;
  /** The last moment at which it stood still as that state: what was typed into it is there by then. */
  done: number;
  /** The part of the screen that changed; null for the first picture. */
  frac: number | null;
  box: SampleBox | null;
  flat: number | null;
}

export interface FrameThumb {
  t: number;
  /** `THUMB_W` × `THUMB_H` grey bytes. */
  px: Uint8Array;
}

export interface PreviewFrame {
  t: number;
  slice: number;
  w: number;
  h: number;
  rgba: Uint8Array;
  /** What has just changed. */
  box: SampleBox | null;
  camera: boolean;
}

export interface SpeechSegment extends TimeRange {
  text: string;
}
