// One short sentence at the bottom of the window. It never catches the pointer.

import { useLayoutEffect, useRef } from 'react';
import type { DialogsState } from '../state/dialogs.ts';
import { watchBottomClearance } from './bottom-clearance.ts';
import './Toast.css';

export function Toast({ toast }: Pick<DialogsState, 'toast'>) {
  const region = useRef<HTMLDivElement>(null);

  // The region stays open, or screen readers would miss what appears in it. It opens anew only to get above a dialog.
  useLayoutEffect(() => {
    if (toast.shown && document.querySelector(':modal')) region.current?.togglePopover(false);
    region.current?.togglePopover(true);
    return toast.shown ? watchBottomClearance() : undefined;
  }, [toast]);

  return (
    <div ref={region} className="toast-region" popover="manual" aria-live="polite">
      {toast.shown && (
        <p className="toast" key={toast.message}>
          {toast.message}
        </p>
      )}
    </div>
  );
}
