// Draws the gate that stands in front of the app, and connects it to the commands.

import { acceptAgreement, acceptTerms, signOut } from '../../commands/account.ts';
import { useApp } from '../../commands/context.ts';
import { postSignInLoad, retryConnection } from '../../commands/startup.ts';
import type { Gate } from '../../rules/gates.ts';
import { EulaDialog, TermsUpdateDialog } from '../../screens/account/AgreementDialogs.tsx';
import { AuthDialog } from '../../screens/account/AuthDialog.tsx';
import { ResetPasswordDialog } from '../../screens/account/ResetPasswordDialog.tsx';
import { VerifyEmailDialog } from '../../screens/account/VerifyEmailDialog.tsx';
import { useStore } from '../../state/store.ts';
import { Button } from '../../ui/Button.tsx';
import { FullWindow } from '../../ui/FullWindow.tsx';
import { Loading } from '../../ui/Spinner.tsx';
import { Trouble } from './Trouble.tsx';

/**
 * Names the window for assistive technology and is also the title that shows.
 */
const NO_CONNECTION = 'Unable to connect to Ostrel';

/**
 * Maps each gate to one dialog or page. The caller works out the gate; the handlers here only
 * start commands or change the session store, and the next gate arrives as a new prop.
 */
export function Gates({ gate }: { gate: Gate | null }) {
  const app = useApp();
  const { session } = app.stores;
  // Read before the switch, because a hook may not depend on which gate stands. Sign-in and reset
  // both get signInEmail and rememberEmail, so the two dialogs work on one address.
  const { signInEmail, signInNotice, unverifiedEmail, resetToken } = useStore(session);

  switch (gate) {
    // No gate stands, so nothing is drawn over the app.
    case null:
      return null;
    case 'checking':
      return (
        <div className="eula-checking">
          <Loading>Starting Ostrel…</Loading>
        </div>
      );
    case 'agreement':
      return <EulaDialog onAgree={() => acceptAgreement(app)} />;
    // Unlike the first agreement, this one also offers signing out, for a user who does not accept
    // the new terms.
    case 'terms':
      return <TermsUpdateDialog onAgree={() => acceptTerms(app)} onSignOut={() => signOut(app)} />;
    case 'sign-in':
      return (
        <AuthDialog
          // Another notice is another reason to sign in: what the last attempt left in the form is over.
          key={signInNotice}
          email={signInEmail}
          onEmailChange={session.rememberEmail}
          notice={signInNotice}
          onAuthSuccess={() => postSignInLoad(app)}
          onForgotPassword={() => session.openReset()}
        />
      );
    // Both ways out go through closeReset: success hands it a notice for the user, while
    // cancelling passes none.
    case 'reset':
      return (
        <ResetPasswordDialog
          // A link that is clicked while the dialog is open starts it afresh with its token.
          key={resetToken}
          initialToken={resetToken}
          email={signInEmail}
          onEmailChange={session.rememberEmail}
          onResetSuccess={() => session.closeReset('Your new password is set. Sign in with it.')}
          onCancel={() => session.closeReset()}
        />
      );
    // A verified address leads into the same load as a sign-in does, so the two paths continue
    // alike.
    case 'verify':
      return (
        <VerifyEmailDialog
          email={unverifiedEmail}
          onVerifySuccess={() => postSignInLoad(app)}
          onSignOut={() => signOut(app)}
        />
      );
    // The retry is the one action offered here.
    case 'connection':
      return (
        <FullWindow label={NO_CONNECTION}>
          <Trouble title={NO_CONNECTION} text="The backend is not responding.">
            <Button kind="ink" size="large" onClick={() => retryConnection(app)}>
              Retry Connection
            </Button>
          </Trouble>
        </FullWindow>
      );
  }
}
