// The library's one context menu. A right click opens it at the pointer, Shift+F10 on whatever has the focus.

import { type KeyboardEvent, type MouseEvent, useState } from 'react';
import { filterMenuByRights, type LibraryRights } from '../../rules/rights.ts';
import { Menu } from '../../ui/Menu.tsx';
import type { MenuEntry } from './menus.ts';

type Point = { x: number; y: number };

/** The handlers that give an element a menu. Without an entry the user may use, none opens. */
export type MenuOpener = (
  label: string,
  entries: () => MenuEntry[],
) => { onContextMenu(event: MouseEvent): void; onKeyDownCapture(event: KeyboardEvent): void };

export function useContextMenu(rights: LibraryRights) {
  const [open, setOpen] = useState<{ label: string; anchor: Point; items: MenuEntry[] } | null>(null);

  const menuOn: MenuOpener = (label, entries) => {
    function show(event: MouseEvent | KeyboardEvent, anchor: Point) {
      // A text field keeps the browser's own menu, with Paste.
      if (event.target instanceof HTMLInputElement) return;
      event.preventDefault();
      event.stopPropagation();
      const items = filterMenuByRights(entries(), rights);
      setOpen(items.length > 0 ? { label, anchor, items } : null);
    }
    return {
      onContextMenu: (event) => show(event, { x: event.clientX, y: event.clientY }),
      onKeyDownCapture(event) {
        if (event.key !== 'F10' || !event.shiftKey || event.target !== event.currentTarget) return;
        const { left, top, height } = event.currentTarget.getBoundingClientRect();
        show(event, { x: left + 24, y: top + Math.min(height, 56) });
      },
    };
  };

  return { menuOn, menu: open && <Menu {...open} onClose={() => setOpen(null)} /> };
}
