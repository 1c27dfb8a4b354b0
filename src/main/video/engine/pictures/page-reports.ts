// Reads what a decode page sends: the result of its slice, and previews.

import { numberWithin } from '../../../../shared/numbers.ts';
import { fieldsOf, listOf, textOr, type Untested } from '../../../../shared/plain.ts';
import {
  type Keyframe,
  type PreviewFrame,
  SAMPLE_H,
  SAMPLE_W,
  type SampleBox,
  THUMB_H,
  THUMB_W,
  UI_FLAT_MIN,
} from '../../../../shared/recording.ts';
import { PREVIEW, type Slice, type SliceResult } from '../../../../shared/video-engine.ts';
import type { KeyframeSlice } from '../door.ts';
import type { PageCall } from '../hidden-pages.ts';

/**
 * Turns the untested bytes and query values of a decode page into typed results. A slice's result
 * takes two steps: `readSliceReport` splits the body, then `readSlice` tests the contents against
 * the slice's range. Previews come separately and are read in one step. Misfits in optional
 * details become null, while a misfit that makes the whole unusable gives null for the whole.
 */
const MAX_KEYFRAMES = 20_000;
const RESULT_BYTES = 64 * 2 ** 20;
const THUMB_BYTES = THUMB_W * THUMB_H;

export const secondsOrNull = (value: unknown) => numberWithin(value, 0, 10_000_000);

/**
 * One edge out of range drops the whole box.
 */
function boxOrNull([left, top, right, bottom]: unknown[]): SampleBox | null {
  const [x0, x1] = [numberWithin(left, 0, SAMPLE_W), numberWithin(right, 0, SAMPLE_W)];
  const [y0, y1] = [numberWithin(top, 0, SAMPLE_H), numberWithin(bottom, 0, SAMPLE_H)];
  return x0 === null || y0 === null || x1 === null || y1 === null ? null : { x0, y0, x1, y1 };
}

export interface SliceReport {
  /** Of a page that could not read its slice. */
  error: string | null;
  result: Untested<SliceResult>;
  thumbs: Uint8Array;
}

/**
 * The body is the thumbs' bytes followed by JSON, and the `thumbs` query value says where the
 * first part ends. Without that value the whole body is read as JSON. JSON that does not parse
 * throws, which the route answers with 400.
 */
export async function readSliceReport(call: PageCall): Promise<SliceReport> {
  const bytes = await call.bytes(RESULT_BYTES);
  const length = numberWithin(call.number('thumbs'), 0, bytes.length) ?? 0;
  const result = fieldsOf<SliceResult & { error: string }>(JSON.parse(String(bytes.subarray(length))));
  const error = result.error === undefined ? null : textOr(result.error);
  return { error, result, thumbs: bytes.subarray(0, length) };
}

/** Null when its thumbs and their times don't fit. */
export function readSlice({ result, thumbs: bytes }: SliceReport, { from, to }: Slice): KeyframeSlice | null {
  // For a slice from 60 to 120 s, times from 59.99 to 123 are accepted.
  const timeOrNull = (value: unknown) => numberWithin(value, from - 0.01, to + 3);

  function readKeyframe(entry: unknown): Keyframe[] {
    const { t: given, done, frac, box, flat } = fieldsOf<Keyframe>(entry);
    const { x0, y0, x1, y1 } = fieldsOf<SampleBox>(box);
    const t = timeOrNull(given);
    // A keyframe without a usable time is left out; other bad fields merely become null or fall
    // back.
    if (t === null) return [];
    const look = { frac: numberWithin(frac, 0, 1), box: boxOrNull([x0, y0, x1, y1]), flat: numberWithin(flat, 0, 1) };
    // `done` is never before `t`, and equals it when missing or out of range.
    return [{ t, done: Math.max(t, timeOrNull(done) ?? t), ...look }];
  }

  const times = listOf(result.thumbTimes).map(timeOrNull);
  // Thumbs are matched to times by position alone, so three times need exactly 3 * `THUMB_BYTES`
  // bytes, and one bad time spoils the set.
  if (bytes.length !== times.length * THUMB_BYTES || !times.every((t) => t !== null)) return null;
  // `subarray` makes views, so the thumbs share the memory of the request's body.
  const thumbs = times.map((t, at) => ({ t, px: bytes.subarray(at * THUMB_BYTES, (at + 1) * THUMB_BYTES) }));
  const keyframes = listOf(result.keyframes).slice(0, MAX_KEYFRAMES).flatMap(readKeyframe);
  const heldUntil = timeOrNull(result.heldUntil) ?? from;
  return { from, to, keyframes, heldUntil, thumbs, stats: fieldsOf(result.stats) };
}

export async function readPreview(call: PageCall, slice: number): Promise<PreviewFrame | null> {
  const rgba = await call.bytes(PREVIEW.width * PREVIEW.maxHeight * 4);
  const [t, w, h] = [secondsOrNull(call.number('t')), call.number('w'), call.number('h')];
  const fits = w === PREVIEW.width && Number.isInteger(h) && h >= PREVIEW.minHeight && rgba.length === w * h * 4;
  if (t === null || !fits) return null;
  // Expects four whole numbers such as "12,30,200,90", for left, top, right and bottom. Other text
  // costs the preview its box, not the picture.
  const box = /^\d+(,\d+){3}$/.test(call.text('b')) ? boxOrNull(call.text('b').split(',').map(Number)) : null;
  const flat = numberWithin(call.number('f'), 0, 1);
  return { t, slice, w, h, rgba, box, camera: box !== null && flat !== null && flat < UI_FLAT_MIN };
}
