import { expect, test } from 'vitest';
import { createVault } from './vault.ts';

function keyStore() {
  const store = { secret: null as string | null, locked: false };
  const vault = createVault(() => {
    if (store.locked) throw new Error('locked');
    return { getPassword: () => store.secret, setPassword: (secret) => Object.assign(store, { secret }) };
  });
  return { store, vault };
}

test('the vault opens only what its own key sealed, and nothing while the store is locked', () => {
  const { store, vault } = keyStore();
  const sealed = vault.seal('token é');
  expect(Buffer.from(sealed).includes('token')).toBe(false);
  expect(vault.seal('token é')).not.toEqual(sealed);
  expect([vault.open(sealed), vault.open(sealed.toReversed()), vault.open(sealed.subarray(0, 3))]).toEqual([
    'token é',
    '',
    '',
  ]);
  expect(keyStore().vault.open(sealed)).toBe('');

  store.locked = true;
  expect(vault.available()).toBe(false);
  expect(() => vault.open(sealed)).toThrow('locked');
  store.locked = false;
  expect([vault.available(), vault.open(sealed)]).toEqual([true, 'token é']);
});
