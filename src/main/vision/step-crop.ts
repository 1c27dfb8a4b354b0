// Which part of its picture a new step shows: the user's choice, else the capture's, else the model's, else all.

import type { Size } from '../../desktop/desktop.ts';
import type { Box } from '../../shared/capture.ts';
import { FRAME_ASPECT, framingOf, WHOLE_PICTURE } from '../../shared/framing.ts';
import type { CropHint } from '../../shared/manifest.ts';
import { isRecord, parseJson } from '../../shared/plain.ts';
import { compute169Crop, cropAround, cropHintMagnitudeOk } from './crop-geometry.ts';
import { frameHasCaptureMetadata, type SubmitFrame } from './submit-frames.ts';

/**
 * An absolute difference between two width-to-height ratios, not a percentage.
 */
const ASPECT_TOLERANCE = 0.02;
/**
 * Leaves room for rounding: edges that add up to 1.005 pass, 1.1 does not.
 */
const FURTHEST_EDGE = 1.01;

const pointerOf = ({ mouse_x: x = 0, mouse_y: y = 0 }: SubmitFrame) => ({ x, y });
const hasArea = (box: Box | undefined): box is Box => box !== undefined && box.width > 0 && box.height > 0;

/** Models also write the box as a text, or its numbers as texts. What is no number fails the later test. */
function parseCropHint(raw: unknown): Box | null {
  // The text is tried as a whole first, then its first pair of braces without others inside, which
  // finds the box in "Here: {…}".
  if (typeof raw === 'string') return parseCropHint(parseJson(raw) ?? parseJson(/\{[^{}]*\}/.exec(raw)?.[0] ?? ''));
  if (!isRecord(raw)) return null;
  const read = (value: unknown) =>
    typeof value === 'number' || typeof value === 'string' ? Number.parseFloat(`${value}`) : Number.NaN;
  return { x: read(raw.x), y: read(raw.y), width: read(raw.width), height: read(raw.height) };
}

/**
 * Null means that the capture tells nothing, which lets stepCrop go on to the model's proposal.
 */
function computeCropHintFromBounds(frame: SubmitFrame, screen: Size): Box | null {
  const { capture_mode: mode, window_bounds: window } = frame;
  if (mode === 'selection' || !hasArea(window)) return null;
  if (mode === 'window') return compute169Crop(window, pointerOf(frame));
  // A missing coordinate becomes the window's centre; 0 would pull the crop towards the display's
  // corner.
  const pointer = { x: frame.mouse_x ?? window.x + window.width / 2, y: frame.mouse_y ?? window.y + window.height / 2 };
  return cropAround(pointer, window, { ...screen, x: 0, y: 0 });
}

/**
 * The hint is in fractions, so its shape depends on the picture: 0.2 by 1 of 1920 by 1080 is 384
 * by 1080, far from 16:9. Such a hint is not adjusted but replaced by a crop around the pointer.
 */
function enforce169(hint: Box, frame: SubmitFrame, screen: Size): Box {
  if (!framingOf(hint)) return hint;
  const picture = frame.capture_mode === 'window' && hasArea(frame.window_bounds) ? frame.window_bounds : screen;
  const aspect = (hint.width * picture.width) / (hint.height * picture.height);
  return Math.abs(aspect - FRAME_ASPECT) < ASPECT_TOLERANCE ? hint : compute169Crop(picture, pointerOf(frame));
}

/** Only the user's may reach beyond the picture. */
function checked(hint: Box | null, source: string): CropHint {
  // A refused hint becomes the whole picture, not null, so no later source is tried after it.
  const whole = { ...WHOLE_PICTURE, source: 'default' };
  if (!hint || !cropHintMagnitudeOk(hint)) return whole;
  const { x, y, width, height } = hint;
  const isInside = x < 1 && y < 1 && x + width <= FURTHEST_EDGE && y + height <= FURTHEST_EDGE;
  return isInside || source === 'user' ? { x, y, width, height, source } : whole;
}

/**
 * Null only when nothing was recorded. A recorded crop that is refused still ends the search, and
 * the model is not consulted.
 */
function recordedCrop(frame: SubmitFrame, screen: Size): CropHint | null {
  const hint = frame.crop_hint ?? computeCropHintFromBounds(frame, screen);
  return hint && checked(hint, frame.crop_hint?.source === 'user' ? 'user' : 'capture');
}

/** For a step that no model has seen. */
export const manualCrop = (frame: SubmitFrame, screen: Size): CropHint =>
  recordedCrop(frame, screen) ?? checked(null, 'default');

export function stepCrop(frame: SubmitFrame | undefined, proposed: unknown, screen: Size): CropHint {
  const hint = parseCropHint(proposed);
  // A step beyond the screenshots, or a picture with nothing recorded, has only the model's box,
  // and it is not forced to 16:9. A user's crop is not lost here, since a `crop_hint` alone counts
  // as metadata.
  if (!frame || !frameHasCaptureMetadata(frame)) return checked(hint, 'model');
  return recordedCrop(frame, screen) ?? checked(hint && enforce169(hint, frame, screen), 'model');
}
