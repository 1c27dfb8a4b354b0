// A global shortcut is written as modifier names and one key, joined by "+": "Control+Shift+E".

export const MODIFIERS = ['Control', 'Alt', 'Shift', 'Meta'] as const;
export type Modifier = (typeof MODIFIERS)[number];

const MODIFIER_NAMES: [Modifier | 'CommandOrControl', string[]][] = [
  ['Control', ['control', 'ctrl']],
  ['Alt', ['alt', 'option', 'altgr']],
  ['Shift', ['shift']],
  ['Meta', ['meta', 'command', 'cmd', 'super']],
  ['CommandOrControl', ['commandorcontrol', 'cmdorctrl']],
];

/** These type nothing, so they need no modifier. */
export const STANDALONE_KEY = /^(f([1-9]|1\d|2[0-4])|printscreen)$/i;

export const SAME_SHORTCUTS = 'Primary and secondary are the same shortcut. Choose a different one.';
export const UNUSABLE_KEY = 'That key can’t be used in a shortcut. Try a letter, number or function key.';
export const SHORTCUT_NOT_CHANGED = 'The shortcut couldn’t be changed. Your previous shortcut is still in place.';

export const modifierOf = (piece: string) =>
  MODIFIER_NAMES.find(([, names]) => names.includes(piece.toLowerCase()))?.[0];

export function shortcutKeysOf(accel: string): { held: string[]; key: string } {
  const pieces = accel.replace(/(^|\+)\+$/, '$1Plus').split('+');
  return { held: pieces.slice(0, -1), key: pieces.at(-1) ?? '' };
}

/** The modifiers as this system means them, in their usual order; null for a text that is no shortcut. */
export function parseAccelerator(accel: string, isMac: boolean): { mods: Modifier[]; key: string } | null {
  const { held, key } = shortcutKeysOf(accel);
  const named = held.map(modifierOf);
  if (key === '' || modifierOf(key) || named.includes(undefined)) return null;
  const either = named.includes('CommandOrControl') && (isMac ? 'Meta' : 'Control');
  return { mods: MODIFIERS.filter((modifier) => modifier === either || named.includes(modifier)), key };
}
