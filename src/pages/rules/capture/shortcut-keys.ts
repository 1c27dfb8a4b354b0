// From a key press to a shortcut's text, and from that text to the key caps that show it.

import { type Modifier, parseAccelerator, STANDALONE_KEY, UNUSABLE_KEY } from '../../../shared/accelerator.ts';

type Platform = { isMac: boolean };
export type KeyPress = { key: string; code: string } & Record<'ctrlKey' | 'altKey' | 'shiftKey' | 'metaKey', boolean>;

/**
 * These keys have the same name in a press's `code` and in a shortcut's text.
 */
const OWN_NAMES = [
  'Space',
  'Tab',
  'Backspace',
  'Delete',
  'Insert',
  'Escape',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'PrintScreen',
];
const KEY_CODE_NAMES = new Map<string, string>([
  ...OWN_NAMES.map((name) => [name, name] as const),
  ...Object.entries({
    Enter: 'Return',
    NumpadEnter: 'Return',
    ArrowUp: 'Up',
    ArrowDown: 'Down',
    ArrowLeft: 'Left',
    ArrowRight: 'Right',
  }),
  ...Object.entries({ Minus: '-', Equal: '=', BracketLeft: '[', BracketRight: ']', Backslash: '\\', Semicolon: ';' }),
  ...Object.entries({ Quote: "'", Comma: ',', Period: '.', Slash: '/', Backquote: '`', NumpadDecimal: 'numdec' }),
  ...Object.entries({
    NumpadAdd: 'numadd',
    NumpadSubtract: 'numsub',
    NumpadMultiply: 'nummult',
    NumpadDivide: 'numdiv',
  }),
]);

/**
 * Tested against `key`, while the next pattern is tested against `code`; a hit in either one is
 * enough.
 */
const MODIFIER_KEY = /^(Control|Shift|Alt|AltGraph|Meta|OS|CapsLock|Fn|FnLock)$/;
const MODIFIER_CODE = /^(Control|Shift|Alt|Meta|OS)(Left|Right)?$/;

const MODIFIER_CAPS: Record<Modifier, [mac: string, elsewhere: string]> = {
  Control: ['⌃', 'Ctrl'],
  Alt: ['⌥', 'Alt'],
  Shift: ['⇧', 'Shift'],
  Meta: ['⌘', 'Win'],
};
const KEY_LABELS = new Map([
  ...Object.entries({ Return: 'Enter', Escape: 'Esc', Up: '↑', Down: '↓', Left: '←', Right: '→', Plus: '+' }),
  ...Object.entries({ PageUp: 'Page Up', PageDown: 'Page Down', PrintScreen: 'Print Screen' }),
  ...Object.entries({ numadd: 'Num +', numsub: 'Num −', nummult: 'Num ×', numdiv: 'Num ÷', numdec: 'Num .' }),
]);
/**
 * Looked up before the common labels, and only on a Mac: Return is "↩" there and "Enter"
 * elsewhere.
 */
const MAC_KEY_GLYPHS = new Map(Object.entries({ Return: '↩', Backspace: '⌫', Delete: '⌦', Tab: '⇥' }));

/** macOS knows a shortcut by the key's place; the other systems by the letter that the layout gives it. */
function keyNameOf({ key, code }: KeyPress, { isMac }: Platform): string | null {
  // Only Latin letters are taken from the layout. On a Cyrillic one the key "ф" fails this test
  // and goes by its place, KeyA, which gives "A".
  if (!isMac && /^[a-z]$/i.test(key)) return key.toUpperCase();
  if (/^(Key[A-Z]|Digit\d)$/.test(code)) return code.slice(-1);
  // Keeps the number pad apart from the digit row, even when the pad's 7 reports itself as "Home".
  if (/^Numpad\d$/.test(code)) return `num${code.slice(-1)}`;
  return STANDALONE_KEY.test(code) ? code : (KEY_CODE_NAMES.get(code) ?? null);
}

export function keyToAccelerator(
  press: KeyPress,
  platform: Platform,
): { pending: true } | { error: string } | { accel: string } {
  // Has to come before the name is looked up, or a modifier held on its own would be treated as
  // the shortcut's main key.
  if (MODIFIER_KEY.test(press.key) || MODIFIER_CODE.test(press.code)) return { pending: true };
  const key = keyNameOf(press, platform);
  if (key === null) return { error: UNUSABLE_KEY };
  const { ctrlKey, altKey, shiftKey, metaKey } = press;
  // Shift alone isn't enough, since Shift+D just types a capital. Keys that may stand alone pass:
  // Shift+F5 is accepted.
  if (!ctrlKey && !altKey && !metaKey && !STANDALONE_KEY.test(key)) {
    const wanted = platform.isMac ? '⌘, ⌃ or ⌥' : 'Ctrl or Alt';
    return { error: `Hold ${wanted} with the key, so the shortcut doesn’t get in the way of typing.` };
  }
  // The modifiers have a fixed order, whichever was pressed first. Those not held are false and
  // get filtered out.
  return {
    accel: [ctrlKey && 'Control', altKey && 'Alt', shiftKey && 'Shift', metaKey && 'Meta', key]
      .filter(Boolean)
      .join('+'),
  };
}

export function acceleratorKeys(accel: string, { isMac }: Platform): string[] {
  const parsed = parseAccelerator(accel, isMac);
  // A text that can't be parsed is shown as it stands, in one cap; an empty one gives no caps.
  if (!parsed) return accel ? [accel] : [];
  const { mods, key } = parsed;
  const named = (isMac && MAC_KEY_GLYPHS.get(key)) || KEY_LABELS.get(key);
  // Without a label, "a" becomes "A", "num7" becomes "Num 7", and a longer name such as "F5" stays
  // as it is.
  const cap = named ?? (key.length === 1 ? key.toUpperCase() : key.replace(/^num(?=\d$)/, 'Num '));
  return [...mods.map((modifier) => MODIFIER_CAPS[modifier][isMac ? 0 : 1]), cap];
}
