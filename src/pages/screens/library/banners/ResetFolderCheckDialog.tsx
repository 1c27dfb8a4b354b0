// Ties a library to the open folder. That cuts off its copies, so it takes the account's password.

import { useState } from 'react';
import { DID_NOT_WORK } from '../../../../shared/reply.ts';
import type { ProofView } from '../../../../shared/requests/organisations.ts';
import { useApp } from '../../../commands/context.ts';
import { Field } from '../../../ui/Field.tsx';
import { RequestDialog } from '../../../ui/RequestDialog.tsx';
import { useRequest } from '../../account/use-request.ts';
import './ResetFolderCheckDialog.css';

interface ResetFolderCheckDialogProps {
  /**
   * Only a mismatch can be reset. The banner stops drawing this dialog once its view is of another
   * kind.
   */
  view: Extract<ProofView, { kind: 'mismatch' }>;
  onClose(): void;
}

export function ResetFolderCheckDialog({ view, onClose }: ResetFolderCheckDialogProps) {
  const { bridge } = useApp();
  // Kept in this component only, so closing the dialog drops it.
  const [password, setPassword] = useState('');
  const { busy, error, run } = useRequest(DID_NOT_WORK);

  // Runs inside run, which supplies busy and error: a returned string becomes the error shown, and
  // undefined means it went through.
  async function reset() {
    const reply = await bridge.libraryProofReset(view.libraryId, password);
    // Closing comes only after a success; void makes the result undefined, so no error is
    // reported.
    if (reply.ok) return void onClose();
    // Any refusal empties the field, not just a wrong password. That also disables Reset until
    // something is typed again.
    setPassword('');
    return reply.error || DID_NOT_WORK;
  }

  return (
    <RequestDialog
      title="Reset folder check"
      description={`“${view.name}” will be tied to this folder. Other computers that share it pick that up when they sync.`}
      busy={busy}
      error={error}
      onClose={onClose}
      submit={{
        label: 'Reset',
        working: 'Resetting…',
        disabled: password === '',
        className: 'folder-reset',
        run: () => run(reset),
      }}
    >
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
    </RequestDialog>
  );
}
