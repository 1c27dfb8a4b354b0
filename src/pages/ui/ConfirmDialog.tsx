// A question with up to three answers. Enter gives the one that was asked for, or the harmless one when the other
// would lose something. Escape always gives the harmless one.

import { type KeyboardEvent, useState } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';
import { Field } from './Field.tsx';
import type { Answer, ConfirmRequest } from './question.ts';

interface ConfirmDialogProps extends ConfirmRequest {
  onAnswer(answer: Answer, text?: string): void;
}

export function ConfirmDialog({ title, description, input, onAnswer, ...labels }: ConfirmDialogProps) {
  const { confirmLabel = 'Confirm', cancelLabel = 'Cancel', extraLabel, danger, hideCancel } = labels;
  const [text, setText] = useState(input?.value ?? '');
  const refusal = input?.refusal?.(text);

  const give = (answer: Answer) => () => onAnswer(answer, text);

  function confirmOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    if (!refusal) onAnswer('confirm', text);
  }

  /** The key that led to the question may still be held. */
  const ignoreHeldKey = (event: KeyboardEvent) => event.repeat && event.preventDefault();

  const buttons = (
    <>
      {!hideCancel && <Button onClick={give('cancel')}>{cancelLabel}</Button>}
      {extraLabel && <Button onClick={give('extra')}>{extraLabel}</Button>}
      <Button
        kind={danger ? 'destroy' : 'ink'}
        disabled={Boolean(refusal)}
        data-autofocus={(!danger && !input) || undefined}
        onKeyDown={ignoreHeldKey}
        onClick={give('confirm')}
      >
        {confirmLabel}
      </Button>
    </>
  );
  return (
    <Dialog
      role="alertdialog"
      title={title}
      description={description}
      buttons={buttons}
      onCancel={() => onAnswer('cancel')}
    >
      {input && (
        <Field
          label={input.label}
          value={text}
          error={refusal}
          onChange={setText}
          onKeyDown={confirmOnEnter}
          onFocus={(event) => event.target.select()}
        />
      )}
    </Dialog>
  );
}
