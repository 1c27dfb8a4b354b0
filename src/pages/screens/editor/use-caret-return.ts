// While a move waits for a save the sheet is inert, which takes the focus away for good.
// When the user stays after all, the caret goes back to where they were typing.

import { type FocusEvent, useEffect, useRef } from 'react';

/** The returned function must hear every focus inside the sheet. */
export function useCaretReturn(settling: boolean) {
  const lastFocused = useRef<Element | null>(null);

  useEffect(() => {
    const field = lastFocused.current;
    if (settling || !(field instanceof HTMLTextAreaElement)) return;
    // A field may select all of its text on focus.
    const { selectionStart, selectionEnd, selectionDirection } = field;
    field.focus({ preventScroll: true });
    field.setSelectionRange(selectionStart, selectionEnd, selectionDirection);
  }, [settling]);

  return ({ target }: FocusEvent) => {
    lastFocused.current = target;
  };
}
