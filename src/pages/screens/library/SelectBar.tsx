// The toolbar of select mode.

import { useEffect, useRef, useState } from 'react';
import { isSopItem, type LibraryItem } from '../../rules/library-items.ts';
import { Button } from '../../ui/Button.tsx';

interface SelectBarProps {
  selected: ReadonlySet<string>;
  /** The items on screen; "Select all" takes their SOPs. */
  items: LibraryItem[];
  onChange(selected: ReadonlySet<string>): void;
  onCancel(): void;
  /** What was chosen meanwhile stays chosen; without such, `ends` ends select mode. */
  onDone(ids: string[], ends: boolean): void;
  onMerge: ((ids: string[]) => Promise<boolean>) | undefined;
  /** Answers false when the user backed out. */
  onDelete: ((ids: string[]) => Promise<boolean>) | undefined;
}

export function SelectBar({ selected, items, onChange, onCancel, onDone, onMerge, onDelete }: SelectBarProps) {
  const selectable = items.filter(isSopItem).map(({ id }) => id);
  const hasAll = selectable.length > 0 && selectable.every((id) => selected.has(id));

  const [isRunning, setRunning] = useState(false);
  async function run(work: (ids: string[]) => Promise<boolean>, ends = false) {
    const ids = [...selected];
    setRunning(true);
    if (await work(ids).finally(() => setRunning(false))) onDone(ids, ends);
  }

  // The Select button, which had the focus, has just gone.
  const first = useRef<HTMLButtonElement>(null);
  useEffect(() => first.current?.focus(), []);

  return (
    <div className="library-select-bar" role="toolbar" aria-label="Selection">
      <b role="status">{selected.size} selected</b>
      <Button ref={first} kind="link" onClick={() => onChange(new Set(hasAll ? [] : selectable))}>
        {hasAll ? 'Deselect all' : 'Select all'}
      </Button>
      <span className="grow" />
      <Button onClick={onCancel}>Cancel</Button>
      {onMerge && (
        <Button
          title="Combine two SOPs into one version timeline"
          disabled={selected.size !== 2}
          busy={isRunning && 'Merge'}
          onClick={() => run(onMerge)}
        >
          Merge
        </Button>
      )}
      {onDelete && (
        <Button
          kind="danger"
          disabled={selected.size === 0}
          busy={isRunning && `Delete (${selected.size})`}
          onClick={() => run(onDelete, true)}
        >
          Delete ({selected.size})
        </Button>
      )}
    </div>
  );
}
