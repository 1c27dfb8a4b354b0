// One SOP or process of the library, as a card or as a row.

import { Check, Cloud, Folder, TriangleAlert } from 'lucide-react';
import { type ComponentProps, type KeyboardEvent, useId } from 'react';
import { counted } from '../../../shared/counted.ts';
import { folderName, folderPathLabel } from '../../rules/folders.ts';
import { isProcessItem, isSopItem, type LibraryItem } from '../../rules/library-items.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import { Chip } from '../../ui/Badges.tsx';
import { classes } from '../../ui/classes.ts';
import { DuplicatesIcon, Icon, ProcessIcon } from '../../ui/Icon.tsx';
import { Spinner } from '../../ui/Spinner.tsx';
import { copyTexts, creatorText, dateText, itemTip, modifiedTip, stepsText, versionOf } from './item-texts.ts';
import type { LibraryView } from './view-preference.ts';
import './LibraryItemView.css';

/**
 * The row shows this text as it stands; the card adds a hint about the preview to it.
 */
const PROPOSED = 'A new version is waiting to be published';

/**
 * What both layouts need to draw an item. LibraryItemView passes the same set to Card or Row, so a
 * fact added here has to be handed on there too.
 */
interface ItemFacts {
  item: LibraryItem;
  /**
   * Read by Row alone, for the folder's name and path; a card shows no folder.
   */
  rootName: string;
  /** Undefined outside select mode. */
  selected: boolean | undefined;
  downloading: boolean;
  proposed: boolean;
  /** It stands in a pair of possible duplicates. */
  flagged: boolean;
}

/**
 * The div props let a caller put its own attributes, such as drag handlers or data attributes, on
 * the element of the item.
 */
interface LibraryItemViewProps extends ItemFacts, ComponentProps<'div'> {
  view: LibraryView;
  /** A click, Enter or Space. Null for an item that does nothing. */
  onPress: (() => void) | null;
}

/**
 * The title alone names an item. The rest is hidden from its name; `${id}-kind`, `${id}-facts` and `${id}-by` are
 * what a screen reader says after it.
 */
type LayoutProps = ItemFacts & { id: string };

/**
 * Draws the shell that is the same in both views (role, classes, tooltip, click and keys) and
 * leaves the inside to Card or Row. The shell is the one control of the item; the ids it refers to
 * in `aria-describedby` are set by the layouts.
 */
export function LibraryItemView(props: LibraryItemViewProps) {
  // Whatever isn't named here ends up in `element`, which is spread last on the div. A caller's
  // `className`, `title` or `onKeyDown` therefore replaces the one set below and isn't merged with
  // it.
  const { item, rootName, selected, downloading, proposed, flagged, view, onPress, ...element } = props;
  const id = useId();
  // The two are different components, so a change of view mounts the inside of the item anew,
  // while the outer div stays.
  const Layout = view === 'cards' ? Card : Row;

  // A div has no key behaviour of its own, so Enter and Space are turned into a press here. Other
  // keys pass through untouched, for handlers further up.
  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    // Without this, Space would scroll the page. It also holds for an item that does nothing and
    // for repeated events.
    event.preventDefault();
    // A key held down sends repeated events; only the first one counts as a press, so an item
    // isn't opened or toggled over and over.
    if (!event.repeat) onPress?.();
  }

  // `aria-selected` is left out altogether when `selected` is undefined, which keeps "not
  // selected" apart from "not in select mode". A card renders no `-kind` element, as its word
  // "Process" stands inside `-facts`; an id without an element adds nothing to the description.
  return (
    <div
      role="option"
      tabIndex={-1}
      className={classes(
        'library-item',
        view === 'cards' ? 'library-card' : 'library-row',
        isProcessItem(item) && 'library-stack',
        item.syncing && 'library-away',
      )}
      title={itemTip(item)}
      aria-describedby={`${id}-kind ${id}-facts ${id}-by`}
      aria-selected={selected}
      aria-disabled={onPress ? undefined : true}
      onClick={onPress ?? undefined}
      onKeyDown={onKeyDown}
      {...element}
    >
      <Layout
        id={id}
        item={item}
        rootName={rootName}
        selected={selected}
        downloading={downloading}
        proposed={proposed}
        flagged={flagged}
      />
    </div>
  );
}

/**
 * The card puts the conflict mark beside the creator, in `-by`, where the row has it in `-facts`.
 * Without a date the separating dot goes as well.
 */
function Card({ id, item, selected, downloading, proposed, flagged }: LayoutProps) {
  // True only for an SOP in select mode, and it also narrows `selected` to a boolean for Tick.
  // Such a card swaps its version for the tick and drops the copy chip; a process can't be ticked
  // and keeps its number of steps.
  const selecting = selected !== undefined && isSopItem(item);
  return (
    <>
      <div className="library-card-top">
        <span className="library-card-facts" id={`${id}-facts`} aria-hidden>
          {isProcessItem(item) && <ProcessWord />}
          {selecting ? <Tick checked={selected} /> : <Extent item={item} />}
          {isSopItem(item) && item.versionCount > 1 && (
            <span title={`${item.versionCount} versions in this SOP history`}>
              {counted(item.versionCount, 'version')}
            </span>
          )}
          {!selecting && <CopyChip item={item} />}
          {proposed && <ProposedChip title={`${PROPOSED} — open the preview to see it`} />}
          {flagged && <DuplicateMark />}
        </span>
        <CloudStatusMark item={item} downloading={downloading} />
      </div>
      <Title item={item} />
      <div className="library-card-by" id={`${id}-by`} aria-hidden>
        <ConflictMark item={item} />
        <span className="cut">{creatorText(item)}</span>
        {dateText(item) && <span title={modifiedTip(item)}>· {dateText(item)}</span>}
      </div>
    </>
  );
}

