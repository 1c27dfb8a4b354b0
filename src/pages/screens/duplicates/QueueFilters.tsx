// Where to search, how alike a pair must be, and whose SOPs count.

import { User } from 'lucide-react';
import { DUP_THRESHOLD_FLOOR } from '../../../shared/requests/duplicates.ts';
import { useApp } from '../../commands/context.ts';
import { useSearchedFolder } from '../../commands/duplicates.ts';
import { DUP_THRESHOLD_MOST, similarityPercent } from '../../rules/duplicates/queue.ts';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { Segmented } from '../../ui/Segmented.tsx';
import './QueueFilters.css';

/**
 * The threshold and "mine only" belong to the screen, which filters the pairs it already has, so a
 * change there goes up through onChange as a whole new object. The search scope goes to the
 * duplicates store instead, because it decides which folder is searched.
 */
interface Filters {
  threshold: number;
  mineOnly: boolean;
}

interface QueueFiltersProps {
  filters: Filters;
  hasName: boolean;
  onChange(filters: Filters): void;
}

export function QueueFilters({ filters, hasName, onChange }: QueueFiltersProps) {
  const { duplicates, library } = useApp().stores;
  // The last part of the open folder's path, as 'pumps' from 'plant/pumps'. At the top of the
  // library it is empty, which disables "This folder" and changes its tip.
  const openFolder = useStore(library, ({ libraryRel }) => libraryRel.split('/').at(-1));
  // Taken from the folder that is really searched, not from the stored wish, so the switch shows
  // the whole library whenever no folder applies.
  const scope = useSearchedFolder() ? 'folder' : 'library';
  const folderTip = openFolder
    ? `Only “${openFolder}” and what’s inside it`
    : 'Open a folder to scope the search to it';
  // The slider works in whole percent and the filter in fractions: 85 on the slider becomes 0.85,
  // and similarityPercent turns it back for display. Each control spreads the old filters first,
  // so that changing one keeps the other. setScope is passed on by itself and so has to work
  // without its store as `this`.
  return (
    <div className="dups-filters">
      <span className="muted">Search</span>
      <Segmented
        label="Duplicate search scope"
        value={scope}
        options={[
          { value: 'folder', label: 'This folder', title: folderTip, disabled: !openFolder },
          { value: 'library', label: 'Whole library', title: 'Search across your entire library' },
        ]}
        onChange={duplicates.setScope}
      />
      <div>
        <label className="grow">
          <span className="muted">
            Show matches above <b>{similarityPercent(filters.threshold)}%</b>
          </span>
          <input
            type="range"
            aria-label="Similarity threshold for this page"
            min={similarityPercent(DUP_THRESHOLD_FLOOR)}
            max={similarityPercent(DUP_THRESHOLD_MOST)}
            value={similarityPercent(filters.threshold)}
            onChange={({ target }) => onChange({ ...filters, threshold: target.valueAsNumber / 100 })}
          />
        </label>
        <Button
          icon={User}
          aria-pressed={filters.mineOnly}
          disabled={!hasName}
          title={
            hasName ? 'Show only pairs where you created one of the SOPs' : 'Sign in to filter to the SOPs you created'
          }
          onClick={() => onChange({ ...filters, mineOnly: !filters.mineOnly })}
        >
          Mine only
        </Button>
      </div>
    </div>
  );
}
