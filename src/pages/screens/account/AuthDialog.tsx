// Sign in, or create an account. The passwords live in this component alone, so they go when it goes.

import { useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { Button } from '../../ui/Button.tsx';
import { walkTabs } from '../../ui/keys.ts';
import { tidyEmail } from './credentials.ts';
import { EmailStep, FieldStep, Links, Notice, SignInSheet, SubmitStep } from './SignInSheet.tsx';
import { NEW_PASSWORD_HINT, useNewPassword } from './use-new-password.ts';
import { useRequest } from './use-request.ts';

/**
 * Signs in or creates an account from one form whose mode picks the bridge call, the labels and
 * whether the password is typed twice. The e-mail belongs to the parent and reaches it on each
 * change, while the mode and passwords are local. A submit goes through run, which shows any
 * sentence that submit returns as the error. After a good reply the parent's onAuthSuccess is
 * awaited, and it is expected to take the form away.
 */
type AuthMode = 'signin' | 'signup';

const MODES: readonly AuthMode[] = ['signin', 'signup'];
const MODE_NAMES = { signin: 'Sign in', signup: 'Create account' };

const NO_KEY_RING = 'This computer has no key ring, so Ostrel will ask you to sign in again at the next start.';
const NO_KEY_RING_MS = 9000;

interface AuthDialogProps {
  email: string;
  notice: string | null;
  onEmailChange(email: string): void;
  onAuthSuccess(): Promise<void>;
  onForgotPassword(): void;
}

export function AuthDialog({ email, notice, onEmailChange, onAuthSuccess, onForgotPassword }: AuthDialogProps) {
  const { bridge, toast } = useApp();
  const [mode, setMode] = useState<AuthMode>('signin');
  const secret = useNewPassword();
  const { busy, error, setError, run } = useRequest();
  const isNew = mode === 'signup';

  // Ignored while a request runs, so the form on screen stays the one that was sent. The error and
  // both passwords belong to the mode being left and are cleared with it.
  function switchTo(next: AuthMode) {
    if (busy) return;
    setMode(next);
    setError(null);
    secret.forget();
  }

  async function submit() {
    // This is false when signing in and undefined when a new pair is good, and both fall through.
    // An existing password is therefore not held to the minimum length here.
    const refusal = isNew && secret.refusal();
    if (refusal) return refusal;
    const reply = await (isNew ? bridge.authSignup : bridge.authLogin)(tidyEmail(email), secret.password);
    if (!reply.ok) return reply.error || 'Something went wrong — try again';
    // Told before onAuthSuccess, since the lines after that call normally find the form gone.
    if (reply.memoryOnly) toast(NO_KEY_RING, NO_KEY_RING_MS);
    await onAuthSuccess();
    // The form is gone by now, unless the check that follows a sign-in did not find it.
    secret.forget();
    return 'Your sign-in didn’t go through. Try again.';
  }

  return (
    <SignInSheet label={MODE_NAMES[mode]} onSubmit={() => run(submit)}>
      <div className="sign-in-tabs" role="tablist" onKeyDown={walkTabs}>
        {MODES.map((tab) => (
          <button key={tab} type="button" role="tab" aria-selected={tab === mode} onClick={() => switchTo(tab)}>
            {MODE_NAMES[tab]}
          </button>
        ))}
      </div>
      {notice && !isNew && <Notice>{notice}</Notice>}
      <EmailStep data-autofocus value={email} onChange={onEmailChange} />
      <FieldStep
        {...secret.first}
        label="Password"
        autoComplete={isNew ? 'new-password' : 'current-password'}
        placeholder={isNew ? NEW_PASSWORD_HINT : 'Your password'}
      />
      {isNew && <FieldStep {...secret.again} label="Confirm password" placeholder="Re-enter password" />}
      <SubmitStep error={error} busy={busy && 'Please wait…'}>
        {MODE_NAMES[mode]}
      </SubmitStep>
      <Links>
        <span>
          {isNew ? 'Already have an account? ' : 'No account? '}
          <Button kind="link" onClick={() => switchTo(isNew ? 'signin' : 'signup')}>
            {isNew ? 'Sign in' : 'Create one'}
          </Button>
        </span>
        {!isNew && (
          <Button kind="link" onClick={onForgotPassword}>
            Forgot password?
          </Button>
        )}
      </Links>
    </SignInSheet>
  );
}
