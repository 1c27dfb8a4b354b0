// Seals texts with a key that only the system's key store holds. Without such a store there is no vault:
// a key kept in a file would protect nothing.

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { createRequire } from 'node:module';
import { codedError } from '../../shared/errors.ts';
import type { Vault } from '../desktop.ts';

/** One secret in a key store. Both calls fail when the store cannot be reached, or the person keeps it locked. */
export interface KeyEntry {
  getPassword(): Promise<string | null>;
  setPassword(secret: string): Promise<void>;
}

const CIPHER = 'aes-256-gcm';
const BYTES = Object.freeze({ key: 32, nonce: 12, tag: 16 });

export function systemKeyEntry(name: string): KeyEntry {
  const { AsyncEntry }: typeof import('@napi-rs/keyring') = createRequire(import.meta.url)('@napi-rs/keyring');
  // Linux has a second store, in the kernel, but that forgets everything at a restart.
  return new AsyncEntry(name, 'vault key', { linux: { store: 'secret-service' } });
}

async function keyIn(entry: KeyEntry): Promise<Buffer | null> {
  if ((await entry.getPassword()) === null) await entry.setPassword(randomBytes(BYTES.key).toString('hex'));
  const kept = Buffer.from((await entry.getPassword()) ?? '', 'hex');
  return kept.length === BYTES.key ? kept : null;
}

/** The store is asked once: where it is locked, each question would put a dialog before the person. */
export function createVault(openEntry: () => KeyEntry): Vault {
  let asking: Promise<void> | null = null;
  let answered = false;
  let kept: Buffer | null = null;

  async function ask(): Promise<void> {
    kept = await Promise.try(() => keyIn(openEntry())).catch(() => null);
    answered = true;
  }

  function key(): Buffer {
    if (!kept) throw codedError('NO_VAULT', 'The key store has given no usable key.');
    return kept;
  }

  return {
    unlock({ anew = false } = {}) {
      if (anew && answered && !kept) asking = null;
      asking ??= ask();
      return asking;
    },
    answered: () => answered,
    available: () => kept !== null,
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