/**
 * The row has room for what the card leaves out: the folder, and a dash where there is no date.
 * Its direct children must keep the order and number of those in ListHead.
 */
function Row({ id, item, rootName, selected, downloading, proposed, flagged }: LayoutProps) {
  // In select mode the first span is there for a process too, but empty. Without it a process
  // would have one cell fewer than the SOPs and the head.
  return (
    <>
      {selected !== undefined && <span>{isSopItem(item) && <Tick checked={selected} />}</span>}
      <CloudStatusMark item={item} downloading={downloading} />
      <span className="library-row-main">
        <span className="library-row-title">
          {isProcessItem(item) && <ProcessWord id={`${id}-kind`} aria-hidden />}
          <Title item={item} />
          <span className="library-row-marks" id={`${id}-facts`} aria-hidden>
            <ConflictMark item={item} />
            <CopyChip item={item} />
            {proposed && <ProposedChip title={PROPOSED} />}
            {flagged && <DuplicateMark />}
          </span>
        </span>
        <span className="library-row-folder" title={folderPathLabel(rootName, item.folder)} aria-hidden>
          <Icon of={Folder} size={13} />
          <span className="cut">{folderName(rootName, item.folder)}</span>
        </span>
      </span>
      <span className="library-row-facts" id={`${id}-by`} aria-hidden>
        <span className="cut">
          <Extent item={item} />
          {isSopItem(item) && item.versionCount > 1 && (
            <span title={`v${versionOf(item)} · ${item.versionCount} versions`}> · {item.versionCount}</span>
          )}
        </span>
        <span className="cut">{creatorText(item)}</span>
        <span className="cut" title={modifiedTip(item)}>
          {dateText(item) || '—'}
        </span>
      </span>
    </>
  );
}

/**
 * Borrows the `library-row` class and repeats the cells of Row: an empty one for the tick, one for
 * the cloud mark, then the title and the facts. `selecting` must be true exactly when the rows get
 * a defined `selected`, or the cells no longer match.
 */
export function ListHead({ selecting }: { selecting: boolean }) {
  return (
    <div className="library-list-head" aria-hidden>
      <div className="library-row">
        {selecting && <span />}
        <span />
        <span>Title</span>
        <span className="library-row-facts">
          <span>Version</span>
          <span>Creator</span>
          <span>Date</span>
        </span>
      </div>
    </div>
  );
}

/**
 * Used by both layouts and not `aria-hidden`, which is what leaves the title as the name of the
 * item.
 */
function Title({ item }: { item: LibraryItem }) {
  return (
    <span className="library-title" data-drag-image>
      <BlurredText text={item.title} />
    </span>
  );
}

/** An SOP's version, or a process's number of steps. */
function Extent({ item }: { item: LibraryItem }) {
  // The order decides what shows. The process test leaves only SOPs for the lines below, and
  // `syncing` comes before `unreadable`, so an SOP with both reads "In cloud". A version is shown
  // only when neither holds.
  if (isProcessItem(item)) return <span title="SOPs linked in this process">{stepsText(item)}</span>;
  if (item.syncing) return <span title="In your cloud storage — open it to download">In cloud</span>;
  if (item.unreadable) return <span>Unreadable</span>;
  return (
    <span className="figure cut library-version" title={`Current version ${versionOf(item)}`}>
      v{versionOf(item)}
    </span>
  );
}

/**
 * The row passes an id and `aria-hidden`, since the word stands there on its own; in a card the
 * surrounding span already has both.
 */
function ProcessWord(props: ComponentProps<'span'>) {
  return (
    <span className="library-process" {...props}>
      <Icon of={ProcessIcon} size={14} />
      Process
    </span>
  );
}

/** Only a picture of a check box: the whole item is the control. */
function Tick({ checked }: { checked: boolean }) {
  // The span stays when nothing is checked, so that there is still an empty box to see.
  return <span className="library-tick">{checked && <Icon of={Check} size={11} stroke={2} />}</span>;
}

function CopyChip({ item }: { item: LibraryItem }) {
  // `copyTexts` is asked only about an item that has `copy` set.
  if (!item.copy) return null;
  const { text, tip } = copyTexts(item);
  return (
    <Chip title={tip}>
      <span className="cut">{text}</span>
    </Chip>
  );
}

function ProposedChip({ title }: { title: string }) {
  return (
    <Chip tone="marker" title={title}>
      Proposed
    </Chip>
  );
}

/**
 * The icon has no text, so the label carries its meaning into the description that `-facts` gives
 * the item.
 */
function DuplicateMark() {
  return (
    <span
      className="library-duplicate"
      role="img"
      aria-label="Possible duplicate, open to review"
      title="Possible duplicate — open to review"
    >
      <Icon of={DuplicatesIcon} size={14} />
    </span>
  );
}

function ConflictMark({ item }: { item: LibraryItem }) {
  // The process test comes first, so `idConflict` is read from SOPs only.
  if (isProcessItem(item) || !item.idConflict) return null;
  return (
    <span className="library-conflict" role="img" aria-label="Duplicate identity">
      <Icon of={TriangleAlert} size={14} />
    </span>
  );
}

function CloudStatusMark({ item, downloading }: Pick<ItemFacts, 'item' | 'downloading'>) {
  // What the mark shows while nothing is being fetched. `downloading` wins over it: an item that
  // is still `syncing` shows the cloud at first, then the spinner, and the downloaded mark once
  // `syncing` is off. The span around it is always rendered and keeps its place in the row.
  const resting = item.syncing ? <Icon of={Cloud} size={14} /> : <i title="Downloaded" />;
  return (
    <span className="library-cloud" aria-hidden>
      {downloading ? <Spinner /> : resting}
    </span>
  );
}
