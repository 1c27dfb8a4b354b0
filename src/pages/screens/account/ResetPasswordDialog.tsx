// A forgotten password: ask for a reset, fetch its token, set a new password. It signs nobody in.

import { useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { Button } from '../../ui/Button.tsx';
import { tidyEmail } from './credentials.ts';
import { EmailStep, FieldStep, Headline, Links, OutboxNote, SignInSheet, SubmitStep } from './SignInSheet.tsx';
import { NEW_PASSWORD_HINT, useNewPassword } from './use-new-password.ts';
import { useRequest } from './use-request.ts';

/**
 * Leads through a password reset in up to three steps, each a component of its own chosen by one
 * state value. Without a token it goes from the address to the inbox note and on to the new
 * password; with one it starts at the last step. The e-mail is kept by the parent and so survives
 * the moves, while the fields, error and busy state of a step go when it is left. Success and
 * cancelling are both handed to the parent.
 */
type ResetStep = 'email' | 'check-inbox' | 'set-password';

interface ResetPasswordDialogProps {
  initialToken: string;
  email: string;
  onEmailChange(email: string): void;
  onResetSuccess(): void;
  onCancel(): void;
}

/**
 * All three steps take the same props, so the dialog can render whichever is chosen without
 * knowing which it is.
 */
type StepProps = ResetPasswordDialogProps & { goTo(step: ResetStep): void };

export function ResetPasswordDialog(props: ResetPasswordDialogProps) {
  // The token decides the step on the first render only; a token that arrives while the dialog is
  // open does not move it.
  const [step, goTo] = useState<ResetStep>(props.initialToken ? 'set-password' : 'email');
  // The step is rendered as a component, not called as a function, so each keeps its own hooks and
  // React starts afresh when the step changes. A new ResetStep needs an entry here.
  const Step = { email: AskForReset, 'check-inbox': CheckInbox, 'set-password': SetPassword }[step];
  return <Step {...props} goTo={goTo} />;
}

function BackToSignIn({ onCancel }: Pick<StepProps, 'onCancel'>) {
  return (
    <Button kind="link" onClick={onCancel}>
      Back to sign in
    </Button>
  );
}

function AskForReset({ email, onEmailChange, onCancel, goTo }: StepProps) {
  const { bridge } = useApp();
  const { busy, error, run } = useRequest();

  async function submit() {
    const reply = await bridge.authRequestPasswordReset(tidyEmail(email));
    // Returning here keeps the user on this step with the address still in the field; goTo is
    // reached only after an ok reply.
    if (!reply.ok) return reply.error || "Couldn't send a reset email — try again in a moment";
    goTo('check-inbox');
  }

  return (
    <SignInSheet label="Reset your password" onSubmit={() => run(submit)}>
      <Headline title="Reset your password">Enter your account email. We'll send a reset link to your inbox.</Headline>
      <EmailStep data-autofocus readOnly={busy} value={email} onChange={onEmailChange} />
      <SubmitStep error={error} busy={busy && 'Sending…'} disabled={!email.trim()}>
        Send reset email
      </SubmitStep>
      <Links>
        <BackToSignIn onCancel={onCancel} />
      </Links>
    </SignInSheet>
  );
}

/**
 * Shows the address as typed but looks up the letter under the tidied one, which is the form the
 * request was sent with. There is nothing to send, so the sheet gets no onSubmit.
 */
function CheckInbox({ email, onCancel, goTo }: StepProps) {
  return (
    <SignInSheet label="Check your inbox">
      <Headline title="Check your inbox">
        If <b>{email}</b> is a registered Ostrel account, we sent reset instructions. Click the link in the email to set
        a new password.
      </Headline>
      <OutboxNote email={tidyEmail(email)} kind="reset" />
      <Links>
        <Button kind="link" onClick={() => goTo('set-password')}>
          I have my token
        </Button>
        <BackToSignIn onCancel={onCancel} />
      </Links>
    </SignInSheet>
  );
}

function SetPassword({ initialToken, onResetSuccess, onCancel }: StepProps) {
  const { bridge } = useApp();
  // A copy, so the token can be pasted or corrected. The prop itself goes on to choose the wording
  // and which field gets the focus mark.
  const [token, setToken] = useState(initialToken);
  const secret = useNewPassword();
  const { busy, error, run } = useRequest();

  async function submit() {
    // Checks run in the order of the fields and the first failure is the one shown. Nothing is
    // sent until the token and both passwords pass.
    if (!token.trim()) return 'Paste the reset token from your email above';
    const refusal = secret.refusal();
    if (refusal) return refusal;
    // Blanks or a line break picked up in pasting are cut from the token; the password is sent
    // exactly as typed.
    const reply = await bridge.authResetPassword(token.trim(), secret.password);
    if (!reply.ok) return reply.error || 'Password reset failed — try again';
    onResetSuccess();
  }

  return (
    <SignInSheet label="Set a new password" onSubmit={() => run(submit)}>
      <Headline title="Set a new password">
        {initialToken
          ? 'Your reset link was recognized. Choose a new password below.'
          : 'Paste the token from your reset email, then choose a new password.'}
      </Headline>
      <FieldStep
        label="Reset token"
        placeholder="Paste the token from your email"
        autoComplete="off"
        readOnly={busy}
        value={token}
        onChange={setToken}
      />
      <FieldStep
        {...secret.first}
        data-autofocus={initialToken ? true : undefined}
        label="New password"
        placeholder={NEW_PASSWORD_HINT}
        readOnly={busy}
      />
      <FieldStep {...secret.again} label="Confirm new password" placeholder="Re-enter password" readOnly={busy} />
      <SubmitStep error={error} busy={busy && 'Resetting…'}>
        Set new password
      </SubmitStep>
      <Links>
        <BackToSignIn onCancel={onCancel} />
      </Links>
    </SignInSheet>
  );
}
