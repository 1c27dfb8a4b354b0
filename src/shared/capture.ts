// A capture session and its screenshots, as the file holds them and as the pages see them.

import type { BlurStroke, CropHint } from './manifest.ts';
import { isOneOf } from './plain.ts';

const MODES = ['fullscreen', 'window', 'selection'] as const;
export type CaptureMode = (typeof MODES)[number];

/** "edit" when the session was started from an open SOP. */
export type CapturePurpose = 'new' | 'edit';

/** Older files hold "full" for "fullscreen". */
export function readCaptureMode(value: unknown, fallback: CaptureMode = 'window'): CaptureMode {
  if (value === 'full') return 'fullscreen';
  return isOneOf(MODES, value) ? value : fallback;
}

export const capturePurpose = (value: unknown): CapturePurpose => (value === 'edit' ? 'edit' : 'new');

export const sessionShortcut = (isMac: boolean): string => (isMac ? 'Command+Shift+E' : 'Control+Shift+E');

/** In logical screen units, unless said otherwise. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface CaptureFrame {
  /** Its place in the session, from 1. */
  index: number;
  /** Also the frame's key: unlike the index it never changes. */
  image_path: string;
  preview_path: string | null;
  captured_at: string;
  capture_mode: CaptureMode;
  captured_display?: Box & { scaleFactor: number };
  crop_hint?: CropHint;
  app_name?: string;
  window_title?: string;
  window_bounds?: Box;
  /** The pointer: within the window for a window's picture, else on the screen. */
  mouse_x?: number;
  mouse_y?: number;
  annotation?: string;
  /** Shown and sent in place of `image_path`. */
  blurred_image_path?: string | null;
  brush_image_path?: string;
  blur_strokes?: BlurStroke[];
  cover_boxes?: unknown;
  cover_of?: unknown;
}

/** What was typed for a new SOP, beside the remarks on its screenshots. */
export interface TypedTexts {
  /** To be written up as it is. */
  text: string;
  /** Notes, and the keys of the screenshots between which they stand. */
  staged: (string | { frame: string })[];
  /** The names of the files that were chosen with it, whose content is not kept. */
  files: string[];
}

export interface CaptureState {
  active: boolean;
  /** The start in UTC, as YYYYMMDD_HHMMSS. */
  session_id?: string;
  mode?: CaptureMode;
  purpose?: CapturePurpose;
  started_at?: string;
  frames: CaptureFrame[];
  // The privacy blur's own; the session only carries them along.
  blurs?: unknown;
  blur_done?: unknown;
  blurs_lost?: unknown;
  /** Only in the backup: the sessions that are offered after it. */
  behind?: CaptureState[];
}

export interface FrameView
  extends Pick<CaptureFrame, 'index' | 'captured_at' | 'image_path' | 'preview_path' | 'capture_mode'> {
  blurred_image_path: string | null;
  blur_strokes: BlurStroke[];
  annotation: string;
  crop_hint: CropHint | null;
}

/** The session in the backup. */
export interface RestoreOffer {
  frame_count: number;
  started_at: string;
  purpose: CapturePurpose;
}

export interface SessionView {
  ok: true;
  active: boolean;
  session_id: string;
  mode: CaptureMode;
  purpose: CapturePurpose;
  started_at: string;
  frame_count: number;
  frames: FrameView[];
  recoverable: RestoreOffer | null;
  typed: TypedTexts;
}

/** Sent once the session holds the frame. */
export interface CaptureFrameEvent extends Omit<FrameView, 'annotation' | 'blur_strokes' | 'blurred_image_path'> {
  frame_count: number;
  app_name: string;
}
