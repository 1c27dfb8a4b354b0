// Which keys would make the browser show itself (new tab, reload, print, find …). Browsers keep adding shortcuts,
// so this lists what may pass: editing, zoom, full screen, closing.

type Key = Pick<KeyboardEvent, 'key' | 'code' | 'ctrlKey' | 'metaKey' | 'altKey' | 'shiftKey'>;

const MOVES = /^(Arrow\w+|Home|End|Insert)$/;
const WITH_COMMAND = /^([acvxyzw0=+-]|Backspace|Delete|Enter)$/;
const WITH_COMMAND_AND_SHIFT = /^([vz=+_-]|Backspace)$/;
const MAC_APPLICATION_KEYS = /^[hmq`]$/;

export function isBrowserShortcut(key: Key, devTools: boolean, mac = navigator.platform.startsWith('Mac')): boolean {
  // On a keyboard without Latin letters a shortcut goes by the key's place.
  const place = /^(?:Key|Digit)(.)$/.exec(key.code)?.[1];
  const sign = /^[ -~]+$/.test(key.key) ? key.key : (place ?? key.key);
  const name = sign.length === 1 ? sign.toLowerCase() : sign;
  const command = mac ? key.metaKey : key.ctrlKey;

  if (devTools && (name === 'F12' || (command && name === 'i'))) return false;
  if (/^F\d+$/.test(name)) return !['F4', 'F10', 'F11'].includes(name);
  if (/^Browser/.test(name)) return true;
  if (name === 'Escape' && key.shiftKey) return true;
  if (!command) return !mac && key.altKey && ['ArrowLeft', 'ArrowRight', 'Home'].includes(name);
  // Windows reports AltGr, with which people type, as Ctrl and Alt.
  if (!mac && key.altKey) return false;
  if (MOVES.test(name) || (mac && MAC_APPLICATION_KEYS.test(name))) return false;
  return !(key.shiftKey ? WITH_COMMAND_AND_SHIFT : WITH_COMMAND).test(name);
}
