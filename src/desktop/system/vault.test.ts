/*
 * Tests the vault against a key store in memory that can be locked and counts the dialogs it would
 * show. `start` makes a new vault on the same store, as a restart would, while a second `keyStore`
 * has a key of its own. A vault must be unlocked before it seals or opens.
 */
import { expect, test } from 'vitest';
import { createVault } from './vault.ts';

function keyStore() {
  const store = { secret: null as string | null, locked: false, dialogs: 0 };
  async function unlocked() {
    if (!store.locked) return store;
    // Each attempt on a locked store counts as one dialog.
    store.dialogs++;
    throw new Error('locked');
  }
  /** A new run of the program. */
  const start = () =>
    createVault(() => ({
      getPassword: async () => (await unlocked()).secret,
      setPassword: async (secret) => void Object.assign(await unlocked(), { secret }),
    }));
  return { store, start };
}

test('the vault opens only what its own key sealed, also in a later run', async () => {
  const { start } = keyStore();
  const vault = start();
  expect(vault.available()).toBe(false);
  await vault.unlock();
  const sealed = vault.seal('token é');
  expect(Buffer.from(sealed).includes('token')).toBe(false);
  // A fresh nonce makes each sealing different.
  expect(vault.seal('token é')).not.toEqual(sealed);

  const [later, other] = [start(), keyStore().start()];
  await Promise.all([later.unlock(), other.unlock()]);
  // Reversed bytes fail authentication, and three are too few even for the nonce; both open as an
  // empty text.
  const opened = [sealed, sealed.toReversed(), sealed.subarray(0, 3)].map((bytes) => later.open(bytes));
  expect(opened).toEqual(['token é', '', '']);
  expect(other.open(sealed)).toBe('');
});

test('a locked key store is asked once, and again only for a new sign-in', async () => {
  const { store, start } = keyStore();
  store.locked = true;
  const vault = start();
  // The second call comes before the store has answered, so even `anew` joins the question already
  // asked.
  await Promise.all([vault.unlock(), vault.unlock({ anew: true })]);
  await vault.unlock();
  expect([vault.answered(), vault.available(), store.dialogs]).toEqual([true, false, 1]);
  expect(() => vault.seal('token')).toThrow('no usable key');

  // Now there is an answer but no key, so `anew` asks again and a second dialog is counted.
  await vault.unlock({ anew: true });
  expect(store.dialogs).toBe(2);
  store.locked = false;
  await vault.unlock({ anew: true });
  expect(vault.available()).toBe(true);
});
