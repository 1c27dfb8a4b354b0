// What stands for a sign-in wherever the token itself must not be kept: its fingerprint. Whatever was fetched or
// chosen under another fingerprint counts as absent, so one account never sees another's.

import { createHash } from 'node:crypto';

/** Null while nobody is signed in. */
export type SessionKey = () => string | null;

const tokenFingerprint = (label: string, token: string): string =>
  createHash('sha256').update(`${label}${token}`).digest('hex');

/** It is asked before every write and every read of the settings, so the last one is kept. */
export function sessionKeyOf(label: string, getToken: () => string | null): SessionKey {
  let last: { token: string; key: string } | null = null;
  return () => {
    const token = getToken();
    if (token !== last?.token) last = token ? { token, key: tokenFingerprint(label, token) } : null;
    return last?.key ?? null;
  };
}
