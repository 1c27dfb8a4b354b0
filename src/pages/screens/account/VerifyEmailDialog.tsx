// Confirms the account's address with a code. The sixth digit sends it.

import { useEffect, useState } from 'react';
import { useApp } from '../../commands/context.ts';
import { Button } from '../../ui/Button.tsx';
import { FieldStep, Headline, Links, OutboxNote, SignInSheet, SubmitStep } from './SignInSheet.tsx';
import { useRequest } from './use-request.ts';

/**
 * Takes a code, sends it once it is complete, and offers a new one with a wait between requests.
 * Typing and the submit button both end in verify, which drops a code that is too short. Verifying
 * and resending are separate requests, so asking for a new code does not lock the field, but they
 * share one error line in which the resend's error comes first.
 */
const CODE_LENGTH = 6;
const RESEND_WAIT_S = 60;

interface VerifyEmailDialogProps {
  email: string;
  onVerifySuccess(): Promise<void>;
  onSignOut(): void;
}

/**
 * Each second is its own timer: the effect runs again whenever seconds changes and stops at 0.
 * What clock.after returns becomes the effect's cleanup, so it must cancel the timer.
 */
function useCountdown() {
  const { clock } = useApp();
  const [seconds, setSeconds] = useState(0);
  useEffect(() => (seconds > 0 ? clock.after(1000, () => setSeconds(seconds - 1)) : undefined), [clock, seconds]);
  return [seconds, setSeconds] as const;
}

export function VerifyEmailDialog({ email, onVerifySuccess, onSignOut }: VerifyEmailDialogProps) {
  const { bridge } = useApp();
  const [code, setCode] = useState('');
  const [wait, setWait] = useCountdown();
  const verifying = useRequest();
  const resending = useRequest();

  function verify(digits: string) {
    if (digits.length < CODE_LENGTH) return;
    void verifying.run(async () => {
      const reply = await bridge.authVerifyEmail(email, digits);
      // The parent's work is awaited inside the request, so the form stays busy until it is done.
      // void turns the result into undefined, which means no error.
      if (reply.ok) return void (await onVerifySuccess());
      // Tested before the general error, so an expired code gets this advice even if the reply has
      // a text of its own.
      if (reply.expired) return 'That code expired. Hit "Resend code" below to get a fresh one.';
      return reply.error || 'Wrong code — double-check your email and try again';
    });
  }

  // The field has no length limit of its own: it would cut a pasted "204 816" before the blank is taken out.
  function type(text: string) {
    // "204 816" becomes "204816", and "12345678" is cut to "123456".
    const digits = text.replace(/\D/g, '').slice(0, CODE_LENGTH);
    // A letter, a blank or a seventh digit changes nothing and stops here; otherwise it would send
    // the same code again.
    if (digits === code) return;
    setCode(digits);
    verifying.setError(null);
    resending.setError(null);
    // Given the new digits, because code still holds the old value until the next render.
    verify(digits);
  }

  async function resend() {
    const reply = await bridge.authResendVerification(email);
    // The wait starts after any answer, ok or not. A call that rejects skips this line, so the
    // user can try again at once.
    setWait(RESEND_WAIT_S);
    return reply.ok ? undefined : "Couldn't send a new code — try again in a moment";
  }

  return (
    <SignInSheet label="Check your inbox" onSubmit={() => verify(code)}>
      <Headline title="Check your inbox">
        We sent a 6-digit code to <b>{email}</b>. Enter it below to confirm your account.
      </Headline>
      <OutboxNote email={email} kind="verify" />
      <FieldStep
        data-autofocus
        className="sign-in-code"
        label="Verification code"
        inputMode="numeric"
        autoComplete="one-time-code"
        placeholder="000000"
        readOnly={verifying.busy}
        value={code}
        onChange={type}
      />
      <SubmitStep
        error={resending.error ?? verifying.error}
        busy={verifying.busy && 'Verifying…'}
        disabled={code.length < CODE_LENGTH}
      >
        Verify
      </SubmitStep>
      <Links>
        <Button
          kind="link"
          busy={resending.busy ? 'Sending…' : wait > 0 && `Resend in ${wait}s`}
          onClick={() => resending.run(resend)}
        >
          Resend code
        </Button>
        <Button kind="link" onClick={onSignOut}>
          Sign out
        </Button>
      </Links>
    </SignInSheet>
  );
}
