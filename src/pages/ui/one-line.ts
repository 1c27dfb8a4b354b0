// A text field that wraps, but holds no line break.

import type { KeyboardEvent } from 'react';

const joined = (text: string) => text.replace(/\s*\n\s*/g, ' ');

export function refuseEnter(event: KeyboardEvent) {
  if (event.key === 'Enter') event.preventDefault();
}

/** Setting a field's text sends the caret to its end, so it is put back behind what was pasted. */
export function joinLines(field: HTMLTextAreaElement) {
  if (!field.value.includes('\n')) return;
  const caret = joined(field.value.slice(0, field.selectionEnd)).length;
  field.value = joined(field.value);
  field.setSelectionRange(caret, caret);
}
