import { readdirSync, readFileSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeVault } from '../../../../test/support/fake-vault.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { createAuthStorage, diskTokenFiles } from './auth-storage.ts';

const TOKEN = 'a-token-of-the-service';
const HEX = 'aB'.repeat(32);
const sealed = (text: string) => fakeVault().seal(text);
const envelope = (text: string) => Buffer.concat([Buffer.from('OSTREL_AUTH_V2\n'), sealed(text)]);
const fail = () => {
  throw new Error('held by a scanner');
};

function computer(stored: Record<string, string | Uint8Array> = {}, vault = fakeVault()) {
  const userDataDir = tempFolder(stored);
  const warnings: string[] = [];
  return {
    vault,
    warnings,
    file: path.join(userDataDir, 'auth.bin'),
    names: () => readdirSync(userDataDir),
    /** A new run of the program. */
    start: (faults: Partial<typeof diskTokenFiles> = {}) =>
      createAuthStorage({
        vault,
        userDataDir,
        warn: (line) => warnings.push(line),
        files: { ...diskTokenFiles, ...faults },
      }),
  };
}

test('a token lasts over a restart, sealed and for the owner alone, until it is cleared', () => {
  const { start, file, names, vault } = computer();
  expect(start().saveToken(TOKEN)).toBe(true);
  expect(readFileSync(file)).toEqual(envelope(TOKEN));
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);

  const store = start();
  store.loadToken();
  vault.state = 'locked';
  expect(store.loadToken()).toBe(TOKEN);
  store.clearToken();
  expect([store.loadToken(), store.hasStored(), names()]).toEqual([null, false, []]);
});

test.each([
  ['clear text of an older version', `${HEX}\n`, 'open', HEX, envelope(HEX)],
  ['the same without a key store', `${HEX}\n`, 'missing', null, null],
  ['the same when it cannot be sealed', `${HEX}\n`, 'locked', null, null],
  ['other clear text', HEX.slice(1), 'open', null, null],
  ['sealed bytes without the header', sealed(TOKEN), 'open', TOKEN, envelope(TOKEN)],
  ['the same without a key store', sealed(TOKEN), 'missing', null, sealed(TOKEN)],
  ['an envelope without a key store', envelope(TOKEN), 'missing', null, envelope(TOKEN)],
  ['an envelope of too short a text', envelope('x'.repeat(15)), 'open', null, null],
  ['an envelope of a text with a blank', envelope(`${TOKEN} x`), 'open', null, null],
] as const)('reading %s', (_, stored, state, token, left) => {
  const { start, file, names } = computer({ 'auth.bin': stored }, fakeVault(state));
  expect(start().loadToken()).toBe(token);
  expect(names().length > 0 ? readFileSync(file) : null).toEqual(left);
});

test('a key store that is locked for a moment does not cost the sign-in', () => {
  const { start, vault } = computer({ 'auth.bin': envelope(TOKEN) }, fakeVault('locked'));
  const store = start();
  expect([store.loadToken(), store.hasStored()]).toEqual([null, true]);
  vault.state = 'open';
  expect(store.loadToken()).toBe(TOKEN);
});

test.each([
  ['there is no key store', 'missing', {}],
  ['the key store fails', 'locked', {}],
  ['the disk is full', 'open', { write: fail }],
] as const)('when %s the token lives in memory, and the one before it does not come back', (_, state, faults) => {
  const { start, names, warnings } = computer({ 'auth.bin': envelope(HEX) }, fakeVault(state));
  const store = start(faults);
  expect([store.saveToken(TOKEN), store.saveToken(TOKEN), store.loadToken()]).toEqual([false, false, TOKEN]);
  expect(names()).toEqual([]);
  expect(warnings).toEqual([expect.stringContaining('memory only')]);
});

test.each([
  ['removed', { remove: fail }],
  ['removed or emptied', { remove: fail, empty: fail }],
])('a sign-out holds although the file cannot be %s', (_, faults) => {
  const { start } = computer({ 'auth.bin': envelope(TOKEN) });
  const store = start(faults);
  store.clearToken();
  expect([store.loadToken(), start(faults).loadToken()]).toEqual([null, null]);

  start().saveToken(HEX);
  expect(start().loadToken()).toBe(HEX);
});

test('the old slot outlasts a locked key store, and holds nothing but a sealed token', () => {
  const { start, vault, names } = computer({ 'auth-old.bin': sealed(TOKEN) });
  const { oldToken } = start();
  expect([oldToken.load(), oldToken.has()]).toEqual([null, false]);

  oldToken.save(TOKEN);
  vault.state = 'locked';
  expect(oldToken.load()).toBeNull();
  vault.state = 'open';
  expect(oldToken.load()).toBe(TOKEN);
  expect([oldToken.save('x'.repeat(513)), names()]).toEqual([false, []]);
});
