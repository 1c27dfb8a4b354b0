// Whose a key is, and what it is called on this computer.

const IS_MAC = /Mac/.test(navigator.platform);

export const UNDO_KEYS = IS_MAC ? '⌘Z' : 'Ctrl+Z';
export const REDO_KEYS = IS_MAC ? '⇧⌘Z' : 'Ctrl+Shift+Z';

export function isTypingInField(target: EventTarget | null): boolean {
  return target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);
}

const ARROWS = new Map([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
]);

/** The way in which an arrow key points; undefined for any other key. */
export const arrowOf = (key: string): { x: number; y: number } | undefined => ARROWS.get(key);

type Chord = Pick<KeyboardEvent, 'key' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

export function historyKeyOf({ key, metaKey, ctrlKey, altKey, shiftKey }: Chord): 'undo' | 'redo' | null {
  if (!(metaKey || ctrlKey) || altKey || key.toLowerCase() !== 'z') return null;
  return shiftKey ? 'redo' : 'undo';
}
