// Seals texts with a key that only the system's key store holds. Without such a store there is no vault:
// a key kept in a file would protect nothing.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { codedError } from '../../shared/errors.ts';
import type { Vault } from '../desktop.ts';

/** One secret in a key store. Both calls throw when the store cannot be reached. */
export interface KeyEntry {
  getPassword(): string | null;
  setPassword(secret: string): void;
}

const CIPHER = 'aes-256-gcm';
const BYTES = Object.freeze({ key: 32, nonce: 12, tag: 16 });

export function systemKeyEntry(name: string): KeyEntry {
  const { Entry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring');
  // Linux has a second store, in the kernel, but that forgets everything at a restart.
  return new Entry(name, 'vault key', { linux: { store: 'secret-service' } });
}

export function createVault(openEntry: () => KeyEntry): Vault {
  function key(): Buffer {
    const entry = openEntry();
    if (entry.getPassword() === null) entry.setPassword(randomBytes(BYTES.key).toString('hex'));
    const kept = Buffer.from(entry.getPassword() ?? '', 'hex');
    if (kept.length !== BYTES.key) throw codedError('NO_VAULT', 'The key store holds no usable key.');
    return kept;
  }

  return {
    available() {
      try {
        key();
        return true;
      } catch {
        return false;
      }
    },
    seal(text) {
      const nonce = randomBytes(BYTES.nonce);
      const cipher = createCipheriv(CIPHER, key(), nonce);
      return Buffer.concat([nonce, cipher.update(text, 'utf8'), cipher.final(), cipher.getAuthTag()]);
    },
    open(bytes) {
      const secret = key();
      try {
        const decipher = createDecipheriv(CIPHER, secret, bytes.subarray(0, BYTES.nonce), { authTagLength: BYTES.tag });
        decipher.setAuthTag(bytes.subarray(-BYTES.tag));
        return Buffer.concat([decipher.update(bytes.subarray(BYTES.nonce, -BYTES.tag)), decipher.final()]).toString();
      } catch {
        return '';
      }
    },
  };
}
