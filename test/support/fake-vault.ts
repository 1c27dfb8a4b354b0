import type { Vault } from '../../src/desktop/desktop.ts';

export interface FakeVault extends Vault {
  /** "locked" says that it is available, and then throws. */
  state: 'open' | 'locked' | 'missing';
}

/** A key store whose sealed bytes are neither the text nor text at all. */
export function fakeVault(state: FakeVault['state'] = 'open'): FakeVault {
  function flipped(bytes: Uint8Array): Buffer {
    if (vault.state !== 'open') throw new Error('the key store refuses');
    return Buffer.from(bytes.map((byte) => byte ^ 0xff));
  }
  const vault: FakeVault = {
    state,
    unlock: async () => {},
    answered: () => true,
    available: () => vault.state !== 'missing',
    seal: (text) => flipped(Buffer.from(text)),
    open: (bytes) => flipped(bytes).toString(),
  };
  return vault;
}
