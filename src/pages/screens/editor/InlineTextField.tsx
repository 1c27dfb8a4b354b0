// A text on the sheet that is typed in where it stands. It takes font and colour from its place and grows with its text.

import { type ChangeEvent, type FocusEvent, useLayoutEffect, useRef, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import type { TextBlurPath } from '../../rules/blur/text-blurs.ts';
import type { EditorDoc } from '../../state/open-sop/steps.ts';
import { classes } from '../../ui/classes.ts';
import { joinLines, refuseEnter } from '../../ui/one-line.ts';
import { useMask } from '../blur/use-shown.ts';
import { createPhrases } from './phrases.ts';

interface InlineTextFieldProps {
  /** Finds its text in the open record; undefined when that is gone. */
  read(doc: EditorDoc): string | undefined;
  /** The place of the step that the text belongs to: changes to other steps then cost the field nothing. */
  ofStep?: number;
  /** While a blur holds it, its words are masked, except when the field has the focus: masks are never typed over. */
  path?: TextBlurPath;
  /** Told the whole text on every change, and the phrase that the change is part of; false when it was not taken. */
  onChange(text: string, phrase: object): boolean;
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
  const { read, path, ofStep, onChange, onLeave, label, placeholder, className } = props;
  const { multiline = true, autoFocus, selectOnFocus } = props;
  const { openSop } = useApp().stores;
  const mask = useMask();
  const field = useRef<HTMLTextAreaElement>(null);
  const [phrases] = useState(createPhrases);
  // Coming back from another window, the next letter must not replace the whole text.
  const windowWasLeft = useRef(false);

  function showRecord() {
    const doc = openSop.get().activeDoc;
    const real = doc ? read(doc) : undefined;
    if (!field.current || real === undefined) return;
    const text = path && document.activeElement !== field.current ? mask(path, real) : real;
    if (field.current.value !== text) field.current.value = text;
    // Even an unseen placeholder is styled anew on every key.
    const hint = text ? '' : placeholder;
    if (field.current.placeholder !== hint) field.current.placeholder = hint;
  }

  // Past React: a typed letter is in the field already, and drawing it again would walk down the whole sheet.
  useLayoutEffect(() => {
    showRecord();
    return ofStep === undefined ? openSop.subscribe(showRecord) : openSop.subscribeToStep(ofStep, showRecord);
  });
  useLayoutEffect(() => {
    if (autoFocus) field.current?.focus();
  }, [autoFocus]);

  function report({ target, nativeEvent }: ChangeEvent<HTMLTextAreaElement>) {
    if (!multiline) joinLines(target);
    if (!onChange(target.value, phrases.phraseOf(nativeEvent, target))) showRecord();
  }

  function onFocus({ currentTarget }: FocusEvent<HTMLTextAreaElement>) {
    showRecord();
    if (selectOnFocus && !windowWasLeft.current) currentTarget.select();
  }

  function onBlur({ currentTarget }: FocusEvent<HTMLTextAreaElement>) {
    windowWasLeft.current = document.activeElement === currentTarget;
    if (!windowWasLeft.current) onLeave?.();
    showRecord();
  }

  return (
    <textarea
      className={classes('edit-text', className)}
      rows={1}
      ref={field}
      aria-label={label}
      aria-multiline={multiline}
      autoComplete="off"
      onChange={report}
      onCompositionStart={phrases.beginComposing}
      onKeyDown={multiline ? undefined : refuseEnter}
      onFocus={onFocus}
      onBlur={onBlur}
    />
  );
}
