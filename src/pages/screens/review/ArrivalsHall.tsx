// Review: a card for everything that waits, shown over the library.

import { Inbox, Search, TriangleAlert } from 'lucide-react';
import { useEffect, useMemo } from 'react';
import { useApp } from '../../commands/context.ts';
import { approveAll } from '../../commands/review/decide.ts';
import { groupSelected } from '../../commands/review/grouping.ts';
import { reloadReview } from '../../commands/review/hall.ts';
import { searchArrivals } from '../../rules/review/cards.ts';
import { arrivalsHeading, arrivalsSharedNote, NOTHING_WAITS } from '../../rules/review/wording.ts';
import { useStore } from '../../state/store.ts';
import { Banner } from '../../ui/Banner.tsx';
import { Button } from '../../ui/Button.tsx';
import { Field } from '../../ui/Field.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { VideoDrop } from '../library/VideoDrop.tsx';
import { ArrivalCard } from './ArrivalCard.tsx';
import { ProcessDraftCard } from './ProcessDraftCard.tsx';
import { useArrivalCaps } from './use-caps.ts';
import './ArrivalsHall.css';

/**
 * The search field needs more than this many items: 8 show none, 9 show it. Processes are not
 * counted.
 */
const SEARCH_ABOVE = 8;
/**
 * Milliseconds that a new card stays highlighted while the hall is uncovered.
 */
const HIGHLIGHT_MS = 2600;

/** The highlight's time runs only while its card can be seen. */
function useFadingHighlight(covered: boolean): void {
  // Works together with `Card`, which marks and scrolls to the card whose id equals `fresh`;
  // clearing `fresh` here ends the mark.
  const { stores, clock } = useApp();
  // Gives the fresh id only once an item or process with that id is listed. An id set before its
  // card has arrived gives null, so its time does not start running unseen.
  const shown = useStore(stores.review, ({ fresh, items, processes }) =>
    [...items, ...processes].some(({ id }) => id === fresh) ? fresh : null,
  );
  // What `clock.after` returns becomes the effect's cleanup. Covering the hall or a change of
  // fresh card therefore ends this run, and the next run waits the full 2600 ms again, not the
  // remainder.
  useEffect(() => {
    if (shown && !covered) return clock.after(HIGHLIGHT_MS, () => stores.review.setFresh(null));
  }, [stores, clock, shown, covered]);
}

/**
 * Draws in order the error, the heading with search and approval, the bar for picked SOPs, the
 * groups, the SOPs on their own, and the empty message. An error does not hide cards that are
 * already listed.
 */
export default function ArrivalsHall({ covered }: { covered: boolean }) {
  const app = useApp();
  const { review } = app.stores;
  const { items, processes, scope, listed, error, search: typed, selection, busy } = useStore(review);
  const caps = useArrivalCaps();
  // Counts the items before the search, not the matches. If matches were counted, typing a word
  // that leaves two cards would take away the field being typed in.
  const canSearch = items.length > SEARCH_ABOVE;
  // Words must not go on hiding cards once their field has gone.
  const search = canSearch ? typed : '';
  // These are the cards on screen and also what the approve-all button hands to `approveAll`. With
  // a search typed, the button therefore passes on only the matches, not everything that waits.
  const shown = useMemo(() => searchArrivals(items, processes, search), [items, processes, search]);
  // Looks at the matches too, so a search that finds nothing disables approve-all. The empty
  // message also needs `listed` and no error; otherwise it would claim that nothing waits before
  // the list is known.
  const isEmpty = shown.groups.length + shown.standalone.length === 0;
  // Ticks are drawn only with `createSop`, so a selection left over after that right is lost must
  // not keep the bar up with no way to untick single cards.
  const isPicking = caps.createSop && selection.length > 0;
  useFadingHighlight(covered);

  const tryAgain = <Button onClick={() => reloadReview(app)}>Try again</Button>;
  return (
    <VideoDrop className="hall" aria-label="Arrivals — waiting for review">
      {error && <Banner icon={TriangleAlert} tone="warn" title={error} actions={tryAgain} />}
      {items.length + processes.length > 0 && (
        <header className="hall-head">
          <div className="grow">
            <h2>{arrivalsHeading(items.length, processes.length)}</h2>
            <p className="muted">{arrivalsSharedNote(scope)}</p>
          </div>
          {canSearch && (
            <Field
              type="search"
              label="Search waiting SOPs"
              hideLabel
              placeholder="Search"
              icon={Search}
              value={search}
              onChange={review.setSearch}
            />
          )}
          {caps.createSop && (
            <Button
              kind="ink"
              disabled={isEmpty}
              busy={busy.has('all') && (caps.land ? 'Approving…' : 'Sending…')}
              onClick={() => approveAll(app, shown, caps)}
            >
              {caps.land ? 'Approve all' : 'Send all for approval'}
            </Button>
          )}
        </header>
      )}
      {isPicking && <PickBar />}
      <div className="hall-cards">
        {shown.groups.map((group) => (
          <ProcessDraftCard key={group.id} group={group} />
        ))}
        {shown.standalone.map((item) => (
          <ArrivalCard key={item.id} item={item} />
        ))}
      </div>
      {isEmpty && listed && !error && <NoCards isSearching={search.trim() !== ''} />}
    </VideoDrop>
  );
}

/**
 * A search of spaces alone counts as no search here, because the caller trims it first.
 */
function NoCards({ isSearching }: { isSearching: boolean }) {
  if (isSearching) return <p className="muted">No SOP waiting here matches that search.</p>;
  return (
    <p className="hall-empty muted">
      <Icon of={Inbox} size={28} />
      {NOTHING_WAITS}
    </p>
  );
}

function PickBar() {
  const app = useApp();
  const { review } = app.stores;
  // The selection and the typed name live in the review store, not in this bar, so ticks on the
  // cards and the bar agree, and removing the bar does not by itself lose the name.
  const { selection, processName, busy } = useStore(review);
  // A process needs two SOPs before the button works. With one ticked, the text beside the name
  // asks for one more; with two or more, it tells the order they will take.
  const isEnough = selection.length >= 2;
  return (
    <section className="hall-pick-bar" aria-label="Selected SOPs">
      <span>
        <b>{selection.length}</b> selected
      </span>
      <Field
        label="Process name"
        hideLabel
        placeholder="Name the process (optional)"
        maxLength={120}
        value={processName}
        onChange={review.setProcessName}
        onKeyDown={({ key }) => key === 'Enter' && groupSelected(app)}
      />
      <span className="grow cut muted">{isEnough ? 'In the order they were made' : 'Select one more to group'}</span>
      <Button kind="quiet" onClick={review.clearSelection}>
        Clear
      </Button>
      <Button disabled={!isEnough || busy.has('group')} onClick={() => groupSelected(app)}>
        Group as process
      </Button>
    </section>
  );
}
