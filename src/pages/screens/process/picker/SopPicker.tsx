// A searchable list of the library's SOPs, as folders or as cards. What a pick does is the caller's.

import { LayoutGrid, ListTree, Search, X } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import type { LibrarySort } from '../../../rules/library-items.ts';
import { buildPickerTree, cardLines, treeLines } from '../../../rules/process/picker-lines.ts';
import type { ShownListing } from '../../../state/library.ts';
import { recall, remember } from '../../../state/page-storage.ts';
import { IconButton } from '../../../ui/Button.tsx';
import { Field } from '../../../ui/Field.tsx';
import { Segmented } from '../../../ui/Segmented.tsx';
import { Select } from '../../../ui/Select.tsx';
import { SORTS } from '../../library/LibraryTools.tsx';
import { PickerList, type PickerUse } from './PickerList.tsx';
import './SopPicker.css';

/**
 * The chosen view is kept in page storage under this key, so it outlasts the picker. Search text,
 * sort and folder toggles are plain state and start afresh each time the picker mounts.
 */
const VIEW_KEY = 'ostrel_process_picker_view';
const VIEWS = [
  { value: 'tree', label: 'Folders', icon: ListTree },
  { value: 'cards', label: 'Cards', icon: LayoutGrid },
] as const;

/**
 * Derived from the options above, so the type and the switch can't drift apart: here it is 'tree'
 * | 'cards'.
 */
type View = (typeof VIEWS)[number]['value'];

export function SopPicker({ listing, ...use }: PickerUse & { listing: ShownListing | null }) {
  // Read once, on mount. Anything stored other than 'cards', or nothing at all, gives folders.
  const [view, setView] = useState<View>(() => (recall(VIEW_KEY) === 'cards' ? 'cards' : 'tree'));
  const [query, setQuery] = useState('');
  const [sort, setSort] = useState<LibrarySort>('newest');
  // Holds the folders flipped away from their starting state, not the open ones; treeLines below
  // combines the two.
  const [toggledKeys, setToggledKeys] = useState<ReadonlySet<string>>(new Set());
  const searchField = useRef<HTMLInputElement>(null);
  // Blanks alone don't count as a search, so folders keep their own state and the empty message
  // stays the general one.
  const searching = query.trim() !== '';
  const tree = listing?.tree;

  const lines = useMemo(() => {
    if (!tree) return [];
    if (view === 'cards') return cardLines(tree, query, sort);
    const nodes = buildPickerTree(tree, query, sort);
    // With nothing beside it, a folder that stands closed only hides the SOPs.
    const [only, another] = nodes;
    const beginsOpen = (key: string) => !another && key === only?.key;
    // A lone top folder starts open: true !== false is open, and after one click true !== true is
    // closed. Beside a second node it starts closed, and a click opens it. A search opens every
    // folder without touching toggledKeys, so the earlier state returns once the field is cleared.
    return treeLines(nodes, (key) => searching || beginsOpen(key) !== toggledKeys.has(key));
  }, [tree, view, query, sort, searching, toggledKeys]);

  function chooseView(chosen: View) {
    setView(chosen);
    remember(VIEW_KEY, chosen);
  }

  // The clear button is drawn only while there is a query, so it vanishes with its own click.
  // Without the focus call the keyboard would be left nowhere.
  function clear() {
    setQuery('');
    searchField.current?.focus();
  }

  // The list's key joins view, query and sort, so changing one of them mounts a new PickerList,
  // while toggling a folder keeps the mounted one. Each toggle makes a new Set, which is what lets
  // the memo above run again.
  return (
    <>
      <div className="picker-tools">
        <Field
          ref={searchField}
          className="grow"
          icon={Search}
          label="Search SOPs by title"
          hideLabel
          placeholder="Search SOPs…"
          autoFocus
          spellCheck={false}
          value={query}
          onChange={setQuery}
          after={query && <IconButton size="small" icon={X} label="Clear search" onClick={clear} />}
        />
        <div>
          <span className="faint">Sort by:</span>
          <Select<LibrarySort> look="bare" label="Sort by" options={SORTS} value={sort} onChange={setSort} />
          <span className="grow" />
          <Segmented label="View as folders or cards" options={VIEWS} value={view} onChange={chooseView} />
        </div>
      </div>
      {lines.length === 0 ? (
        <p className="picker-empty muted" role="status">
          {searching ? 'No SOP titles match that search.' : 'There are no SOPs in this library yet.'}
        </p>
      ) : (
        <PickerList
          key={JSON.stringify([view, query, sort])}
          lines={lines}
          searching={searching}
          {...use}
          asCards={view === 'cards'}
          rootLabel={listing?.rootName || 'All SOPs'}
          onToggle={(key) => setToggledKeys(toggledKeys.symmetricDifference(new Set([key])))}
        />
      )}
    </>
  );
}
