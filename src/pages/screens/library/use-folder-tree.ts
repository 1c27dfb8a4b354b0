// The state of the folder tree: which folders stand open, and where a folder's name is being typed.

import { useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import type { LibraryTree } from '../../../shared/listing.ts';
import {
  childFolders,
  countItemsByFolder,
  folderName,
  folderTrail,
  nextNewFolderName,
  parentFolderRel,
} from '../../rules/folders.ts';
import type { LibraryActions } from './actions.ts';

/** A new folder inside `rel`, typed in the tree or above the items; or a new name for `rel` itself. */
export interface Naming {
  kind: 'new-in-tree' | 'new-above-items' | 'rename';
  rel: string;
}

export type FolderTreeState = ReturnType<typeof useFolderTree>;

export function useFolderTree(tree: LibraryTree, rootName: string, currentRel: string, actions: LibraryActions) {
  const children = useMemo(() => childFolders(tree), [tree]);
  const counts = useMemo(() => countItemsByFolder(tree), [tree]);
  const [expanded, setExpanded] = useState<ReadonlySet<string>>(new Set());
  /** The row that the keyboard is on. */
  const [cursor, setCursor] = useState(currentRel);
  const [naming, showNaming] = useState<Naming | null>(null);
  const namingNow = useRef(naming);

  const reveal = (rel: string) => setExpanded((open) => open.union(new Set(folderTrail(rel))));
  function setNaming(next: Naming | null) {
    namingNow.current = next;
    showNaming(next);
  }

  const arrive = useEffectEvent((rel: string) => {
    reveal(rel);
    setCursor(rel);
    setNaming(null);
  });
  useLayoutEffect(() => arrive(currentRel), [currentRel]);

  async function commit(typed: Naming, name: string): Promise<string | null> {
    const send = typed.kind === 'rename' ? actions.renameFolder : actions.createFolder;
    const reply = await send(typed.rel, name);
    // Leaving a field sends its name, so by now the user may be somewhere else.
    if (namingNow.current !== typed) {
      if (!reply.ok) actions.tell(reply.error);
      return null;
    }
    if (!reply.ok) return reply.error;
    reveal(parentFolderRel(reply.rel));
    setCursor(reply.rel);
    setNaming(null);
    return null;
  }

  return {
    children,
    counts,
    expanded,
    toggle: (rel: string) => setExpanded((open) => open.symmetricDifference(new Set([rel]))),
    cursor,
    setCursor,
    naming,
    beginNaming(next: Naming) {
      reveal(next.kind === 'rename' ? parentFolderRel(next.rel) : next.rel);
      setNaming(next);
    },
    /** The properties of the field in which the name is typed. */
    fieldFor(typed: Naming) {
      const name = folderName(rootName, typed.rel);
      const renaming = typed.kind === 'rename';
      const onCancel = () => setNaming(null);
      return {
        label: renaming ? `Rename ${name}` : `New folder in ${name}`,
        initial: renaming ? name : nextNewFolderName((children.get(typed.rel) ?? []).map((folder) => folder.name)),
        async onCommit(text: string) {
          if (!renaming || text !== name) return commit(typed, text);
          onCancel();
          return null;
        },
        onCancel,
      };
    },
  };
}
