// A question with up to three answers. The harmless one has the focus, and Escape gives it.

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
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (!refusal) onAnswer('confirm', text);
  }

  const buttons = (
    <>
      {!hideCancel && <Button onClick={give('cancel')}>{cancelLabel}</Button>}
      {extraLabel && <Button onClick={give('extra')}>{extraLabel}</Button>}
      <Button kind={danger ? 'destroy' : 'ink'} disabled={Boolean(refusal)} onClick={give('confirm')}>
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
