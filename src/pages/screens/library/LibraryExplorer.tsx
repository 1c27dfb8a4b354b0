// The library browser: folders on the left; on the right one folder with everything below it.

import { type ReactNode, useMemo, useState } from 'react';
import type { ListingRow, ProcessRow } from '../../../shared/listing.ts';
import type { Favorite } from '../../../shared/requests/shell.ts';
import {
  folderName,
  folderPathLabel,
  LIBRARY_ROOT_REL,
  type MoveSubject,
  processSubject,
  sopSubject,
} from '../../rules/folders.ts';
import { isSopItem, type LibraryItem } from '../../rules/library-items.ts';
import { type LibraryRights, visibleProposals } from '../../rules/rights.ts';
import type { ShownListing } from '../../state/library.ts';
import { classes } from '../../ui/classes.ts';
import { InlineNameField } from '../../ui/InlineNameField.tsx';
import type { LibraryActions } from './actions.ts';
import { EmptyFolder, NoMatches } from './EmptyList.tsx';
import { FolderTree } from './FolderTree.tsx';
import { LibraryItemView, ListHead } from './LibraryItemView.tsx';
import { LibraryTools } from './LibraryTools.tsx';
import { MoveToDialog } from './MoveToDialog.tsx';
import { libraryMenus } from './menus.ts';
import { SelectBar } from './SelectBar.tsx';
import { Favorites, SideColumn } from './SideColumn.tsx';
import { useContextMenu } from './use-context-menu.tsx';
import { useFolderTree } from './use-folder-tree.ts';
import { useMoveDrag } from './use-move-drag.ts';
import { useSelection } from './use-selection.ts';
import { type ShownItems, useShownItems } from './use-shown-items.ts';
import { type ListPlace, type RowSlot, VirtualLibraryView } from './VirtualLibraryView.tsx';

/**
 * Puts the library browser together and links its parts: the shown items, folder tree, selection,
 * drag and context menu come from hooks, and their results are handed to the side column, the
 * tools and the list. The listing comes in as props, and changes go out through actions. Rights
 * mostly show as callbacks that are either passed or undefined. The screen has two modes, browsing
 * and selecting, and what a press, a menu or a drag does to an item depends on which is on.
 */
interface LibraryExplorerProps {
  listing: ShownListing;
  /** The folder on screen; it is in the listing. */
  rel: string;
  favorites: readonly Favorite[];
  rights: LibraryRights;
  /**
   * The search fields are not read in this component; useShownItems receives them with the whole
   * props object.
   */
  query: string;
  includeKeywords: boolean;
  tagSearches: number;
  hydratingId: string | null;
  dupFlaggedIds: ReadonlySet<string>;
  actions: LibraryActions;
}

