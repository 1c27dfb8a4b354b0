// The runtime's own script in every document, in a world that the page cannot see into. It keeps the browser's
// habits (shortcuts, menus, tabs, opening dropped files) out of the window and tells the runtime what happens.

import type { KeeperSettings, PageNote, RuntimeNote } from '../pages/notes.ts';
import { isBrowserShortcut } from './browser-shortcuts.ts';
import { showMenuBar, showTextMenu } from './menus.ts';
import { newWindowLink, onOpenWished } from './new-windows.ts';
import { setVeil } from './overlay.ts';

type Tell = (note: PageNote) => void;

export function startKeeper({ binding, onStage, devTools }: KeeperSettings) {
  const tell: Tell = (note) => Reflect.get(globalThis, binding)(JSON.stringify(note));
  const picked = (id: string) => tell({ kind: 'picked', id });

  keepInPlace(tell);
  watchTitle(tell);
  if (onStage) keepBrowserOut(tell, devTools);
  if (onStage && window === top) {
    objectToClose();
    watchWindow(tell);
  }

  return {
    hear(note: RuntimeNote): void {
      if (note.kind === 'menuBar') showMenuBar(note.menus, note.styles, picked);
      else if (note.kind === 'textMenu') showTextMenu(note, picked);
      else setVeil(note.on, note.styles, () => tell({ kind: 'veilTouched' }));
    },
  };
}

/** Runs after the page's own listeners, however far the event gets, unless one of them has dealt with it. */
function afterPage<K extends keyof WindowEventMap>(
  type: K,
  run: (event: WindowEventMap[K]) => void,
  matters?: (event: WindowEventMap[K]) => boolean,
): void {
  const enlist = (event: WindowEventMap[K]) => {
    if (matters?.(event) === false) return;
    const over = new AbortController();
    const last = (seen: Event) => {
      if (seen !== event || !(event.cancelBubble || event.currentTarget === window)) return;
      if (!event.defaultPrevented) run(event);
    };
    for (const node of event.composedPath()) {
      node.addEventListener(type, last, { signal: over.signal });
      // A page may also stop an event on its way down.
      node.addEventListener(type, (seen) => seen.cancelBubble && last(seen), { signal: over.signal, capture: true });
    }
    setTimeout(() => over.abort());
  };
  addEventListener(type, enlist, true);
}

function keepInPlace(tell: Tell): void {
  onOpenWished((url) => tell({ kind: 'newWindow', url }));
  for (const type of ['click', 'auxclick'] as const) {
    afterPage(type, (click) => {
      const url = newWindowLink(click);
      if (!url) return;
      click.preventDefault();
      tell({ kind: 'newWindow', url });
    });
  }
  // Only web addresses make a request that the runtime can hold; for "mailto:" the browser would start a program.
  navigation.addEventListener('navigate', (event) => {
    const { url, sameDocument } = event.destination;
    if (sameDocument || /^https?:/.test(url) || (window !== top && url.startsWith('about:'))) return;
    event.preventDefault();
    tell({ kind: 'navigate', url });
  });
}

function keepBrowserOut(tell: Tell, devTools: boolean): void {
  // Tested first: following every typed letter down its path would cost a millisecond each.
  afterPage(
    'keydown',
    (key) => key.preventDefault(),
    // Escape would stop a page that is still loading, and nobody could set it going again.
    (key) => isBrowserShortcut(key, devTools) || (key.key === 'Escape' && document.readyState !== 'complete'),
  );
  afterPage('contextmenu', (click) => {
    click.preventDefault();
    const [node] = click.composedPath();
    const editable = node instanceof Element && node.matches(':read-write');
    const selected = String(getSelection()) !== '';
    const copyable = selected && !(node instanceof HTMLInputElement && node.type === 'password');
    if (editable || selected) tell({ kind: 'textMenuWanted', x: click.clientX, y: click.clientY, editable, copyable });
  });
  for (const type of ['dragover', 'drop'] as const) {
    afterPage(type, (drag) => {
      const isFiles = drag.dataTransfer?.types.includes('Files');
      const taker = isFiles ? 'input[type=file]' : ':read-write';
      if (drag.target instanceof Element && drag.target.matches(taker)) return;
      drag.preventDefault();
      if (drag.dataTransfer) drag.dataTransfer.dropEffect = 'none';
    });
  }
}

/** See page.ts for why. A navigation by the page itself unloads within the same task, and is let off. */
function objectToClose(): void {
  let navigating = false;
  navigation.addEventListener('navigate', ({ destination }) => {
    navigating = !destination.sameDocument;
    setTimeout(() => {
      navigating = false;
    });
  });
  addEventListener('beforeunload', (event) => navigating || event.preventDefault());
}

function watchWindow(tell: Tell): void {
  addEventListener('focus', () => tell({ kind: 'focus', focused: true }));
  addEventListener('blur', () => document.hasFocus() || tell({ kind: 'focus', focused: false }));
  addEventListener('resize', () => tell({ kind: 'shapeChanged' }));
  document.addEventListener('visibilitychange', () => tell({ kind: 'shapeChanged' }));

  // Alt or F10, pressed and let go with nothing in between, calls the menu bar.
  let alone: string | null = null;
  const interrupt = (event: Event) => {
    alone = event instanceof KeyboardEvent && !event.shiftKey && !event.ctrlKey ? event.key : null;
  };
  for (const type of ['keydown', 'pointerdown', 'blur']) addEventListener(type, interrupt, true);
  const callMenuBar = (key: KeyboardEvent) => {
    key.preventDefault();
    tell({ kind: 'menuBarWanted' });
  };
  afterPage('keyup', callMenuBar, ({ key }) => key === alone && ['Alt', 'F10'].includes(key));
}

function watchTitle(tell: Tell): void {
  let title = '';
  const look = () => {
    if (document.title === title) return;
    title = document.title;
    tell({ kind: 'title', title });
  };
  document.addEventListener('DOMContentLoaded', () => {
    look();
    const changes = { subtree: true, childList: true, characterData: true };
    if (document.head) new MutationObserver(look).observe(document.head, changes);
  });
}
