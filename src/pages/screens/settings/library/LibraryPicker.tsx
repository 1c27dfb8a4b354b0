// A drop-down list whose entries may carry an id, a note and a tag, and may do something instead of naming something.

import { ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useState } from 'react';
import type { PickerItem } from '../../../rules/settings/library-entries.ts';
import { Chip } from '../../../ui/Badges.tsx';
import { classes } from '../../../ui/classes.ts';
import { Icon } from '../../../ui/Icon.tsx';
import './LibraryPicker.css';

/**
 * Shows the selected item on a button and opens a list of items below it. Focus and keys stay on
 * the button, while the list only marks the entry under the cursor, an index into `items` that
 * arrow keys and mouse movement both set. A click on an entry, or Enter or Space with the cursor
 * on it, goes through `pick`, which closes the list and hands the value to `onPick`. The parent
 * owns the selection, so a pick shows on the button only once a new `selectedId` comes back.
 */
interface LibraryPickerProps {
  ariaLabel: string;
  items: readonly PickerItem[];
  selectedId: string | null | undefined;
  placeholder: string;
  disabled?: boolean;
  onPick(value: string): void;
}

function Entry({ item: { name, idTag, note, tag } }: { item: PickerItem }) {
  return (
    <>
      <span className="picker-name">
        {name} {idTag && <span className="figure faint">{idTag}</span>}
        {note && <span className="faint">{note}</span>}
      </span>
      {tag && <Chip>{tag}</Chip>}
    </>
  );
}

/** The next entry that can be picked; the cursor stays at either end. */
function stepFrom(cursor: number, items: readonly PickerItem[], down: boolean): number {
  // Holds positions in the full list, not in a shortened one: with three items and the middle one
  // disabled this is [0, 2], so down from 0 gives 2 and up from 2 gives 0.
  const enabled = items.flatMap(({ disabled }, at) => (disabled ? [] : [at]));
  // A cursor of -1 means nothing is marked, and then either arrow goes to the first enabled entry,
  // because no position lies below -1.
  const next = down || cursor === -1 ? enabled.find((at) => at > cursor) : enabled.findLast((at) => at < cursor);
  return next ?? cursor;
}

export function LibraryPicker({ ariaLabel, items, selectedId, placeholder, disabled, onPick }: LibraryPickerProps) {
  const id = useId();
  const [isOpen, setOpen] = useState(false);
  const [cursor, setCursor] = useState(-1);
  // An action entry never counts as selected, even if its value equals the id. Without a match
  // this is -1, `selected` is undefined and the button shows the placeholder.
  const selectedAt = items.findIndex(({ action, value }) => !action && value === selectedId);
  const selected = items[selectedAt];
  // Must be built the same way as the id on the option elements, since both the scrolling and
  // `aria-activedescendant` find the entry by it.
  const cursorId = isOpen && cursor !== -1 ? `${id}-${cursor}` : undefined;

  useEffect(() => {
    if (cursorId) document.getElementById(cursorId)?.scrollIntoView({ block: 'nearest' });
  }, [cursorId]);

  function toggle() {
    setCursor(selectedAt);
    setOpen(!isOpen);
  }

  // Clicking a disabled entry or the one already selected closes the list without calling
  // `onPick`.
  function pick({ value, disabled }: PickerItem) {
    setOpen(false);
    if (!disabled && value !== selectedId) onPick(value);
  }

  function onKeyDown(event: KeyboardEvent) {
    const { key } = event;
    // While the list is closed no entry is under the cursor, so Enter and Space fall through to
    // the button's own click, which opens it.
    const [isArrow, underCursor] = [key === 'ArrowDown' || key === 'ArrowUp', isOpen ? items[cursor] : undefined];
    if (isArrow && isOpen) setCursor(stepFrom(cursor, items, key === 'ArrowDown'));
    else if (isArrow || (isOpen && key === 'Escape')) toggle();
    else if (underCursor && (key === 'Enter' || key === ' ')) pick(underCursor);
    else return;
    // Reached only by keys handled above. Without this, Enter on an entry would also click the
    // button and toggle the list, and Escape would go on to handlers further out.
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <div className="picker">
      <button
        type="button"
        role="combobox"
        aria-label={ariaLabel}
        aria-expanded={isOpen}
        aria-controls={id}
        aria-activedescendant={cursorId}
        disabled={disabled || items.length === 0}
        onClick={toggle}
        onKeyDown={onKeyDown}
        onBlur={() => setOpen(false)}
      >
        {selected ? (
          <Entry item={{ ...selected, note: '' }} />
        ) : (
          <span className="picker-name faint">{placeholder}</span>
        )}
        <Icon of={ChevronDown} size={12} className="faint" />
      </button>
      {isOpen && (
        // A press inside the list leaves the focus on the button, which has the keys.
        <div
          id={id}
          role="listbox"
          aria-label={ariaLabel}
          tabIndex={-1}
          onMouseDown={(event) => event.preventDefault()}
        >
          {items.map((item, at) => (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the button has the keys
            <div
              key={item.value}
              id={`${id}-${at}`}
              role="option"
              tabIndex={-1}
              className={classes(item.action && 'picker-action', at === cursor && 'picker-cursor')}
              aria-selected={at === selectedAt}
              aria-disabled={item.disabled}
              onMouseMove={() => item.disabled || setCursor(at)}
              onClick={() => pick(item)}
            >
              <Entry item={item} />
            </div>
          ))}
        </div>
      )}
    </div>
  );
}
