// Picks the folder into which an SOP, a process or a folder moves, starting where it lies now.

import { ArrowUp, ChevronRight, Folder, Plus } from 'lucide-react';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { LibraryFolder } from '../../../shared/listing.ts';
import {
  childFolders,
  folderName,
  folderPathLabel,
  isSameOrInsideFolder,
  LIBRARY_ROOT_REL,
  type MoveSubject,
  moveRefusal,
  nearestFolder,
  parentFolderRel,
} from '../../rules/folders.ts';
import { BlurredText } from '../../sheet/BlurredText.tsx';
import type { ShownListing } from '../../state/library.ts';
import { Button, IconButton } from '../../ui/Button.tsx';
import { Crumbs } from '../../ui/Crumbs.tsx';
import { Dialog } from '../../ui/Dialog.tsx';
import { Icon } from '../../ui/Icon.tsx';
import { InlineNameField } from '../../ui/InlineNameField.tsx';
import type { LibraryActions } from './actions.ts';
import './MoveToDialog.css';

/**
 * The dialog doesn't move anything itself: it creates folders through `onCreateFolder` and reports
 * the chosen destination.
 */
interface MoveToDialogProps {
  subject: MoveSubject;
  listing: ShownListing;
  onCreateFolder: LibraryActions['createFolder'];
  /** Called after `onClose`. */
  onConfirm(destRel: string): void;
  /**
   * Called on cancelling and also before a confirmed move, so it doesn't tell that the user backed
   * out.
   */
  onClose(): void;
}

/**
 * Keeps the folder on screen, and that folder is the destination: entering a folder, going up or
 * using a crumb all change it, and "Move here" takes whatever is open.
 */
export function MoveToDialog({ subject, listing, onCreateFolder, onConfirm, onClose }: MoveToDialogProps) {
  const { tree, rootName } = listing;
  // Subfolders by the path of their parent. It follows the tree, so a new folder appears in the
  // list once a new listing comes in.
  const children = useMemo(() => childFolders(tree), [tree]);
  // The folder the user asked for, which may not be in the tree. It is kept as it is and `rel` is
  // worked out from it in each render, so a newer listing can change the answer without another
  // click.
  const [wantedRel, setRel] = useState(subject.parentRel);
  const [isNaming, setIsNaming] = useState(false);
  const [isMoving, setMoving] = useState(false);
  const rel = nearestFolder(tree, wantedRel);
  // Null when the move is allowed, otherwise the reason, which becomes the tooltip of "Move here".
  const refusal = moveRefusal(subject, rel);
  const destination = folderPathLabel(rootName, rel);

  // The row or crumb that was pressed is gone or disabled now; the keyboard carries on in the list.
  const list = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    // Leaves the focus alone while a name is being typed, and also when it is on a control of the
    // dialog that still works, such as "Up one level".
    if (isNaming || document.activeElement?.matches('.move-dialog :enabled')) return;
    // The first button that works is a folder that can be entered or, where there is none, "New
    // folder here".
    list.current?.querySelector<HTMLElement>('button:enabled')?.focus();
  }, [rel, isNaming]);

  // The creation started last, kept as a promise so that `confirm` can wait for it. It is a ref
  // because nothing on screen depends on it.
  const making = useRef<ReturnType<typeof onCreateFolder>>(undefined);
  async function create(name: string) {
    // Stored before the wait, so that a press on "Move here" finds the request while it is still
    // running.
    making.current = onCreateFolder(rel, name);
    const reply = await making.current;
    // The name field gets the error text, or null when all went well. On an error the field stays
    // open and the folder on screen doesn't change.
    if (!reply.ok) return reply.error;
    setIsNaming(false);
    setRel(reply.rel);
    return null;
  }

  /** The press that came here has left the name field, and with that made the folder that was meant. */
  async function confirm() {
    setMoving(true);
    // Only a folder being named at the time of the press counts. Otherwise the promise of an
    // earlier creation would still be there and would send the item to that folder instead of the
    // one on screen.
    const made = isNaming ? await making.current : undefined;
    setMoving(false);
    // The refused name still stands in its field, and the next press tries it again.
    if (made?.ok === false) return list.current?.querySelector('input')?.focus();
    onClose();
    // With `A` open and a new folder `A/B` just made, the destination is `A/B`; without a new
    // folder it is `A`. The values are local, so closing the dialog first does no harm.
    onConfirm(made?.rel ?? rel);
  }

  // While a name is being typed "Move here" works even if `rel` is refused, because the new folder
  // is the one that is meant. This lets a document move into a new subfolder of the folder it
  // already lies in. The `key` on the inner div builds the list anew for each folder.
  return (
    <Dialog
      wide
      className="move-dialog"
      title={`Move ${subject.kind === 'doc' ? 'document' : subject.kind} to…`}
      description={<BlurredText text={subject.label} />}
      onCancel={onClose}
      buttons={
        <>
          <div className="move-destination grow">
            Destination
            <b className="cut" title={destination}>
              {destination}
            </b>
          </div>
          <Button onClick={onClose}>Cancel</Button>
          <Button
            kind="ink"
            busy={isMoving && 'Moving…'}
            disabled={refusal !== null && !isNaming}
            title={refusal ?? undefined}
            onClick={confirm}
          >
            Move here
          </Button>
        </>
      }
    >
      <div className="move-path">
        <IconButton
          icon={ArrowUp}
          label="Up one level"
          disabled={rel === LIBRARY_ROOT_REL}
          onClick={() => setRel(parentFolderRel(rel))}
        />
        <Crumbs label="Destination path" rootName={rootName} rel={rel} onNavigate={setRel} />
      </div>
      <div className="move-folders" ref={list}>
        <div key={rel}>
          {children
            .get(rel)
            ?.map((folder) => (
              <FolderChoice key={folder.path} folder={folder} subject={subject} onEnter={() => setRel(folder.path)} />
            )) ?? <p className="faint">No subfolders here.</p>}
        </div>
        {isNaming ? (
          <InlineNameField
            label={`New folder in ${folderName(rootName, rel)}`}
            placeholder={`New folder in ${folderName(rootName, rel)}`}
            onCommit={create}
            onCancel={() => setIsNaming(false)}
          />
        ) : (
          <Button kind="quiet" icon={Plus} onClick={() => setIsNaming(true)}>
            New folder here
          </Button>
        )}
      </div>
    </Dialog>
  );
}

/**
 * One subfolder in the list; a press opens it and doesn't yet choose it for good.
 */
function FolderChoice({ folder, subject, onEnter }: { folder: LibraryFolder; subject: MoveSubject; onEnter(): void }) {
  // Only a folder can contain its own destination. When `A/B` is moved, `A/B` itself can't be
  // entered, and so nothing below it can be reached; `A` stays open to browse. For a document no
  // folder is blocked.
  const isItself = subject.kind === 'folder' && isSameOrInsideFolder(folder.path, subject.rel);
  return (
    <button
      type="button"
      className="move-folder"
      disabled={isItself}
      title={isItself ? 'A folder can’t be moved into itself or its subfolders.' : undefined}
      onClick={onEnter}
    >
      <Icon of={Folder} size={15} />
      <span className="grow cut">{folder.name}</span>
      <span className="figure">{folder.docs.length}</span>
      <Icon of={ChevronRight} size={12} />
    </button>
  );
}
