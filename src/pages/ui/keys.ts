// Whose a key is, and what it is called on this computer.

import type { KeyboardEvent as ReactKeyboardEvent } from 'react';

const IS_MAC = /Mac/.test(navigator.platform);

export const UNDO_KEYS = IS_MAC ? '⌘Z' : 'Ctrl+Z';
export const REDO_KEYS = IS_MAC ? '⇧⌘Z' : 'Ctrl+Shift+Z';

const WITHOUT_TEXT = '[type="checkbox"], [type="radio"], [type="range"], [type="file"]';

/** Also one that takes only arrows or Space, such as a slider. */
export function isField(target: EventTarget | null): target is HTMLElement {
  return target instanceof HTMLElement && (target.matches('input, textarea') || target.isContentEditable);
}

export const isTypingInField = (target: EventTarget | null): boolean =>
  isField(target) && !target.matches(WITHOUT_TEXT);

const ARROWS = new Map([
  ['ArrowLeft', { x: -1, y: 0 }],
  ['ArrowRight', { x: 1, y: 0 }],
  ['ArrowUp', { x: 0, y: -1 }],
  ['ArrowDown', { x: 0, y: 1 }],
]);

/** The way in which an arrow key points; undefined for any other key. */
export const arrowOf = (key: string): { x: number; y: number } | undefined => ARROWS.get(key);

/** In a list of tabs the arrows lead from one to the next, and around. */
export function walkTabs(event: ReactKeyboardEvent<HTMLElement>): void {
  const way = arrowOf(event.key);
  if (!way) return;
  event.preventDefault();
  const tabs = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')];
  const at = tabs.findIndex((tab) => tab.matches(':focus'));
  tabs.at((at + way.x + way.y) % tabs.length)?.focus();
}

type Chord = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'altKey' | 'shiftKey'>;

export function historyKeyOf({ key, code, metaKey, ctrlKey, altKey, shiftKey }: Chord): 'undo' | 'redo' | null {
  if (!(metaKey || ctrlKey) || altKey) return null;
  // A Greek or Russian layout has no such letters, and leaves it to the key's place.
  const letter = /^[a-z]$/i.test(key) ? key.toUpperCase() : code.replace('Key', '');
  if (letter === 'Z') return shiftKey ? 'redo' : 'undo';
  return letter === 'Y' && !IS_MAC && !shiftKey ? 'redo' : null;
}
