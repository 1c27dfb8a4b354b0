// A floating list of actions, worked by pointer or by arrow keys, Home, End and first letters.

import { Fragment, type KeyboardEvent } from 'react';
import { classes } from './classes.ts';
import { Icon, type IconShape } from './Icon.tsx';
import { type Anchor, Popover } from './Popover.tsx';
import './Menu.css';

export interface MenuAction {
  /**
   * Together with `name`, which takes precedence, this serves as the React key, so no two actions
   * in one menu may share it.
   */
  label: string;
  /** Its name for screen readers, where the label alone says too little. */
  name?: string;
  /** A fainter line below the label. */
  hint?: string;
  /** Stands above this item, for it and those that follow. */
  heading?: { text: string; figure: string };
  icon?: IconShape;
  danger?: boolean;
  onClick(): void;
  /**
   * Lets a check of `separator` tell an action from a separator in the union below.
   */
  separator?: false;
}

/**
 * A separator draws its rule only through the action right after it: two in a row give one rule,
 * and one at the end gives none.
 */
export type MenuItem = MenuAction | { separator: true };

interface MenuProps {
  /** Its name for screen readers. */
  label: string;
  anchor: Anchor;
  items: readonly MenuItem[];
  /** Also called before an item's own `onClick`. */
  onClose(): void;
}

/**
 * `at` is -1 while no row has the focus. With four rows, ArrowDown then gives (-1 + 1) % 4 = 0,
 * the first, and from row 3 it wraps to 0. An empty list gives undefined.
 */
function rowFor(key: string, rows: HTMLElement[], at: number): HTMLElement | undefined {
  if (key === 'ArrowDown') return rows[(at + 1) % rows.length];
  // Both row 0 and no row yield -1, which `at` reads as the last row.
  if (key === 'ArrowUp') return rows.at(Math.max(at, 0) - 1);
  if (key === 'Home') return rows[0];
  if (key === 'End') return rows.at(-1);
  // Named keys such as Enter or Escape are no letters to search for.
  if (key.length > 1) return undefined;
  // The search starts below the current row and then wraps, so pressing a letter again steps
  // through the rows that share it.
  const fromHere = [...rows.slice(at + 1), ...rows];
  return fromHere.find((row) => row.textContent.toLowerCase().startsWith(key.toLowerCase()));
}

export function Menu({ label, anchor, items, onClose }: MenuProps) {
  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    // The focus itself marks the current row, and pointer movement shifts it too, so arrows go on
    // from the row last pointed at.
    const rows = [...event.currentTarget.querySelectorAll<HTMLElement>('[role="menuitem"]')];
    const row = rowFor(
      event.key,
      rows,
      rows.findIndex((other) => other.matches(':focus')),
    );
    // Popover runs this handler before its own, which skips a prevented event; so Tab closes the
    // menu rather than moving among its controls, while Escape still gets through.
    if (row || event.key === 'Tab') event.preventDefault();
    if (event.key === 'Tab') onClose();
    row?.focus();
  }

  function choose(item: MenuAction) {
    // Closing comes first, so where both calls set the same state, the action's update is the one
    // that lasts.
    onClose();
    item.onClick();
  }

  return (
    <Popover
      role="menu"
      className="menu"
      label={label}
      anchor={anchor}
      onClose={onClose}
      onKeyDown={onKeyDown}
      onContextMenu={(event) => event.preventDefault()}
    >
      {items.map((item, index) =>
        item.separator ? null : (
          <Fragment key={item.name ?? item.label}>
            {items[index - 1]?.separator && <hr />}
            {item.heading && (
              <div className="menu-heading" aria-hidden>
                {item.heading.text}
                <span className="figure">{item.heading.figure}</span>
              </div>
            )}
            <button
              type="button"
              role="menuitem"
              aria-description={item.hint}
              className={classes('menu-item', item.danger && 'menu-danger')}
              onClick={() => choose(item)}
              onMouseMove={(event) => event.currentTarget.focus()}
            >
              {item.icon && <Icon of={item.icon} size={15} />}
              <span aria-hidden={item.name !== undefined}>{item.label}</span>
              {item.name && <span className="unseen">{item.name}</span>}
              {item.hint && <small aria-hidden>{item.hint}</small>}
            </button>
          </Fragment>
        ),
      )}
    </Popover>
  );
}
