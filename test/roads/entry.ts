// The real program, but for the key store: test machines have no key ring, and a test must never touch a real one.

import { createCipheriv, createDecipheriv, createHash, randomBytes } from 'node:crypto';
import type { Vault } from '../../src/desktop/desktop.ts';
import { main } from '../../src/main/main.ts';
import { thisComputer } from '../../src/main/this-computer.ts';

const IV_BYTES = 16;

/** Each home folder is a computer of its own, with a key that the others don't have. */
function vaultOf(home: string): Vault {
  const key = createHash('sha256').update(home).digest();
  return {
    available: () => true,
    seal(text) {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv('aes-256-cbc', key, iv);
      return Buffer.concat([iv, cipher.update(text), cipher.final()]);
    },
    open(bytes) {
      const decipher = createDecipheriv('aes-256-cbc', key, bytes.subarray(0, IV_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(IV_BYTES)), decipher.final()]).toString();
    },
  };
}

const { desktop, run } = thisComputer();
await main({ ...desktop, vault: vaultOf(desktop.life.folder('home')) }, run);
