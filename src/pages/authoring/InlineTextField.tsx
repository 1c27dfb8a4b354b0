// A text on the sheet that is typed in where it stands. It takes font and colour from its place and grows with its text.

import { type FocusEvent, type KeyboardEvent, useRef } from 'react';
import { classes } from '../ui/classes.ts';

interface InlineTextFieldProps {
  value: string;
  /** Told the whole text on every change. */
  onChange(text: string): void;
  /** The focus has gone on to something else in this window. */
  onLeave?(): void;
  label: string;
  placeholder: string;
  multiline?: boolean;
  autoFocus?: boolean;
  selectOnFocus?: boolean;
  className?: string;
}

export function InlineTextField(props: InlineTextFieldProps) {
  const { value, onChange, onLeave, label, placeholder, multiline = true, autoFocus, selectOnFocus, className } = props;
  // Coming back from another window, the next letter must not replace the whole text.
  const windowWasLeft = useRef(false);

  function onFocus({ currentTarget }: FocusEvent<HTMLTextAreaElement>) {
    if (selectOnFocus && !windowWasLeft.current) currentTarget.select();
  }

  function onBlur({ currentTarget }: FocusEvent<HTMLTextAreaElement>) {
    windowWasLeft.current = document.activeElement === currentTarget;
    if (!windowWasLeft.current) onLeave?.();
  }

  function onKeyDown(event: KeyboardEvent) {
    if (!multiline && event.key === 'Enter' && !event.nativeEvent.isComposing) event.preventDefault();
  }

  return (
    <textarea
      className={classes('edit-text', className)}
      rows={1}
      value={value}
      aria-label={label}
      aria-multiline={multiline}
      placeholder={placeholder}
      // biome-ignore lint/a11y/noAutofocus: only the title of an SOP that the user has just asked for
      autoFocus={autoFocus}
      onChange={({ target }) => onChange(multiline ? target.value : target.value.replace(/\s*\n\s*/g, ' '))}
      {...{ onFocus, onBlur, onKeyDown }}
    />
  );
}
