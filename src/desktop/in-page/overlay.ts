// A layer above everything that the page shows, out of reach of its styles and its content policy.

import { element } from './element.ts';

export interface Overlay {
  layer: HTMLElement;
  /** Aborted when the layer is removed; listeners go with it. */
  signal: AbortSignal;
  remove(): void;
}

export function openOverlay(styles: string, kind: 'menus' | 'veil'): Overlay {
  const host = document.createElement('desktop-overlay');
  const root = host.attachShadow({ mode: 'open' });
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  root.adoptedStyleSheets = [sheet];
  const layer = element('div', { class: `look layer ${kind}`, popover: 'manual' });
  // The page may show another theme than the system's.
  const { colorScheme } = getComputedStyle(document.body ?? document.documentElement);
  if (colorScheme !== 'normal') layer.style.colorScheme = colorScheme;
  root.append(layer);
  // Outside an open modal dialog nothing can be clicked.
  ([...document.querySelectorAll('dialog:modal')].at(-1) ?? document.documentElement).append(host);
  layer.showPopover();

  const life = new AbortController();
  // Focus and selection stay where they are, for the editing commands; and the page hears of no click.
  layer.addEventListener('mousedown', (event) => event.preventDefault());
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    layer.addEventListener(type, (event) => event.stopPropagation());
  }
  return {
    layer,
    signal: life.signal,
    remove() {
      life.abort();
      host.remove();
    },
  };
}

let keyTaker: ((key: KeyboardEvent) => void) | null = null;
// Added as the script starts, and so ahead of every listener of the page.
addEventListener(
  'keydown',
  (key) => {
    if (!keyTaker || key.key === 'Alt') return;
    key.preventDefault();
    key.stopImmediatePropagation();
    keyTaker(key);
  },
  true,
);

/** While the overlay is there, keys go to `take` and not to the page. */
export function takeKeys({ signal }: Overlay, take: (key: KeyboardEvent) => void): void {
  keyTaker = take;
  signal.addEventListener('abort', () => {
    if (keyTaker === take) keyTaker = null;
  });
}

let veil: Overlay | null = null;

/** Dims the page and keeps input from it while one of its dialogs is open. */
export function setVeil(on: boolean, styles: string, touched: () => void): void {
  veil?.remove();
  veil = on ? openOverlay(styles, 'veil') : null;
  if (!veil) return;
  veil.layer.addEventListener('pointerdown', touched);
  takeKeys(veil, touched);
}
