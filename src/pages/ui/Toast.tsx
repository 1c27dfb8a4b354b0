// One short sentence at the bottom of the window. Only its button, if it has one, catches the pointer.

import { useLayoutEffect, useRef } from 'react';
import { watchBottomClearance } from './bottom-clearance.ts';
import './Toast.css';

export interface ToastAction {
  label: string;
  run(): unknown;
}

export function Toast({ toast }: { toast: { message: string; shown: boolean; action?: ToastAction } }) {
  const region = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    // The region stays open, or screen readers would miss what appears in it.
    region.current?.togglePopover(true);
    if (!toast.shown) return;
    // What opened last lies on top, so it opens anew to get above a dialog.
    function rise(event?: Event) {
      if (event?.target === region.current || !document.querySelector(':modal')) return;
      region.current?.togglePopover(false);
      region.current?.togglePopover(true);
    }
    rise();
    document.addEventListener('toggle', rise, true);
    const stopWatching = watchBottomClearance();
    return () => {
      document.removeEventListener('toggle', rise, true);
      stopWatching();
    };
  }, [toast.shown]);

  return (
    <div ref={region} className="toast-region" popover="manual" aria-live="polite">
      {toast.shown && (
        <p className="toast" key={toast.message}>
          {toast.message}
          {toast.action && (
            <button type="button" className="toast-action" onClick={toast.action.run}>
              {toast.action.label}
            </button>
          )}
        </p>
      )}
    </div>
  );
}
