// The forms that a stored sign-in token can have. Only the envelope is ever written.

import { isUtf8 } from 'node:buffer';
import type { Vault } from '../../../desktop/desktop.ts';

const ENVELOPE_HEADER = Buffer.from('OSTREL_AUTH_V2\n');
export const PLAUSIBLE_TOKEN = /^[\x21-\x7e]{16,512}$/;
/** What older versions kept in the clear. */
const PLAINTEXT_TOKEN = /^[0-9a-f]{64}$/i;
const CONTROL_CHARS = /[^\P{Cc}\t\n\r]/u;

export type OpenedToken =
  | { state: 'token'; token: string; olderForm: boolean }
  /** The key store can't or won't open it now, and may later: the file is worth keeping. */
  | { state: 'locked' }
  | { state: 'undecryptable' }
  | { state: 'clear-text' };

export function isAvailable(vault: Vault): boolean {
  try {
    return vault.available();
  } catch {
    return false;
  }
}

/**
 * Seals the service's address in with each token, so that another service is never shown it: under another address
 * it does not open. Null is this computer's own service, whatever its port; its tokens are sealed alone.
 */
export function vaultOfService(vault: Vault, address: string | null): Vault {
  // No token holds a blank, so one that is left with its ending is no token.
  const ending = address === null ? '' : ` ${address}`;
  return {
    ...vault,
    seal: (token) => vault.seal(token + ending),
    open(bytes) {
      const text = vault.open(bytes);
      return text.endsWith(ending) ? text.slice(0, text.length - ending.length) : '';
    },
  };
}

export const sealToken = (vault: Vault, token: string): Buffer => Buffer.concat([ENVELOPE_HEADER, vault.seal(token)]);

export const isEnvelope = (bytes: Buffer): boolean => bytes.subarray(0, ENVELOPE_HEADER.length).equals(ENVELOPE_HEADER);

export function openToken(vault: Vault, bytes: Buffer): OpenedToken {
  if (isEnvelope(bytes)) return decrypt(vault, bytes.subarray(ENVELOPE_HEADER.length), false);
  if (!isUtf8(bytes) || CONTROL_CHARS.test(bytes.toString())) return decrypt(vault, bytes, true);
  const token = bytes.toString().trim();
  const adoptable = PLAINTEXT_TOKEN.test(token) && isAvailable(vault);
  return adoptable ? { state: 'token', token, olderForm: true } : { state: 'clear-text' };
}

function decrypt(vault: Vault, sealed: Buffer, olderForm: boolean): OpenedToken {
  if (!isAvailable(vault)) return { state: 'locked' };
  try {
    const token = vault.open(sealed);
    return PLAUSIBLE_TOKEN.test(token) ? { state: 'token', token, olderForm } : { state: 'undecryptable' };
  } catch {
    return { state: 'locked' };
  }
}
