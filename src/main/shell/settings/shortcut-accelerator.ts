// Which shortcuts may be registered with the system.

import { modifierOf, STANDALONE_KEY, shortcutKeysOf, UNUSABLE_KEY } from '../../../shared/accelerator.ts';

const MAX_LENGTH = 64;
/**
 * The anchors allow exactly one character, so `é` fails. Plus is missing here because it also
 * separates the pieces; it passes as a named key.
 */
const CHARACTER_KEY = /^[a-z0-9\-=[\]\\;',./`]$/i;
const NAMED_KEY =
  /^(space|tab|return|enter|backspace|delete|insert|esc(ape)?|home|end|page(up|down)|up|down|left|right|plus)$/i;
const KEYPAD_KEY = /^num(\d|add|sub|mult|div|dec)$/i;

/**
 * The first fault found decides the sentence, so the order matters: missing pieces, then unknown
 * modifiers, then a modifier in the key's place, and only then the key itself.
 */
function faultOf(accel: string): string | null {
  const { held, key } = shortcutKeysOf(accel);
  if (key === '' || held.includes('')) return 'That shortcut isn’t complete.';
  if (!held.every(modifierOf)) return 'That key combination can’t be used as a shortcut.';
  if (modifierOf(key)) return 'A shortcut needs a key as well as the modifier keys.';
  // Must come before the modifier rule below, so that `F13` alone and `Shift+F5` pass.
  if (STANDALONE_KEY.test(key)) return null;
  if (![CHARACTER_KEY, NAMED_KEY, KEYPAD_KEY].some((kind) => kind.test(key))) {
    return UNUSABLE_KEY;
  }
  // `every` is also true for an empty list, so a bare `A` is refused just like `Shift+A`.
  if (held.every((piece) => modifierOf(piece) === 'Shift')) {
    return 'Hold Ctrl, Alt, Command or Option with the key, so the shortcut doesn’t get in the way of typing.';
  }
  return null;
}

export function checkAccelerator(accel: unknown): { ok: true; accel: string } | { ok: false; reason: string } {
  if (typeof accel !== 'string' || accel.trim() === '' || accel.length > MAX_LENGTH) {
    return { ok: false, reason: 'No shortcut was recorded.' };
  }
  const reason = faultOf(accel);
  return reason === null ? { ok: true, accel } : { ok: false, reason };
}

/**
 * Order, letter case, aliases and repeated modifiers drop out: `shift+control+ctrl+d` comes to the
 * same text as `Ctrl+Shift+D`. Keys are only lowercased, so Return and Enter stay different.
 */
function canonical(accel: string): string {
  const { held, key } = shortcutKeysOf(accel);
  const modifiers = new Set(held.map((piece) => modifierOf(piece) ?? piece));
  return [...[...modifiers].sort(), key.toLowerCase()].join('+');
}

export const sameAccelerator = (a: string, b: string): boolean => canonical(a) === canonical(b);
