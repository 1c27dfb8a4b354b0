// The lines above the items: search and sort, the filters and the view, and what the filters have left.

import { LayoutGrid, Rows3, Search } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { counted } from '../../../shared/counted.ts';
import { NO_FILTERS } from '../../rules/library-items.ts';
import { Button } from '../../ui/Button.tsx';
import { Checkbox } from '../../ui/Checkbox.tsx';
import { Field } from '../../ui/Field.tsx';
import { Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import { Select } from '../../ui/Select.tsx';
import { DateFilter } from './DateFilter.tsx';
import type { ShownItems } from './use-shown-items.ts';

/**
 * `as const` keeps the values as literal types, so a value that `setSort` doesn't know is caught
 * when compiling. The same goes for the two lists below.
 */
export const SORTS = [
  { value: 'newest', label: 'Last modified' },
  { value: 'alphabetical', label: 'Name (A–Z)' },
] as const;
/**
 * The value 'processes' is also tested by LibraryTools, which then explains what a process is.
 */
const TYPES = [
  { value: 'both', label: 'Both' },
  { value: 'sops', label: 'SOPs' },
  { value: 'processes', label: 'Processes' },
] as const;
const VIEWS = [
  { value: 'cards', label: 'Card view', icon: LayoutGrid },
  { value: 'list', label: 'List view', icon: Rows3 },
] as const;

interface LibraryToolsProps {
  shown: ShownItems;
  selecting: boolean;
  /**
   * Undefined where selecting isn't offered; the Select button is then left out.
   */
  onSelect: (() => void) | undefined;
  /** Further lines. */
  children: ReactNode;
}

/**
 * Holds no state of its own for search, sort, filters or view: it all lives in `shown`, and the
 * controls write back through its setters. `setFilters` takes just the fields that change, so
 * typing a query leaves the other filters alone.
 */
export function LibraryTools({ shown, selecting, onSelect, children }: LibraryToolsProps) {
  const { filters, setFilters } = shown;
  const searchField = useRef<HTMLInputElement>(null);
  // Serves as the hidden label and, with an ellipsis, as the placeholder, so both follow the
  // Keywords box.
  const searchLabel = filters.includeKeywords ? 'Search titles and keywords' : 'Search titles';

  // The toolbar of select mode takes the focus with it when it goes.
  const selectButton = useRef<HTMLButtonElement>(null);
  // Remembers `selecting` from the last run of the effect. On mount it is false, so nothing takes
  // the focus; entering select mode sets it to true; on leaving it is still true, and that is the
  // one moment when the focus may move.
  const wasSelecting = useRef(false);
  useLayoutEffect(() => {
    // The browser falls back to the body when the focused element is removed. Any other active
    // element means the user has moved on, and the focus stays there. The button may be missing,
    // for instance when no items are left, hence the `?.`.
    if (wasSelecting.current && document.activeElement === document.body) selectButton.current?.focus();
    wasSelecting.current = selecting;
  }, [selecting]);

  // The "Clear all" button goes away together with the filters, so the focus is moved to the
  // search field, which is always there.
  function clearAll() {
    setFilters(NO_FILTERS);
    searchField.current?.focus();
  }

  // The filters hide only when the scope itself is empty, not when they have left nothing;
  // otherwise they couldn't be undone. Select does need at least one item on screen. The count
  // stays for zero results too, and its status role lets a screen reader announce each change.
  return (
    <div className="library-tools">
      <div>
        <Field
          ref={searchField}
          type="search"
          className="library-search"
          icon={Search}
          label={searchLabel}
          hideLabel
          placeholder={`${searchLabel}…`}
          spellCheck={false}
          value={filters.query}
          onChange={(query) => setFilters({ query })}
        />
        <Checkbox
          className="muted"
          label="Keywords"
          title="Also match each guide's keywords"
          checked={filters.includeKeywords}
          onChange={(includeKeywords) => setFilters({ includeKeywords })}
        />
        <div className="library-tools-end">
          <span className="faint">Sort by:</span>
          <Select look="bare" label="Sort by" options={SORTS} value={shown.sort} onChange={shown.setSort} />
        </div>
      </div>
      <div>
        {!shown.scopeIsEmpty && <Filters shown={shown} />}
        <div className="library-tools-end">
          {onSelect && !selecting && shown.items.length > 0 && (
            <Button ref={selectButton} kind="quiet" title="Select documents" onClick={onSelect}>
              Select
            </Button>
          )}
          <Segmented label="View as cards or list" options={VIEWS} value={shown.view} onChange={shown.setView} />
        </div>
      </div>
      {filters.type === 'processes' && (
        <div className="muted">
          <Icon of={ProcessIcon} className="library-process" />
          An SOP shows how to do one thing. A Process strings SOPs together in order.
        </div>
      )}
      {shown.filtering && (
        <div>
          <span className="muted" role="status">
            {counted(shown.items.length, 'result')}
          </span>
          <Button kind="link" onClick={clearAll}>
            Clear all
          </Button>
        </div>
      )}
      {children}
    </div>
  );
}

/**
 * The filters for type, creator and date. They change the same `filters` object as the search
 * field, each through its own fields.
 */
function Filters({ shown: { filters, setFilters, authors } }: { shown: ShownItems }) {
  // A creator chosen in another folder still filters here, so the control must be able to show the name.
  const creators = [...new Set(['', ...authors, filters.creator])];
  // The empty string stands for "no creator chosen" and is labelled "Creator". With authors A and
  // B and the chosen creator C the options are '', A, B and C; with nothing chosen the set drops
  // the second ''. If '' is all that remains, there is nothing to choose and the control is left
  // out.
  return (
    <>
      <Segmented
        label="Show SOPs, Processes, or both"
        options={TYPES}
        value={filters.type}
        onChange={(type) => setFilters({ type })}
      />
      {creators.length > 1 && (
        <Select
          label="Filter by creator"
          look={filters.creator ? 'set' : 'soft'}
          options={creators.map((value) => ({ value, label: value || 'Creator' }))}
          value={filters.creator}
          onChange={(creator) => setFilters({ creator })}
        />
      )}
      <DateFilter range={filters} onChange={setFilters} />
    </>
  );
}
