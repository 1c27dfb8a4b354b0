// Reads what the page sends about blurs: the pictures of an SOP, and the user's operations.

import { readFile } from 'node:fs/promises';
import { programUrl } from '../../../shared/page-address.ts';
import { fieldsOf, isOneOf, textOr } from '../../../shared/plain.ts';
import { isBox, type Rect } from '../../../shared/rects.ts';
import { failure } from '../../../shared/reply.ts';
import type { BlurOpReply } from '../../../shared/requests/step-blur.ts';
import { digestIn } from '../../documents/content/edited-picture.ts';
import { withoutData } from '../../pictures/picture-data.ts';
import type { StepBlur } from '../session/session.ts';
import type { PhotoItem } from '../session/state.ts';

/**
 * The limit is 41,943,040 bytes, counted after decoding and not in base64 characters.
 */
const MAX_INLINE = 40 * 2 ** 20;
const INLINE_HEAD = /^data:image\/(?:png|jpeg|webp);base64,/;

export const UNKNOWN_STEP = failure('Unknown step.');

/**
 * The three excluded names would pass the pattern, but they have a meaning of their own on
 * JavaScript objects.
 */
export const okKey = (key: unknown): key is string =>
  /^[\w-]{1,80}$/.test(textOr(key)) && !isOneOf(['__proto__', 'constructor', 'prototype'], key);

function inlineBytes(src: string): Buffer {
  const head = INLINE_HEAD.exec(src)?.[0];
  if (!head) throw new Error('not an image type Ostrel accepts');
  const base64 = src.slice(head.length);
  // The size is worked out from the length of the text, so a picture that is too large is refused
  // before it is decoded.
  if (Buffer.byteLength(base64, 'base64') > MAX_INLINE) throw new Error('too large');
  // As its SOP will hold it, so that it is known again there.
  return withoutData(Buffer.from(base64, 'base64'));
}

/**
 * Encoded slashes and backslashes separate folders here too: a%5Cb.png?v=2 gives b.png, in which
 * digestIn then looks for the id.
 */
function idInName(address: string): string | undefined {
  const [file = ''] =
    address
      .split(/%2F|%5C/i)
      .at(-1)
      ?.split('?') ?? [];
  return digestIn(file) ?? undefined;
}

/** An entry that can't be used stays in the list and fails to open, so that the user is told of it. */
export function photoFrom(entry: unknown, resolveFrameUrl: (url: string) => string | null): PhotoItem {
  const { key, src, turns } = fieldsOf(entry);
  const address = textOr(src).startsWith('data:') ? null : programUrl(textOr(src));
  async function load(): Promise<Uint8Array> {
    if (!okKey(key)) throw new Error('its step has no usable id');
    // A null address is read as inline data, so a src that is neither that nor a program address
    // fails in inlineBytes, and only when the picture is loaded.
    if (address === null) return inlineBytes(textOr(src));
    const file = address.startsWith('ostrel://') && resolveFrameUrl(address);
    if (!file) throw new Error('its file is not there');
    return readFile(file);
  }
  return {
    key: textOr(key),
    load,
    name: address ?? textOr(src),
    id: address === null ? undefined : idInName(address),
    turns: isOneOf([1, 2, 3], turns) ? turns : 0,
  };
}

/**
 * The ends count as inside: a box with a value of 2 passes, one with 2.1 doesn't.
 */
const isPlace = (box: unknown): box is Rect => isBox(box) && box.every((value) => value >= -1 && value <= 2);

/**
 * The payload may hold anything, so each operation checks the fields it depends on before it
 * reaches the session. Those that need no blur id come first; the rest share the checks of op and
 * id below.
 */
export function applyOp(session: StepBlur, payload: unknown): BlurOpReply {
  const { op, id, key, box, text, mode, on, whole } = fieldsOf(payload);
  if (op === 'text') return session.addText(textOr(text));
  if (op === 'reread') return { ok: true, n: session.reread() };
  if (op === 'need') {
    session.need(textOr(key));
    return { ok: true };
  }
  if (op === 'box') {
    if (!okKey(key)) return UNKNOWN_STEP;
    if (!isPlace(box)) return failure('Draw a box on the photo.');
    // Any mode but 'here', also a missing one, means everywhere.
    return session.addBox(key, box, mode === 'here' ? mode : 'everywhere');
  }
  // This list must stay ahead of session[op]: it limits which methods the page can call by name.
  if (!isOneOf(['remove', 'unremove', 'eye', 'remove-at', 'restore-at'], op)) return failure('Unknown blur action.');
  if (typeof id !== 'string') return failure('Unknown blur.');
  if (op === 'eye') return session.setOn(id, Boolean(on));
  if (op === 'remove' || op === 'unremove') return session[op](id, whole === true);
  if (!okKey(key)) return UNKNOWN_STEP;
  if (!isPlace(box)) return failure('Unknown place.');
  return session[op === 'remove-at' ? 'removeAt' : 'restoreAt'](id, key, box);
}
