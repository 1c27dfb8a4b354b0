// Reads what the page sends about blurs: the pictures of an SOP, and the user's operations.

import { readFile } from 'node:fs/promises';
import { programUrl } from '../../../shared/page-address.ts';
import { fieldsOf, isOneOf, textOr } from '../../../shared/plain.ts';
import { isBox, type Rect, scaleBox } from '../../../shared/rects.ts';
import { type Failure, failure } from '../../../shared/reply.ts';
import type { BlurOpReply } from '../../../shared/requests/step-blur.ts';
import { NO_STEP } from '../session/blur-list.ts';
import type { PhotoItem } from '../session/intake.ts';
import type { StepBlur } from '../session/session.ts';

const MAX_INLINE = 40 * 2 ** 20;
const INLINE_HEAD = /^data:image\/(?:png|jpeg|webp);base64,/;

export const UNKNOWN_STEP = failure('Unknown step.');

export const okKey = (key: unknown): key is string =>
  /^[\w-]{1,80}$/.test(textOr(key)) && !isOneOf(['__proto__', 'constructor', 'prototype'], key);

function inlineBytes(src: string): Buffer {
  const head = INLINE_HEAD.exec(src)?.[0];
  if (!head) throw new Error('not an image type Ostrel accepts');
  const base64 = src.slice(head.length);
  if (Buffer.byteLength(base64, 'base64') > MAX_INLINE) throw new Error('too large');
  return Buffer.from(base64, 'base64');
}

/** An entry that can't be used stays in the list and fails to open, so that the user is told of it. */
export function photoFrom(entry: unknown, resolveFrameUrl: (url: string) => string | null): PhotoItem {
  const { key, src, turned } = fieldsOf(entry);
  const address = textOr(src).startsWith('data:') ? null : programUrl(textOr(src));
  async function load(): Promise<Uint8Array> {
    if (!okKey(key)) throw new Error('its step has no usable id');
    if (address === null) return inlineBytes(textOr(src));
    const file = address.startsWith('ostrel://') && resolveFrameUrl(address);
    if (!file) throw new Error('its file is not there');
    return readFile(file);
  }
  return {
    key: textOr(key),
    load,
    name: address ?? undefined,
    isBrought: address === null,
    turned: isOneOf([1, 2, 3], turned) ? turned : undefined,
  };
}

function placeFrom(session: StepBlur, payload: unknown, noBox: string): { key: string; box: Rect } | Failure {
  const { key, box } = fieldsOf(payload);
  if (!okKey(key)) return UNKNOWN_STEP;
  const photo = session.photo(key);
  if (!photo) return NO_STEP;
  if (!isBox(box) || box.some((value) => value < -1 || value > 2)) return failure(noBox);
  return { key, box: scaleBox(box, photo.w, photo.h) };
}

export function applyOp(session: StepBlur, payload: unknown): BlurOpReply {
  const { op, id, key, text, mode, on } = fieldsOf(payload);
  if (op === 'text') return session.addText(textOr(text));
  if (op === 'reread') return { ok: true, n: session.reread() };
  if (op === 'need') {
    session.need(textOr(key));
    return { ok: true };
  }
  if (op === 'box') {
    const place = placeFrom(session, payload, 'Draw a box on the photo.');
    return 'error' in place ? place : session.addBox(place.key, place.box, mode === 'here' ? mode : 'everywhere');
  }
  if (!isOneOf(['remove', 'unremove', 'eye', 'remove-at', 'restore-at'], op)) return failure('Unknown blur action.');
  if (typeof id !== 'string') return failure('Unknown blur.');
  if (op === 'eye') return session.setOn(id, Boolean(on));
  if (op === 'remove' || op === 'unremove') return session[op](id);
  const place = placeFrom(session, payload, 'Unknown place.');
  return 'error' in place ? place : session[op === 'remove-at' ? 'removeAt' : 'restoreAt'](id, place.key, place.box);
}
