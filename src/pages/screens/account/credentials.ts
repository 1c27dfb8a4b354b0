// What the sign-in forms test and tidy before they send anything.

import { MIN_PASSWORD_LENGTH } from '../../../shared/account-rules.ts';

export const NEW_PASSWORD_HINT = `Min. ${MIN_PASSWORD_LENGTH} characters`;

export function tidyEmail(typed: string): string {
  return typed.trim().toLowerCase();
}

export function newPasswordRefusal(password: string, confirmation: string): string | undefined {
  if (password.length < MIN_PASSWORD_LENGTH) return `Password must be at least ${MIN_PASSWORD_LENGTH} characters`;
  return password === confirmation ? undefined : "Passwords don't match";
}
