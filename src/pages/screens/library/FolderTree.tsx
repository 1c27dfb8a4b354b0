// The tree of folders. It is one stop for Tab; inside it the arrow keys walk, open and close, and Enter goes there.

import { ChevronRight, Folder, Plus } from 'lucide-react';
import { Fragment, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { counted } from '../../../shared/counted.ts';
import { folderName, folderSubject, folderTrail, LIBRARY_ROOT_REL, parentFolderRel } from '../../rules/folders.ts';
import { IconButton } from '../../ui/Button.tsx';
import { classes } from '../../ui/classes.ts';
import { Icon } from '../../ui/Icon.tsx';
import { InlineNameField } from '../../ui/InlineNameField.tsx';
import { indexAfterKey } from './grid-keys.ts';
import type { MenuOpener } from './use-context-menu.tsx';
import type { FolderTreeState, Naming } from './use-folder-tree.ts';
import type { MoveDrag } from './use-move-drag.ts';

/**
 * Draws the folders as a flat run of rows, worked out from the nested tree state on each render.
 * Two places are kept apart: currentRel is the folder on screen, while the cursor is the row that
 * Tab reaches. Keys are heard once, on the tree, and mostly just move the DOM focus; the focused
 * row then reports itself through setCursor, and the next render gives it the tab stop. Name
 * fields for renaming or adding a folder take their place among the rows while naming is set.
 */
interface FolderTreeProps {
  folders: FolderTreeState;
  rootName: string;
  currentRel: string;
  mayCreate: boolean;
  drag: MoveDrag;
  menuOn(rel: string): ReturnType<MenuOpener>;
  onShow(rel: string): void;
}

/**
 * A trail of one entry is depth 0, and a trail of three is depth 2.
 */
const depthOf = (rel: string) => folderTrail(rel).length - 1;
/**
 * In pixels: depth 2 gives 8 + 14 × 2 = 36.
 */
const indent = (depth: number) => ({ paddingLeft: 8 + 14 * depth });

/** The folder and, where they stand open, those below it, in the order of their rows. */
function rowsFrom(rel: string, folders: FolderTreeState): string[] {
  // The root counts as open whatever the expanded set holds, so its children always have rows.
  const isOpen = rel === LIBRARY_ROOT_REL || folders.expanded.has(rel);
  // A closed folder and one without an entry in children both yield no rows below.
  const below = (isOpen && folders.children.get(rel)) || [];
  return [rel, ...below.flatMap(({ path }) => rowsFrom(path, folders))];
}

export function FolderTree(props: FolderTreeProps) {
  const { folders, currentRel, mayCreate, menuOn, onShow } = props;
  const { naming } = folders;
  const tree = useRef<HTMLDivElement>(null);
  const rows = rowsFrom(LIBRARY_ROOT_REL, folders);
  // The stored cursor can lie in a folder that has since been closed or removed. The last entry of
  // its trail that still has a row then stands in: with the cursor at a/b/c and a closed, that is
  // a. This keeps one row reachable by Tab.
  const cursor = folderTrail(folders.cursor).findLast((rel) => rows.includes(rel)) ?? LIBRARY_ROOT_REL;
  // Left out or undefined, rel means the cursor's own row. The path is escaped because a quote or
  // backslash in it would break the selector. A row that is being renamed has no data-rel, so
  // nothing is focused then.
  const focusRow = (rel = cursor) =>
    tree.current?.querySelector<HTMLElement>(`[data-rel="${CSS.escape(rel)}"]`)?.focus();

  // A name field or a row that goes away takes the focus with it; the row of the cursor gets it back.
  const before = useRef({ naming, cursor });
  // Has no dependency list, because each render must be compared with the one before.
  useLayoutEffect(() => {
    const hasGone = !naming && (before.current.naming || !rows.includes(before.current.cursor));
    before.current = { naming, cursor };
    // When a focused element is removed, the focus falls back to the body. Testing for that leaves
    // the focus alone if the user has already moved it elsewhere.
    if (hasGone && document.activeElement === document.body) focusRow();
  });

  function onKeyDown(event: KeyboardEvent) {
    const at = rows.indexOf(cursor);
    // The root is left out because it cannot be closed.
    const canOpen = cursor !== LIBRARY_ROOT_REL && folders.children.has(cursor);
    const isOpen = folders.expanded.has(cursor);
    // The tree is treated as a grid of one column; null means the key moves nowhere.
    const next = indexAfterKey(event.key, at, { count: rows.length, columns: 1, rowsPerPage: 10 });
    // The branches depend on their order. Left closes an open folder and otherwise goes to the
    // parent; Right opens a closed one and otherwise goes to its first child, or stays put if
    // there is none. Both come before next, so a grid move for these keys is not used.
    if (event.key === 'Enter' || event.key === ' ') onShow(cursor);
    else if (canOpen && event.key === (isOpen ? 'ArrowLeft' : 'ArrowRight')) folders.toggle(cursor);
    else if (event.key === 'ArrowLeft') focusRow(parentFolderRel(cursor));
    else if (event.key === 'ArrowRight') focusRow(folders.children.get(cursor)?.[0]?.path);
    else if (next !== null) focusRow(rows[next]);
    else return;
    // Reached only by keys handled above, which would otherwise scroll the page; others, such as
    // Tab, keep their normal effect.
    event.preventDefault();
  }

  return (
    <div className="library-folders" {...menuOn(LIBRARY_ROOT_REL)}>
      <div className="library-side-head">
        <span className="grow">Folders</span>
        {mayCreate && (
          <IconButton
            icon={Plus}
            size="small"
            label="New folder in the current folder"
            onClick={() => folders.beginNaming({ kind: 'new-in-tree', rel: currentRel })}
          />
        )}
      </div>
      <div className="library-tree" role="tree" aria-label="Folders" ref={tree} onKeyDown={onKeyDown}>
        {rows.map((rel) => (
          <Fragment key={rel}>
            {naming?.rel === rel && naming.kind === 'rename' ? (
              <NameRow folders={folders} naming={naming} depth={depthOf(rel)} />
            ) : (
              <FolderRow {...props} rel={rel} hasCursor={rel === cursor} />
            )}
            {naming?.rel === rel && naming.kind === 'new-in-tree' && (
              <NameRow folders={folders} naming={naming} depth={depthOf(rel) + 1} />
            )}
          </Fragment>
        ))}
      </div>
      {rows.length === 1 && naming?.kind !== 'new-in-tree' && (
        <p className="library-side-hint">
          No folders yet.{mayCreate && ' Use + above or right-click in the list to add one.'}
        </p>
      )}
    </div>
  );
}

function FolderRow(props: FolderTreeProps & { rel: string; hasCursor: boolean }) {
  const { folders, rootName, currentRel, drag, menuOn, onShow, rel, hasCursor } = props;
  const isRoot = rel === LIBRARY_ROOT_REL;
  const name = folderName(rootName, rel);
  const count = folders.counts.get(rel) ?? 0;
  // Has three values: undefined for the root and for folders without subfolders, which omits
  // aria-expanded and the working twisty; otherwise true or false.
  const isOpen = !isRoot && folders.children.has(rel) ? folders.expanded.has(rel) : undefined;
  const countTip = `${counted(count, 'item')} in ${isRoot ? 'your whole library' : 'this folder and its subfolders'}`;
  // Clicking goes to the folder, while focus alone only moves the cursor. The root accepts drops
  // but has no drag source, so it cannot be moved itself.
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the tree hears the keys of all its rows
    <div
      role="treeitem"
      className={classes('library-node', drag.targetRel === rel && 'library-drop')}
      style={indent(depthOf(rel))}
      title={name}
      data-rel={rel}
      tabIndex={hasCursor ? 0 : -1}
      aria-description={countTip}
      aria-level={depthOf(rel) + 1}
      aria-expanded={isOpen}
      aria-current={rel === currentRel ? 'location' : undefined}
      onClick={() => onShow(rel)}
      onFocus={() => folders.setCursor(rel)}
      {...menuOn(rel)}
      {...drag.target(rel)}
      {...(!isRoot && drag.source(folderSubject(rel)))}
    >
      {!isRoot && <Twisty isOpen={isOpen} onToggle={() => folders.toggle(rel)} />}
      <Icon of={Folder} size={15} />
      <span className="cut" data-drag-image>
        {name}
      </span>
      {count > 0 && (
        <span className="figure" title={countTip} aria-hidden>
          {count}
        </span>
      )}
    </div>
  );
}

/** For the pointer only. A folder without subfolders keeps its room empty. */
function Twisty({ isOpen, onToggle }: { isOpen?: boolean | undefined; onToggle?(): void }) {
  if (isOpen === undefined) return <span className="library-twisty" />;
  return (
    <button
      type="button"
      className="library-twisty"
      tabIndex={-1}
      aria-hidden
      aria-label={isOpen ? 'Collapse' : 'Expand'}
      onClick={(event) => {
        // Otherwise the click would reach the row as well and go to the folder.
        event.stopPropagation();
        onToggle?.();
      }}
    >
      <Icon of={ChevronRight} size={12} />
    </button>
  );
}

/**
 * A rename is drawn at the folder's own depth and a new folder one deeper. The twisty without a
 * state keeps the field in line with the names around it.
 */
function NameRow({ folders, naming, depth }: { folders: FolderTreeState; naming: Naming; depth: number }) {
  return (
    <div className="library-name-row" role="treeitem" tabIndex={-1} aria-level={depth + 1} style={indent(depth)}>
      <Twisty />
      <Icon of={Folder} size={15} />
      <InlineNameField className="grow" {...folders.fieldFor(naming)} />
    </div>
  );
}
