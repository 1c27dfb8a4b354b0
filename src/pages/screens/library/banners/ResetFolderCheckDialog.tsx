// Ties a library to the open folder. That cuts off its copies, so it takes the account's password.

import { type SubmitEvent, useId, useState } from 'react';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { ProofView } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { Button } from '../../../ui/Button.tsx';
import { Dialog } from '../../../ui/Dialog.tsx';
import { Field } from '../../../ui/Field.tsx';
import { useRequest } from '../../account/use-request.ts';
import './ResetFolderCheckDialog.css';

interface ResetFolderCheckDialogProps {
  view: Extract<ProofView, { kind: 'mismatch' }>;
  onClose(): void;
}

export function ResetFolderCheckDialog({ view, onClose }: ResetFolderCheckDialogProps) {
  const { bridge } = useApp();
  const [password, setPassword] = useState('');
  const { busy, error, run } = useRequest(DID_NOT_WORK);
  const form = useId();

  async function reset() {
    const reply = await bridge.libraryProofReset(view.libraryId, password);
    if (reply.ok) return void onClose();
    setPassword('');
    return reply.error || DID_NOT_WORK;
  }

  function submit(event: SubmitEvent) {
    event.preventDefault();
    if (password !== '') void run(reset);
  }

  return (
    <Dialog
      title="Reset folder check"
      description={`“${view.name}” will be tied to this folder. Other computers that share it pick that up when they sync.`}
      error={error}
      busy={busy}
      onCancel={onClose}
      buttons={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button kind="ink" type="submit" form={form} disabled={password === ''} busy={busy && 'Resetting…'}>
            Reset
          </Button>
        </>
      }
    >
      <form id={form} className="folder-reset" onSubmit={submit}>
        <code className="figure">{view.place}</code>
        <p className="muted">Your SOP files aren’t touched.</p>
        <Field
          data-autofocus
          type="password"
          autoComplete="current-password"
          label="Your Ostrel password"
          readOnly={busy}
          value={password}
          onChange={setPassword}
        />
      </form>
    </Dialog>
  );
}
