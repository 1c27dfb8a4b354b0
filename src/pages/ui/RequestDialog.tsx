// A dialog that sends one request: it stays while that is under way, and shows why it was refused.

import { type ReactNode, type SubmitEvent, useId } from 'react';
import { Button } from './Button.tsx';
import { Dialog } from './Dialog.tsx';

interface RequestDialogProps {
  title: string;
  description: string;
  busy: boolean;
  error: string | null;
  onClose(): void;
  children: ReactNode;
  /** Its content is then a form. Without it the content has buttons of its own. */
  submit?: { label: string; working: string; disabled?: boolean; className: string; run(): void };
}

export function RequestDialog({ busy, onClose, children, submit, ...dialog }: RequestDialogProps) {
  const form = useId();

  function onSubmit(event: SubmitEvent) {
    event.preventDefault();
    if (!submit?.disabled) submit?.run();
  }

  const buttons = (
    <>
      <Button disabled={busy} onClick={onClose}>
        Cancel
      </Button>
      {submit && (
        <Button kind="ink" type="submit" form={form} disabled={submit.disabled} busy={busy && submit.working}>
          {submit.label}
        </Button>
      )}
    </>
  );
  return (
    <Dialog {...dialog} busy={busy} onCancel={onClose} buttons={buttons}>
      {submit ? (
        <form id={form} className={submit.className} onSubmit={onSubmit}>
          {children}
        </form>
      ) : (
        children
      )}
    </Dialog>
  );
}
