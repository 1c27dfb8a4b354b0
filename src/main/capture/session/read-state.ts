// Reads what a session's file holds. Keys that this release does not know stay as they are.

import {
  type Box,
  type CaptureFrame,
  type CaptureState,
  capturePurpose,
  readCaptureMode,
  type TypedTexts,
} from '../../../shared/capture.ts';
import {
  fieldsOf,
  finiteOrNull,
  isRecord,
  listOf,
  type PlainRecord,
  textOr,
  textOrNull,
} from '../../../shared/plain.ts';
import { sanitizeBlurStrokes } from '../../packages/blur-strokes.ts';
import { readBox } from '../../vision/crop-geometry.ts';

/**
 * Undefined rather than null, since JSON.stringify leaves out undefined keys, so a missing text
 * stays missing when the state is written back.
 */
const optionalText = (value: unknown) => textOrNull(value) ?? undefined;

/** With whatever else stands there. */
function readWholeBox(value: unknown): Box | undefined {
  // The stored keys come first and the read ones last, so an unknown key such as a note survives
  // while x, y, width and height are the checked values.
  const box = readBox(value);
  return box ? { ...fieldsOf(value), ...box } : undefined;
}

/** Older files hold "x,y,width,height". */
function readWindowBounds(value: unknown): Box | undefined {
  // "10,20,300,200" becomes x 10, y 20, width 300, height 200. A shorter text leaves the rest
  // undefined, and readBox decides about that.
  const [x, y, width, height] = textOr(value).split(',').map(Number);
  return readWholeBox(value) ?? readWholeBox({ x, y, width, height });
}

/**
 * The index comes from the place in the list, whatever number was stored, so a frame always stands
 * at its index minus one. Frame requests rely on that when they splice.
 */
function readFrame(stored: PlainRecord, at: number): CaptureFrame {
  const display = readWholeBox(stored.captured_display);
  const crop = readWholeBox(stored.crop_hint);
  // The spread must stay first: it carries unknown keys along, and the checked fields below
  // replace their raw values.
  return {
    ...stored,
    index: at + 1,
    image_path: textOr(stored.image_path),
    preview_path: textOrNull(stored.preview_path),
    captured_at: textOr(stored.captured_at),
    capture_mode: readCaptureMode(stored.capture_mode, 'fullscreen'),
    captured_display: display
      ? { ...display, scaleFactor: finiteOrNull(fieldsOf(stored.captured_display).scaleFactor) ?? 1 }
      : undefined,
    crop_hint: crop ? { ...crop, source: optionalText(fieldsOf(stored.crop_hint).source) } : undefined,
    app_name: optionalText(stored.app_name),
    window_title: optionalText(stored.window_title),
    window_bounds: readWindowBounds(stored.window_bounds),
    mouse_x: finiteOrNull(stored.mouse_x) ?? undefined,
    mouse_y: finiteOrNull(stored.mouse_y) ?? undefined,
    annotation: optionalText(stored.annotation),
    blurred_image_path: optionalText(stored.blurred_image_path),
    brush_image_path: optionalText(stored.brush_image_path),
    blur_strokes: sanitizeBlurStrokes(stored.blur_strokes) ?? undefined,
  };
}

export function readTyped(stored: unknown): TypedTexts {
  const { text, staged, files } = fieldsOf(stored);
  return {
    text: textOr(text),
    staged: listOf(staged).flatMap((entry): TypedTexts['staged'] => {
      // An entry is either plain text or an object naming a frame. Such an object is cut down to
      // its frame, and anything else drops out while the order of the rest stays.
      const { frame } = fieldsOf(entry);
      if (typeof entry === 'string') return [entry];
      return typeof frame === 'string' ? [{ frame }] : [];
    }),
    files: listOf(files).flatMap((name) => textOrNull(name) ?? []),
  };
}

/** Null for anything that is not a session. What was typed belongs to none of them. */
export function readState(stored: unknown): CaptureState | null {
  // An empty list of frames is still a session. Null is kept for what can't be read, and
  // keptFrames depends on that difference to hold back a sweep.
  if (!isRecord(stored) || !Array.isArray(stored.frames)) return null;
  // Taken off here so that restoring or backing up a session can't carry old typed text along; the
  // store puts the current text back on each replace.
  const { typed: _, ...session } = stored;
  return {
    ...session,
    active: stored.active === true,
    session_id: optionalText(stored.session_id),
    mode: stored.mode === undefined ? undefined : readCaptureMode(stored.mode),
    purpose: stored.purpose === undefined ? undefined : capturePurpose(stored.purpose),
    started_at: optionalText(stored.started_at),
    frames: stored.frames.filter(isRecord).map(readFrame),
    behind: stored.behind === undefined ? undefined : listOf(stored.behind).flatMap((one) => readState(one) ?? []),
  };
}
