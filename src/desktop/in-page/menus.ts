// Draws the menu bar and the text menu. They never take the focus, so that Cut and Paste find the field as it was.

import type { DrawnEntry, DrawnMenu } from '../pages/notes.ts';
import { element } from './element.ts';
import { type Overlay, openOverlay, takeKeys } from './overlay.ts';

type Pick = (id: string) => void;

const WINDOW_MARGIN = 8;
let shownMenus: Overlay | null = null;

export function showTextMenu(
  wish: { x: number; y: number; entries: DrawnEntry[]; disabled: string[]; styles: string },
  picked: Pick,
): void {
  const overlay = openMenus(wish.styles);
  const list = drawList(overlay, wish.entries, wish.disabled, picked);
  list.place(wish.x, wish.y);
  takeKeys(overlay, list.onKey);
}

/** Shows the bar, or hides it when it is there. */
export function showMenuBar(menus: DrawnMenu[], styles: string, picked: Pick): void {
  if (shownMenus?.layer.isConnected) {
    shownMenus.remove();
    return;
  }
  const overlay = openMenus(styles);
  let current = 0;
  let list: ReturnType<typeof drawList> | null = null;

  function choose(index: number, unfold: boolean): void {
    current = (index + menus.length) % menus.length;
    list?.remove();
    list = unfold ? drawList(overlay, menus[current]?.entries ?? [], [], picked) : null;
    for (const [at, title] of titles.entries()) {
      title.classList.toggle('on', at === current);
      title.ariaExpanded = String(unfold && at === current);
    }
    const box = titles[current]?.getBoundingClientRect();
    if (box) list?.place(box.left, box.bottom + 4);
  }

  const titles = menus.map(({ label }, index) => {
    const title = element('div', { role: 'menuitem', 'aria-haspopup': 'menu' }, label);
    title.addEventListener('pointerdown', () => choose(index, !list || index !== current));
    title.addEventListener('pointerenter', () => choose(index, list !== null));
    return title;
  });
  overlay.layer.append(element('div', { role: 'menubar' }, ...titles));
  choose(0, false);

  takeKeys(overlay, (key) => {
    if (key.key === 'ArrowLeft') choose(current - 1, list !== null);
    else if (key.key === 'ArrowRight') choose(current + 1, list !== null);
    else if (list) list.onKey(key);
    else if (['ArrowDown', 'Enter', ' '].includes(key.key)) {
      choose(current, true);
      overlay.layer.querySelector('[role=menu] [role=menuitem]')?.classList.add('on');
    } else overlay.remove();
  });
}

function openMenus(styles: string): Overlay {
  shownMenus?.remove();
  const overlay = openOverlay(styles, 'menus');
  overlay.layer.addEventListener('pointerdown', ({ target }) => target === overlay.layer && overlay.remove());
  for (const type of ['blur', 'resize']) addEventListener(type, overlay.remove, { signal: overlay.signal });
  shownMenus = overlay;
  return overlay;
}

function drawList(overlay: Overlay, entries: DrawnEntry[], disabled: string[], picked: Pick) {
  const rows: HTMLElement[] = [];
  const marked = () => rows.findIndex((row) => row.classList.contains('on'));
  const mark = (chosen: Element | undefined) => {
    for (const row of rows) row.classList.toggle('on', row === chosen);
  };

  function drawRow({ id, label, keys = '' }: NonNullable<DrawnEntry>): HTMLElement {
    const row = element('div', { role: 'menuitem' }, label, element('kbd', { 'aria-hidden': 'true' }, keys));
    if (disabled.includes(id)) {
      row.ariaDisabled = 'true';
      return row;
    }
    rows.push(row);
    row.addEventListener('pointermove', () => mark(row));
    row.addEventListener('click', () => {
      overlay.remove();
      picked(id);
    });
    return row;
  }

  const list = element('div', { role: 'menu' }, ...entries.map((entry) => (entry ? drawRow(entry) : element('hr'))));
  overlay.layer.append(list);
  return {
    remove: () => list.remove(),
    place(x: number, y: number): void {
      list.style.left = `${Math.max(0, Math.min(x, innerWidth - list.offsetWidth - WINDOW_MARGIN))}px`;
      list.style.top = `${Math.max(0, Math.min(y, innerHeight - list.offsetHeight - WINDOW_MARGIN))}px`;
    },
    onKey({ key }: KeyboardEvent): void {
      if (key === 'ArrowDown') mark(rows[(marked() + 1) % rows.length]);
      else if (key === 'ArrowUp') mark(rows.at(Math.max(marked(), 0) - 1));
      else if (key === 'Enter' || key === ' ') rows[marked()]?.click();
      else overlay.remove();
    },
  };
}
