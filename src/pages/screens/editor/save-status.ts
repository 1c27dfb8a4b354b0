// What the top bar says about the open SOP.

import { useApp } from '../../commands/context.ts';
import type { OpenSopState } from '../../state/open-sop/open-sop.ts';
import { useStore } from '../../state/store.ts';

export type SaveStatus = 'saved' | 'edited' | 'blurs-wait' | 'save-error' | 'saving' | 'view-only';

function saveStatusOf(open: OpenSopState): SaveStatus | null {
  const { activeId, isViewOnly, slow, docStatus, pendingInputs, unwrittenBlurs } = open;
  if (activeId === null) return null;
  if (isViewOnly) return 'view-only';
  if (slow) return 'saving';
  if (docStatus === 'save-error') return docStatus;
  if (docStatus === 'edited' || pendingInputs > 0) return 'edited';
  return unwrittenBlurs ? 'blurs-wait' : 'saved';
}

/** Null while no SOP is open in the editor. */
export function useSaveStatus(): SaveStatus | null {
  return useStore(useApp().stores.openSop, saveStatusOf);
}