export function LibraryExplorer(props: LibraryExplorerProps) {
  const { listing, rel, favorites, rights, hydratingId, actions } = props;
  const { tree, rootName } = listing;
  const shown = useShownItems(tree, rel, props, actions.search);
  const folders = useFolderTree(tree, rootName, rel, actions);
  const selection = useSelection(rel);
  // The move dialog is open while this holds a subject. The menus set it through askWhereTo, and
  // closing the dialog sets it back to null.
  const [moving, setMoving] = useState<MoveSubject | null>(null);
  // A drop names its target by the folder's name alone, whereas the dialog below passes the full
  // path label.
  const drag = useMoveDrag(rights.move, (subject, dest) => actions.move(subject, dest, folderName(rootName, dest)));
  const { menu, menuOn } = useContextMenu(rights);
  const menus = libraryMenus({ actions, favorites, beginNaming: folders.beginNaming, askWhereTo: setMoving });
  // Null outside selecting. A selection with nothing ticked is still an object and so truthy,
  // which is why the plain tests below tell the modes apart.
  const { selected } = selection;

  function processHandlers(row: ProcessRow) {
    // A process that is still syncing or cannot be read gets an empty menu and no drag source.
    const isHere = !row.syncing && !row.unreadable;
    // While selecting, processes keep their menu and drag in the cards view only.
    const hasTools = isHere && (!selected || shown.view === 'cards');
    // Opening is blocked by selecting or by an unreadable process, but not by syncing. A false
    // value spread into the object adds nothing, so without tools there are no drag handlers.
    return {
      onPress: selected || row.unreadable ? null : () => actions.openProcess(row),
      ...menuOn(row.title, () => (hasTools ? menus.process(row) : [])),
      ...(hasTools && drag.source(processSubject(row))),
    };
  }

  // Unlike a process, an SOP stays pressable while selecting: the press ticks or unticks it
  // instead of opening it. Menu and drag are off for that time, in every view.
  function sopHandlers(row: ListingRow) {
    return {
      onPress: () => (selected ? selection.toggle(row.id) : actions.openSop(row.id)),
      ...menuOn(row.title, () => (selected ? [] : menus.sop(row))),
      ...(!selected && drag.source(sopSubject(row))),
    };
  }

  // Outside selecting, selected is undefined; while selecting it is true or false, and always
  // false for a process, which cannot be ticked. The duplicate flag is held back during selecting.
  // The slot is spread last, so its props win over others of the same name.
  function drawItem(item: LibraryItem, slot: RowSlot) {
    const sop = isSopItem(item) ? item : null;
    return (
      <LibraryItemView
        item={item}
        view={shown.view}
        rootName={rootName}
        selected={selected ? sop !== null && selected.has(sop.id) : undefined}
        downloading={sop !== null && sop.id === hydratingId}
        flagged={sop !== null && !selected && props.dupFlaggedIds.has(sop.id)}
        proposed={visibleProposals(rights, sop?.proposals).length > 0}
        {...(isSopItem(item) ? sopHandlers(item) : processHandlers(item))}
        {...slot}
      />
    );
  }

  // A new folder is named above the items only for the kind new-above-items; the tree draws the
  // fields of the other kinds it knows. The menu on the items area is empty while filtering or
  // selecting.
  return (
    <div className="library">
      <SideColumn
        rootName={rootName}
        onNewSop={rights.create ? actions.newSop : undefined}
        onNewProcess={actions.newProcess}
      >
        <FolderTree
          folders={folders}
          rootName={rootName}
          currentRel={rel}
          mayCreate={rights.create}
          drag={drag}
          menuOn={(folder) => menuOn(folderName(rootName, folder), () => menus.folder(folder))}
          onShow={actions.showFolder}
        />
        <Favorites
          favorites={favorites}
          rootName={rootName}
          currentRel={rel}
          menuOn={(favorite) => menuOn(favorite.name, () => menus.favorite(favorite.rel))}
          onShow={actions.showFolder}
        />
      </SideColumn>

      <div className={classes('library-main', selected && 'library-selecting')}>
        <LibraryTools
          shown={shown}
          selecting={selected !== null}
          onSelect={rights.remove ? selection.begin : undefined}
        >
          {folders.naming?.kind === 'new-above-items' && (
            <InlineNameField className="library-new-folder" {...folders.fieldFor(folders.naming)} />
          )}
          {selected && (
            <SelectBar
              selected={selected}
              items={shown.items}
              onChange={selection.replace}
              onCancel={selection.end}
              onDone={selection.drop}
              onMerge={rights.restructure ? actions.mergeSops : undefined}
              onDelete={rights.remove ? actions.deleteSops : undefined}
            />
          )}
        </LibraryTools>
        <div
          className="library-items"
          {...menuOn(folderName(rootName, rel), () => (shown.filtering || selected ? [] : menus.list(rel)))}
        >
          <Items
            shown={shown}
            rel={rel}
            label={`Documents in ${folderName(rootName, rel)}`}
            selecting={selected !== null}
            mayCreate={rights.create}
            drawItem={drawItem}
          />
        </div>
      </div>

      {menu}
      {moving && (
        <MoveToDialog
          subject={moving}
          listing={listing}
          onCreateFolder={actions.createFolder}
          onClose={() => setMoving(null)}
          onConfirm={(dest) => actions.move(moving, dest, folderPathLabel(rootName, dest))}
        />
      )}
    </div>
  );
}

/**
 * The list becomes text, so two places for the same folder, sort and filters have equal keys even
 * if the objects differ. Each call starts again at item 0, so the result must be memoized to keep
 * a position.
 */
const newPlace = (...list: unknown[]): ListPlace => ({ listKey: JSON.stringify(list), firstInView: 0 });

interface ItemsProps {
  shown: ShownItems;
  rel: string;
  label: string;
  selecting: boolean;
  mayCreate: boolean;
  drawItem(item: LibraryItem, slot: RowSlot): ReactNode;
}

function Items({ shown, rel, label, selecting, mayCreate, drawItem }: ItemsProps) {
  const { items, view, sort, filters, filtering } = shown;
  // Whoever ends a search finds the list where they left it.
  const browsed = useMemo(() => newPlace(rel, sort), [rel, sort]);
  // A change of filters makes a new place, so each search starts at the top. The filters are not
  // among the dependencies of browsed, which therefore stays the same object throughout a search.
  const searched = useMemo(() => newPlace(rel, sort, filters), [rel, sort, filters]);
  // Must come after both memos, since React needs the same hooks in the same order on each render.
  if (items.length === 0) {
    // No items while filtering means the search found nothing; otherwise the folder itself is
    // empty.
    if (filtering) return <NoMatches type={filters.type} />;
    return <EmptyFolder isRoot={rel === LIBRARY_ROOT_REL} mayCreate={mayCreate} />;
  }
  // The column head belongs to the list view alone. Switching between the two places changes the
  // key and the position together.
  return (
    <>
      {view === 'list' && <ListHead selecting={selecting} />}
      <VirtualLibraryView
        place={filtering ? searched : browsed}
        label={label}
        view={view}
        items={items}
        selecting={selecting}
        drawItem={drawItem}
      />
    </>
  );
}
