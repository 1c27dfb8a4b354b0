// What the reader's screen needs while its SOP is being edited. It changes with the title, not with every key.

import type { ReactNode } from 'react';
import { shownTitle } from '../../../shared/manifest.ts';
import { startAddWithAi } from '../../commands/capture/resubmit.ts';
import { useApp, useLibraryRights } from '../../commands/context.ts';
import { cancelEditing, deleteWhileEditing, doneEditing } from '../../commands/edit.ts';
import { versionEditRight } from '../../rules/rights.ts';
import { useStore } from '../../state/store.ts';
import { SopEditor, ViewOnlySop } from './SopEditor.tsx';

/**
 * Gathers from the open SOP's store and the user's library rights what the surrounding screen gets
 * during editing: a title, the page to show and the actions on offer. One value, `mayEdit`, picks
 * the editor or the view-only page and also gates cancelling, adding and deleting. An action that
 * is not on offer is undefined.
 */
export interface Editing {
  title: string;
  /** The SOP may not be edited. */
  viewOnly: boolean;
  page: ReactNode;
  /**
   * Depends on the store's `isViewOnly` alone, so it is there even when the rights forbid editing.
   */
  onDone?: (() => void) | undefined;
  onCancel?: (() => void) | undefined;
  onAddWithAi?: (() => void) | undefined;
  /**
   * Needs the right to remove as well as to edit, and a document that is neither held nor pending.
   */
  onDelete?: (() => void) | undefined;
}

/** Null in read mode. */
export function useEditing(): Editing | null {
  const app = useApp();
  const { openSop } = app.stores;
  const rights = useLibraryRights();
  // Serves as the page's key, so a new number mounts a fresh page with no state left from the
  // last.
  const openNo = useStore(openSop, (state) => state.openNo);
  const title = useStore(openSop, (state) => state.activeDoc?.title);
  const detached = useStore(openSop, (state) => state.isViewOnly);
  const mayEdit = useStore(openSop, (state) => !state.isViewOnly && versionEditRight(rights, state.activeDoc));
  const isUnderReview = useStore(openSop, ({ activeDoc }) => Boolean(activeDoc?.held || activeDoc?.pending_publish));
  // Stands after the last hook, because React needs the same hooks in the same order on every
  // render.
  if (title === undefined) return null;

  return {
    title: shownTitle(title),
    viewOnly: !mayEdit,
    page: mayEdit ? <SopEditor key={openNo} openNo={openNo} /> : <ViewOnlySop key={openNo} />,
    onDone: detached ? undefined : () => void doneEditing(app),
    onCancel: mayEdit ? () => void cancelEditing(app) : undefined,
    onAddWithAi: mayEdit && !isUnderReview ? () => void startAddWithAi(app) : undefined,
    onDelete: mayEdit && rights.remove && !isUnderReview ? () => void deleteWhileEditing(app) : undefined,
  };
}
