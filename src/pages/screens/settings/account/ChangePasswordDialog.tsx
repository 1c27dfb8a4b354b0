/*
 * Asks for the current password and the new one twice, then sends them in one request. The new
 * password is checked locally first, and a refusal there ends the attempt before anything is sent.
 * Once the change is accepted, a confirmation replaces the form and closes itself after a short
 * wait.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { MIN_PASSWORD_LENGTH } from '../../../../shared/account-rules.ts';
import { useApp } from '../../../commands/context.ts';
import { Dialog } from '../../../ui/Dialog.tsx';
import { Field } from '../../../ui/Field.tsx';
import { RequestDialog } from '../../../ui/RequestDialog.tsx';
import { useNewPassword } from '../../account/use-new-password.ts';
import { useRequest } from '../../account/use-request.ts';

const TITLE = 'Change password';
const CLOSE_AFTER_MS = 900;
const REFUSALS = {
  tooShort: `New password must be at least ${MIN_PASSWORD_LENGTH} characters.`,
  different: "New passwords don't match.",
};

/**
 * Mounted only after success, so the wait begins when the confirmation appears.
 */
function Updated({ onClose }: { onClose(): void }) {
  const { clock } = useApp();
  // Reads the newest onClose when the time is up, so a parent that renders again with a new
  // function doesn't restart the wait.
  const close = useEffectEvent(onClose);
  useEffect(() => clock.after(CLOSE_AFTER_MS, () => close()), [clock]);
  return (
    <p className="settings-done" role="status">
      Password updated.
    </p>
  );
}

export function ChangePasswordDialog({ onClose }: { onClose(): void }) {
  const { bridge } = useApp();
  const [current, setCurrent] = useState('');
  const secret = useNewPassword(REFUSALS);
  const [updated, setUpdated] = useState(false);
  const { busy, error, run } = useRequest();
  // Fields turn read-only during the request, so what they show stays what was sent.
  const shared = { required: true, readOnly: busy };

  // Returns a text when the change was refused and nothing when it went through.
  async function change() {
    const refusal = secret.refusal();
    if (refusal) return refusal;
    const reply = await bridge.authChangePassword(current, secret.password);
    if (!reply.ok) return reply.error || 'Password change failed.';
    setUpdated(true);
  }

  // This has to come after the hooks above, which must run in the same order on each render.
  if (updated) {
    return (
      <Dialog title={TITLE} buttons={null} onCancel={onClose}>
        <Updated onClose={onClose} />
      </Dialog>
    );
  }
  return (
    <RequestDialog
      title={TITLE}
      description={`${MIN_PASSWORD_LENGTH} characters minimum. Other devices stay signed in until you sign them out.`}
      busy={busy}
      error={error}
      onClose={onClose}
      submit={{
        label: 'Update password',
        working: 'Updating…',
        className: 'password-form',
        run: () => run(change),
      }}
    >
      <Field
        {...shared}
        data-autofocus
        type="password"
        autoComplete="current-password"
        label="Current password"
        value={current}
        onChange={setCurrent}
      />
      <Field {...shared} {...secret.first} label="New password" />
      <Field {...shared} {...secret.again} label="Confirm new password" />
    </RequestDialog>
  );
}
