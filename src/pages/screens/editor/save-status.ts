// What the top bar says about the open SOP.

import { useApp } from '../../commands/context.ts';
import type { OpenSopState } from '../../state/open-sop/open-sop.ts';
import { useStore } from '../../state/store.ts';

export type SaveStatus = 'saved' | 'edited' | 'save-error' | 'saving' | 'view-only';

function saveStatusOf({ activeId, isViewOnly, slow, docStatus, pendingInputs }: OpenSopState): SaveStatus | null {
  if (activeId === null) return null;
  if (isViewOnly) return 'view-only';
  if (slow) return 'saving';
  if (docStatus === 'save-error') return docStatus;
  return docStatus === 'edited' || pendingInputs > 0 ? 'edited' : 'saved';
}

/** Null while no SOP is open in the editor. */
export function useSaveStatus(): SaveStatus | null {
  return useStore(useApp().stores.openSop, saveStatusOf);
}
