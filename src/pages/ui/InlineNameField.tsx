// A name typed in place: Enter or leaving it commits, Escape or a blank name cancels, a refusal shows below.

import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react';
import { DID_NOT_WORK } from '../../shared/reply.ts';
import { Field } from './Field.tsx';

interface InlineNameFieldProps {
  label: string;
  initial?: string;
  placeholder?: string;
  className?: string;
  /** Gets the trimmed name. Answers with the refusal, or with null once it is taken: the caller then removes the field. */
  onCommit(name: string): Promise<string | null>;
  onCancel(): void;
}

export function InlineNameField({ initial = '', onCommit, onCancel, ...field }: InlineNameFieldProps) {
  const [text, setText] = useState(initial);
  const [refusal, setRefusal] = useState<string | null>(null);
  const input = useRef<HTMLInputElement>(null);
  // Enter and Escape are followed by a blur, which must not send the name (again).
  const settling = useRef(false);

  useLayoutEffect(() => {
    input.current?.focus();
    input.current?.select();
  }, []);

  function cancel() {
    settling.current = true;
    onCancel();
  }

  async function commit() {
    if (settling.current) return;
    const name = text.trim();
    if (!name) return cancel();
    settling.current = true;
    const refused = await onCommit(name).catch(() => DID_NOT_WORK);
    settling.current = refused === null;
    setRefusal(refused);
  }

  function onKeyDown(event: KeyboardEvent) {
    // The row or tree around the field has keys of its own.
    event.stopPropagation();
    if (event.key === 'Escape') cancel();
    if (event.key !== 'Enter') return;
    event.preventDefault();
    void commit();
  }

  function onChange(value: string) {
    setText(value);
    setRefusal(null);
  }

  return (
    <Field
      {...field}
      ref={input}
      hideLabel
      value={text}
      error={refusal}
      spellCheck={false}
      onChange={onChange}
      onKeyDown={onKeyDown}
      onBlur={commit}
    />
  );
}
