// Turns the frames of a capture session into what the vision processor takes: bytes, and what is known about them.

import { readFile } from 'node:fs/promises';
import type { Box, CaptureFrame, CaptureMode } from '../../shared/capture.ts';
import { errorCode } from '../../shared/errors.ts';
import type { CropHint } from '../../shared/manifest.ts';
import type { LogLine } from '../kit/log-file.ts';

export interface SubmitFrame {
  index: number;
  /** Of any picture type, despite the name. */
  png_bytes: Uint8Array;
  /** The program's own screenshot. Anything else goes through the sandboxed decoder. */
  trusted_capture?: boolean;
  /** What a sentence calls the picture when it can't be read. */
  name?: string;
  /** What the user typed beside it. */
  annotation?: string;
  /** What the step of a picture that has one says so far, with its notes. */
  described?: string;
  /** "fullscreen" when missing. */
  capture_mode?: CaptureMode;
  app_name?: string;
  window_title?: string;
  window_bounds?: Box;
  mouse_x?: number;
  mouse_y?: number;
  crop_hint?: CropHint;
  /** Of a whole display's picture: the window to which the model's copy is cut, and the display. */
  app_bounds?: Box;
  monitor?: Box;
}

export interface SubmitSetting {
  fullscreenAutoCrop?: boolean;
  /** For a frame that does not know its display. */
  primaryDisplay: Box;
  log: LogLine;
}

function framingOf(frame: CaptureFrame, { fullscreenAutoCrop, primaryDisplay }: SubmitSetting): Partial<SubmitFrame> {
  const { window_bounds, crop_hint } = frame;
  if (frame.capture_mode !== 'fullscreen') return { window_bounds, crop_hint };
  // A hint with a source was chosen at capture time, when the preference was already asked.
  if (fullscreenAutoCrop === false && !crop_hint?.source) return {};
  const cut = window_bounds && { app_bounds: window_bounds, monitor: frame.captured_display ?? primaryDisplay };
  return { window_bounds, crop_hint, ...cut };
}

/** A frame whose picture is gone is left out; the others keep their index. */
export async function buildSubmitFrames(frames: CaptureFrame[], setting: SubmitSetting): Promise<SubmitFrame[]> {
  const submitted: SubmitFrame[] = [];
  for (const frame of frames) {
    const { index, annotation, capture_mode, app_name, window_title, mouse_x, mouse_y } = frame;
    const file = frame.blurred_image_path || frame.image_path;
    const png_bytes = await readFile(file).catch((error) =>
      errorCode(error) === 'ENOENT' ? null : Promise.reject(error),
    );
    if (!png_bytes) {
      setting.log(`  frame ${index}: SKIPPED (path missing or not found: ${file})`);
      continue;
    }
    const framing = framingOf(frame, setting);
    const known = { index, annotation, capture_mode, app_name, window_title, mouse_x, mouse_y };
    submitted.push({ ...known, ...framing, png_bytes, trusted_capture: !frame.blurred_image_path });
    setting.log(
      `  frame ${index}: mode=${capture_mode} wb=${JSON.stringify(framing.window_bounds)} imgSize=${png_bytes.length}`,
    );
  }
  return submitted;
}

export function frameHasCaptureMetadata(frame: SubmitFrame): boolean {
  const { app_name, window_title, mouse_x, app_bounds, window_bounds, crop_hint } = frame;
  return mouse_x !== undefined || Boolean(app_name || window_title || app_bounds || window_bounds || crop_hint);
}
