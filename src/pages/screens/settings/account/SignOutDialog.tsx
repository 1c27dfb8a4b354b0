/*
 * Offers three reaches of signing out, which take two different paths. Those that include this
 * device close the settings and hand over to a command without waiting for it. Signing out the
 * others keeps the dialog open during the request, then either shows the error in it or reports
 * success and closes.
 */
import { signOut, signOutEverywhere } from '../../../commands/account.ts';
import { useApp } from '../../../commands/context.ts';
import { RequestDialog } from '../../../ui/RequestDialog.tsx';
import { useRequest } from '../../account/use-request.ts';
import { Choice, Choices } from '../Choices.tsx';

/** This device, the others, or all of them. */
export function SignOutDialog({ onClose }: { onClose(): void }) {
  const app = useApp();
  // Only the middle choice goes through this request state; the other two leave at once.
  const { busy, error, run } = useRequest('Sign-out failed');

  /** The panel goes first: leaving what is open may ask a question on the screen behind it. */
  function leave(command: typeof signOut) {
    app.stores.overlays.close('settings');
    void command(app);
  }

  // Returning a text reports a failure and keeps the dialog open for another try.
  async function signOutOthers() {
    const reply = await app.bridge.authSignOutOthers();
    if (!reply.ok) return reply.error || 'Sign-out failed';
    app.toast('Your other devices are signed out.');
    onClose();
  }

  return (
    <RequestDialog
      title="Sign out"
      description="Pick how broad you want this to be."
      busy={busy}
      error={error}
      onClose={onClose}
    >
      <Choices>
        <Choice name="Just this device" disabled={busy} onClick={() => leave(signOut)}>
          Other signed-in devices stay signed in.
        </Choice>
        <Choice name="Sign out other devices" disabled={busy} onClick={() => run(signOutOthers)}>
          Useful if you suspect someone else has access.
        </Choice>
        <Choice name="Sign out everywhere" danger disabled={busy} onClick={() => leave(signOutEverywhere)}>
          All devices including this one. You'll be sent to the login screen.
        </Choice>
      </Choices>
    </RequestDialog>
  );
}
