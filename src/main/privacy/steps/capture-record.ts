// What the blurs keep in a capture's state, and the judgement whether its screenshots may leave.

import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { type Blur, isSearching, savedBlurs } from '../../../shared/blurs.ts';
import type { CaptureFrame, CaptureState } from '../../../shared/capture.ts';
import { captureKey } from '../../../shared/capture-key.ts';
import { fieldsOf, listOf } from '../../../shared/plain.ts';
import { isBox, type Rect, within } from '../../../shared/rects.ts';
import type { BlurGateState } from '../../../shared/requests/step-blur.ts';
import type { StepBlur } from '../session/session.ts';

/** The session that serves a capture, and whether the cover files are as it says. */
export interface LiveBlurs {
  session: StepBlur;
  isClean(): boolean;
}

export const keyOfFrame = (frame: CaptureFrame): string => captureKey(frame.image_path);

export const framesOfCapture = ({ frames }: CaptureState): CaptureFrame[] => frames.filter((frame) => frame.image_path);

/** The number in the name of the frame's cover file; null when it is not sent as one. */
export function coverNumber({ blurred_image_path }: CaptureFrame): number | null {
  const digits = /\.cover-(\d+)\.png$/.exec(blurred_image_path ?? '')?.[1];
  return digits === undefined ? null : Number(digits);
}

export const hasCover = (frame: CaptureFrame): boolean => coverNumber(frame) !== null;

/** The picture that covers are drawn on, where that is not the screenshot: one that hides something already. */
export function brushOf(frame: CaptureFrame): string | undefined {
  const isBrushed = frame.blur_strokes?.length && !hasCover(frame);
  return frame.brush_image_path ?? ((isBrushed && frame.blurred_image_path) || undefined);
}

/** What its cover file hides; nothing when that file is gone. */
export function coveredBoxes(frame: CaptureFrame): Rect[] {
  return hasCover(frame) && existsSync(frame.blurred_image_path ?? '') ? listOf(frame.cover_boxes).filter(isBox) : [];
}

export function blursSig(stored: unknown): string {
  const withoutPlaces = listOf(stored).map((blur) => ({ ...fieldsOf(blur), places: undefined }));
  return createHash('sha256').update(JSON.stringify(withoutPlaces)).digest('hex');
}

export const blursDamaged = ({ blurs, blurs_lost }: CaptureState): boolean =>
  blurs_lost === true || (blurs !== undefined && !savedBlurs(blurs).whole);

/** The keys whose text was not read; null while the search has not been over all of `keys`. */
function searchResult(state: CaptureState, keys: string[], live?: LiveBlurs): unknown[] | null {
  if (live) {
    const { session } = live;
    return session.scanned() && session.opened() > 0 && keys.every(session.isListed) ? session.unread() : null;
  }
  const { sig, keys: searched, unread } = fieldsOf(state.blur_done);
  const isDone = sig === blursSig(state.blurs) && keys.every((key) => listOf(searched).includes(key));
  return isDone && Array.isArray(unread) ? unread : null;
}

/** Of a box whose screenshot was never open: no cover holds it. */
const NOT_PLACED: Rect = [0, 0, Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];

function wantedBoxes(blur: Blur, key: string): Rect[] {
  const isPlaced = blur.kind === 'text' || blur.key !== key || blur.known.has(key) || blur.off.has(key);
  return isPlaced ? (blur.known.get(key) ?? []) : [NOT_PLACED];
}

export function captureBlurState(
  state: CaptureState,
  live?: LiveBlurs,
  leftOut: readonly string[] = [],
): BlurGateState {
  if (blursDamaged(state)) return 'damaged';
  const blurs = (live?.session.placedBlurs() ?? savedBlurs(state.blurs).blurs).filter(({ on }) => on);
  if (blurs.length === 0) return 'clear';
  const isThere = (frame: CaptureFrame) => existsSync(frame.image_path) || existsSync(frame.blurred_image_path ?? '');
  const frames = framesOfCapture(state).filter((frame) => !leftOut.includes(keyOfFrame(frame)) && isThere(frame));
  if (frames.length === 0) return 'clear';

  const keys = frames.map(keyOfFrame);
  const unread = blurs.some(isSearching) ? searchResult(state, keys, live) : [];
  if (!unread || live?.isClean() === false) return 'blurring';
  for (const frame of frames) {
    const covered = coveredBoxes(frame);
    const wanted = blurs.flatMap((blur) => wantedBoxes(blur, keyOfFrame(frame)));
    if (!wanted.every((box) => covered.some((cover) => within(box, cover)))) return 'blurring';
  }
  return keys.some((key) => unread.includes(key)) ? 'unread' : 'clear';
}
