// The picker's lines, of which only those in view exist. The whole is one stop for Tab, and the arrows move in it.

import { ChevronRight, Folder, FolderOpen } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react';
import type { ListingRow } from '../../../../shared/listing.ts';
import { shortLocalDate } from '../../../rules/dates.ts';
import { folderPathLabel } from '../../../rules/folders.ts';
import type { PickerLine, PickerNode } from '../../../rules/process/picker-lines.ts';
import { BlurredText } from '../../../sheet/BlurredText.tsx';
import { classes } from '../../../ui/classes.ts';
import { Icon } from '../../../ui/Icon.tsx';
import { useVirtualRows } from '../../../ui/use-virtual-rows.ts';
import { indexAfterKey } from '../../library/grid-keys.ts';
import { versionOf } from '../../library/item-texts.ts';

/**
 * Draws the library's folders and SOPs from one flat array of lines, where a line with a `row` is
 * an SOP and one without is a folder. Two positions are kept apart: the cursor, local to this
 * list, says which line the keys act on, while `selectedId` comes from the parent and marks the
 * chosen SOP. Keys are heard once on the tree and clicks on each line, and both end in `press`,
 * which selects an SOP or toggles a folder. The parent then passes in new props, and the list is
 * drawn from those.
 */
const HEIGHT = Object.freeze({ folder: 32, row: 50, card: 102 });
/**
 * Each level moves a line this far to the right, so depth 2 gives 36 pixels.
 */
const INDENT = 18;

export interface PickerUse {
  selectedId: string | null;
  onSelect(row: ListingRow): void;
  /** The control at the end of a row or card. */
  itemAction(row: ListingRow, tabIndex: number): ReactNode;
}

interface PickerListProps extends PickerUse {
  lines: PickerLine[];
  asCards: boolean;
  /** Every folder is open then, and stays so. */
  searching: boolean;
  rootLabel: string;
  onToggle(folderKey: string): void;
}

export function PickerList(props: PickerListProps) {
  const { lines, asCards, searching, rootLabel, selectedId, onSelect, itemAction, onToggle } = props;
  const scroller = useRef<HTMLDivElement>(null);
  const [wanted, setCursor] = useState(0);
  const count = lines.length;
  // The lines can become fewer while the cursor stands far down: a wanted 30 among 5 lines gives
  // 4. The wished place is kept, so it counts again if the list grows back. An empty list gives
  // -1, for which no line is found.
  const cursor = Math.min(wanted, count - 1);
  // Must be made anew when the lines or the form change, as the same index may then be a folder of
  // 32, a row of 50 or a card of 102.
  const heightOf = useCallback(
    (index: number) => (lines[index]?.row ? HEIGHT[asCards ? 'card' : 'row'] : HEIGHT.folder),
    [lines, asCards],
  );
  const { list, height, rows } = useVirtualRows<HTMLDivElement>({ scroller, count, heightOf, pinned: cursor });

  // The focus follows the cursor only if it is already in the list, so someone typing elsewhere is
  // not interrupted. A focused button inside the cursor's line keeps it.
  useLayoutEffect(() => {
    const line = list.current?.querySelector<HTMLElement>(`[data-line="${cursor}"]`);
    if (list.current?.contains(document.activeElement) && !line?.contains(document.activeElement)) line?.focus();
  }, [list, cursor]);

  function press(line: PickerLine | undefined) {
    // A folder does not react during a search.
    if (line?.row) onSelect(line.row);
    else if (line && !searching) onToggle(line.node.key);
  }

  function onKeyDown(event: KeyboardEvent) {
    const at = lines[cursor];
    // On a folder, Left folds an open one and Right unfolds a closed one. In the other two cases
    // the arrow is no press.
    const folds = at && !at.row && event.key === (at.open ? 'ArrowLeft' : 'ArrowRight');
    const next = indexAfterKey(event.key, cursor, { count, columns: 1, rowsPerPage: 8 });
    // Enter and Space on a button within the line are left to that button, which would otherwise
    // act together with the line.
    const presses = folds || (['Enter', ' '].includes(event.key) && !(event.target instanceof HTMLButtonElement));
    if (next === null && !presses) return;
    event.preventDefault();
    // A press goes before a move, so an arrow that folds a folder does not also shift the cursor.
    if (presses || next === null) press(at);
    else setCursor(next);
  }

  function drawLine({ index, top }: { index: number; top: number }) {
    const line = lines[index];
    if (!line) return null;
    const { row, depth } = line;
    // Just the cursor's line can be reached by Tab. The same number goes to `itemAction`, so that
    // the control at its end is reachable along with it.
    const tabIndex = index === cursor ? 0 : -1;
    const Sop = asCards ? PickerCard : PickerRow;
    // An SOP tells assistive technology whether it is selected, a folder whether it is open.
    const said = row ? { 'aria-selected': row.id === selectedId } : { 'aria-expanded': line.open };
    return (
      // biome-ignore lint/a11y/useKeyWithClickEvents: the tree hears the keys
      <div
        key={line.key}
        role="treeitem"
        aria-level={depth + 1}
        className={classes(
          'picker-line',
          row ? `picker-${asCards ? 'card' : 'row'}` : 'picker-folder',
          row?.syncing && 'picker-away',
        )}
        style={{ top, marginLeft: depth * INDENT }}
        data-line={index}
        tabIndex={tabIndex}
        onFocus={() => setCursor(index)}
        onClick={({ target }) => target instanceof Element && !target.closest('button') && press(line)}
        {...said}
      >
        {row ? (
          <Sop row={row} rootLabel={rootLabel} action={itemAction(row, tabIndex)} />
        ) : (
          <PickerFolder node={line.node} open={line.open} searching={searching} rootLabel={rootLabel} />
        )}
      </div>
    );
  }

  return (
    <div className="picker-list" ref={scroller} role="tree" aria-label="SOPs in the library" onKeyDown={onKeyDown}>
      <div ref={list} style={{ height }}>
        {rows.map(drawLine)}
      </div>
    </div>
  );
}

