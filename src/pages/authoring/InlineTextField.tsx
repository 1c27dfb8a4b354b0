// A text on the sheet that is typed in where it stands. It takes font and colour from its place and grows with its text.

import { type ChangeEvent, type FocusEvent, type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { classes } from '../ui/classes.ts';

interface InlineTextFieldProps {
  value: string;
  /** Told the whole text on every change; false when it was not taken. */
  onChange(text: string): boolean;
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
  const field = useRef<HTMLTextAreaElement>(null);
  // Coming back from another window, the next letter must not replace the whole text.
  const windowWasLeft = useRef(false);

  // Not React's `value`: that rewrites the element's content on every key, and a long sheet makes that slow.
  useLayoutEffect(() => {
    if (field.current && field.current.value !== value) field.current.value = value;
  }, [value]);
  useLayoutEffect(() => {
    if (autoFocus) field.current?.focus();
  }, [autoFocus]);

  function report({ target }: ChangeEvent<HTMLTextAreaElement>) {
    if (!multiline && target.value.includes('\n')) target.value = target.value.replace(/\s*\n\s*/g, ' ');
    if (!onChange(target.value)) target.value = value;
  }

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
      ref={field}
      aria-label={label}
      aria-multiline={multiline}
      placeholder={placeholder}
      autoComplete="off"
      onChange={report}
      {...{ onFocus, onBlur, onKeyDown }}
    />
  );
}
