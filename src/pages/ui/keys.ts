// Whose a key is, and what it is called on this computer.

const IS_MAC = /Mac/.test(navigator.platform);

export const UNDO_KEYS = IS_MAC ? '⌘Z' : 'Ctrl+Z';
export const REDO_KEYS = IS_MAC ? '⇧⌘Z' : 'Ctrl+Shift+Z';

export function isTypingInField(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);
}

type Chord = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

export function historyKeyOf({ key, metaKey, ctrlKey, altKey, shiftKey }: Chord): 'undo' | 'redo' | null {
  if (!(metaKey || ctrlKey) || altKey || key.toLowerCase() !== 'z') return null;
  return shiftKey ? 'redo' : 'undo';
}
