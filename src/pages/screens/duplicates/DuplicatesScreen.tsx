// Every pair of SOPs that look like one procedure: the queue at the left, the selected pair at the right.

import { PanelLeftClose, PanelLeftOpen } from 'lucide-react';
import { useMemo, useState } from 'react';
import { DEFAULT_THRESHOLD } from '../../../shared/requests/duplicates.ts';
import { useApp } from '../../commands/context.ts';
import { useSearchedFolder } from '../../commands/duplicates.ts';
import {
  type DupSelection,
  emptyQueueLine,
  selectPair,
  settleSelection,
  uncheckedLine,
  visiblePairs,
} from '../../rules/duplicates/queue.ts';
import { recall, remember } from '../../state/page-storage.ts';
import { useStore } from '../../state/store.ts';
import { IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { ErrorLine } from '../../ui/ErrorLine.tsx';
import { walkTabs } from '../../ui/keys.ts';
import { Loading } from '../../ui/Spinner.tsx';
import { ActivityList } from './ActivityList.tsx';
import { DuplicatePairReview } from './DuplicatePairReview.tsx';
import { PairQueue } from './PairQueue.tsx';
import { QueueFilters } from './QueueFilters.tsx';
import { type Report, useReport } from './use-report.ts';
import './DuplicatesScreen.css';

/**
 * The report for the searched folder is narrowed by the filters to the visible pairs, and these
 * feed the queue, its count and the selection. The selection is held here, because clicks in the
 * queue, a document focused in the store and a changed report can each alter it. It decides
 * whether the right side shows a review or a sentence in its place. Folding the list or changing
 * the tab leaves the right side standing.
 */
const QUEUE_KEY = 'ostrel_dups_queue';
const SCANNING = 'Scanning your library for duplicates…';
const TABS = [
  { name: 'review', label: 'To review' },
  { name: 'activity', label: 'Activity' },
] as const;

type Tab = (typeof TABS)[number]['name'];

export default function DuplicatesScreen() {
  const { duplicates, session } = useApp().stores;
  // Empty when nobody is signed in. The name serves as the filter for the user's own SOPs and,
  // turned into null when empty, as the one who decides.
  const me = useStore(session, ({ user }) => user?.display_name || user?.email || '');
  const folderRel = useSearchedFolder();
  const report = useReport(folderRel);
  // Only a stored 'closed' folds the list, so it is open when nothing has been remembered.
  const [isOpen, setOpen] = useState(() => recall(QUEUE_KEY) !== 'closed');
  const [tab, setTab] = useState<Tab>('review');
  const [filters, setFilters] = useState({ threshold: DEFAULT_THRESHOLD, mineOnly: false });
  const { threshold, mineOnly } = filters;
  const { audit } = report;
  // An empty name stands for no filter by person, which is how "mine only" is switched off.
  const pairs = useMemo(
    () => visiblePairs(audit?.pairs ?? [], threshold, mineOnly ? me : ''),
    [audit, threshold, mineOnly, me],
  );

  // The focused document is read once, when the screen opens, and later changes of it are not
  // followed. It names only one SOP: with otherId null the review takes the first fitting
  // candidate, and with key null no row in the queue is marked.
  const [selection, select] = useState((): DupSelection | null => {
    const id = duplicates.get().focusDocId;
    return id === null ? null : { id, otherId: null, seed: null, key: null };
  });
  // The selection is left alone during a scan, when the pairs may be incomplete, and on the
  // activity tab, where the queue is not shown. Otherwise it is settled against the visible pairs.
  // Setting state while rendering makes React render again at once, so settleSelection has to
  // return the very same object when nothing changes, or this would never come to rest.
  const settled = report.scanning || tab !== 'review' ? selection : settleSelection(selection, pairs, threshold);
  if (settled !== selection) select(settled);

  function fold() {
    remember(QUEUE_KEY, isOpen ? 'closed' : 'open');
    setOpen(!isOpen);
  }

  // The last part of the path: 'plant/pumps' gives 'pumps', and the whole library gives null.
  const folderLabel = folderRel ? (folderRel.split('/').at(-1) ?? null) : null;
  // Keeps the queue from being called empty before anything was compared. With three SOPs
  // unchecked and none scanned it is false; with none unchecked it is true even if nothing was
  // scanned.
  const hasLooked = audit?.unchecked === 0 || Boolean(audit?.scanned);
  // The line on unchecked SOPs stands in the queue only beside a selection, since NoSelection
  // shows it otherwise. The review gets the settled selection, not the one this render began with.
  return (
    <section className="dups" aria-label="Duplicates">
      <div className={classes('dups-queue', !isOpen && 'dups-queue-folded')}>
        <QueueHeader isOpen={isOpen} count={pairs.length} onFold={fold} />
        {isOpen && <QueueTabs tab={tab} onChange={setTab} />}
        {isOpen && tab === 'activity' && <ActivityList />}
        {isOpen && tab === 'review' && (
          <>
            <QueueFilters filters={filters} hasName={me !== ''} onChange={setFilters} />
            <PairQueue
              pairs={pairs}
              thumbs={audit?.thumbs ?? {}}
              selectedKey={settled?.key ?? null}
              onSelect={(pair) => select(selectPair(pair, threshold))}
            >
              {report.scanning && <p className="muted">{SCANNING}</p>}
              <ErrorLine error={report.failed ? 'Could not build the duplicate report.' : null} />
              {audit && pairs.length === 0 && hasLooked && !report.scanning && !report.failed && (
                <p className="muted">{emptyQueueLine(audit.pairs.length > 0, mineOnly, threshold, folderLabel)}</p>
              )}
              {audit && audit.unchecked > 0 && settled && <p role="status">{uncheckedLine(audit)}</p>}
            </PairQueue>
          </>
        )}
      </div>
      {settled ? (
        <DuplicatePairReview key={settled.id} selection={settled} folderRel={folderRel} by={me || null} />
      ) : (
        <NoSelection report={report} tab={tab} />
      )}
    </section>
  );
}

function QueueHeader({ isOpen, count, onFold }: { isOpen: boolean; count: number; onFold(): void }) {
  return (
    <header>
      <h1 className={isOpen ? undefined : 'unseen'}>Duplicates</h1>
      {count > 0 && <span className="faint">{isOpen ? `${count} to review` : count}</span>}
      <IconButton
        icon={isOpen ? PanelLeftClose : PanelLeftOpen}
        label={isOpen ? 'Collapse the list' : 'Expand the list'}
        title={isOpen ? 'Collapse' : 'Expand'}
        onClick={onFold}
      />
    </header>
  );
}

function QueueTabs({ tab, onChange }: { tab: Tab; onChange(tab: Tab): void }) {
  return (
    <div className="dups-tabs" role="tablist" aria-label="Duplicate review sections" onKeyDown={walkTabs}>
      {TABS.map(({ name, label }) => (
        <button key={name} type="button" role="tab" aria-selected={name === tab} onClick={() => onChange(name)}>
          {label}
        </button>
      ))}
    </div>
  );
}

/**
 * Unchecked SOPs take precedence over the all-clear, which would claim too much while some are
 * still waiting. Without an audit the review tab shows an empty line.
 */
function NoSelection({ report: { audit, scanning }, tab }: { report: Report; tab: Tab }) {
  const allClear = 'No possible duplicates to review. Ostrel checks every new and changed SOP.';
  const onReview = audit && (uncheckedLine(audit) || allClear);
  return (
    <div className="dups-pane">
      {scanning ? (
        <Loading>{SCANNING}</Loading>
      ) : (
        <p className="dups-say" role="status">
          {tab === 'activity' ? 'Pick a pair in To review to compare it here.' : onReview}
        </p>
      )}
    </div>
  );
}
