// A new password, typed twice: for a new account, after a reset, and in the settings.

import { useState } from 'react';
import { MIN_PASSWORD_LENGTH } from '../../../shared/account-rules.ts';

export const NEW_PASSWORD_HINT = `Min. ${MIN_PASSWORD_LENGTH} characters`;

const REFUSALS = {
  tooShort: `Password must be at least ${MIN_PASSWORD_LENGTH} characters`,
  different: "Passwords don't match",
};

/** `first` and `again` are what the two fields share; each form adds its labels. */
export function useNewPassword(refusals = REFUSALS) {
  const [password, setPassword] = useState('');
  const [confirmation, setConfirmation] = useState('');
  const secret = { type: 'password', autoComplete: 'new-password' };

  return {
    password,
    first: { ...secret, value: password, onChange: setPassword },
    again: { ...secret, value: confirmation, onChange: setConfirmation },
    /** Why it cannot be taken; undefined when it can. */
    refusal() {
      if (password.length < MIN_PASSWORD_LENGTH) return refusals.tooShort;
      return password === confirmation ? undefined : refusals.different;
    },
    forget() {
      setPassword('');
      setConfirmation('');
    },
  };
}