/**
 * A node whose name is null or undefined holds the SOPs outside any folder and is shown under the
 * root's label.
 */
function PickerFolder(props: { node: PickerNode; open: boolean; searching: boolean; rootLabel: string }) {
  const { node, open, searching, rootLabel } = props;
  return (
    <>
      <Icon of={ChevronRight} size={12} className="picker-chevron" />
      <Icon of={open ? FolderOpen : Folder} size={14} />
      <span className="grow cut">{node.name ?? `${rootLabel} (not in a folder)`}</span>
      <span className="process-small">{searching ? `${node.found} found` : node.found}</span>
    </>
  );
}

interface SopProps {
  row: ListingRow;
  rootLabel: string;
  action: ReactNode;
}

/**
 * An SOP without an update date shows its creation date instead. If no day comes out, the empty
 * result is returned as it is, and the callers' filter drops it with its separator.
 */
function updatedText({ updated_at, created_at }: ListingRow): string {
  const day = shortLocalDate(updated_at || created_at);
  return day && `Updated ${day}`;
}

function Title({ row }: { row: ListingRow }) {
  return (
    <b className="cut">
      <BlurredText text={row.title || 'Untitled SOP'} />
    </b>
  );
}

function PickerRow({ row, action }: SopProps) {
  const facts = [`v${versionOf(row)}`, row.author.trim(), updatedText(row)].filter(Boolean).join(' · ');
  return (
    <>
      <div className="grow">
        <Title row={row} />
        <p className="process-small cut">
          {row.syncing ? 'In your cloud storage. It downloads when you open it.' : facts}
        </p>
      </div>
      {action}
    </>
  );
}

function PickerCard({ row, rootLabel, action }: SopProps) {
  // A missing author becomes a dash here, where PickerRow leaves the part out.
  const facts = [row.author.trim() || '—', updatedText(row)].filter(Boolean).join(' · ');
  return (
    <>
      <p className="process-small">
        {row.syncing ? 'In cloud' : <span className="figure">v{versionOf(row)}</span>}
        <Icon of={Folder} size={14} />
        <span className="cut">{folderPathLabel(rootLabel, row.folder)}</span>
      </p>
      <Title row={row} />
      <p className="process-small">
        <span className="grow cut">{row.syncing ? 'Downloads when you open it.' : facts}</span>
        {action}
      </p>
    </>
  );
}
