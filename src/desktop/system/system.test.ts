import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { userFolders } from '../folders.ts';
import { createSystemActions } from './actions.ts';
import { systemProxy } from './network.ts';
import { createRegistration } from './registration.ts';
import { createVault } from './vault.ts';

function keyStore() {
  const store = { secret: null as string | null, locked: false };
  // The lock is looked at whenever the entry is opened, so a test can change it midway.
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

/**
 * One setting to a line, as schema, key and value. The http host is empty while https has one, so
 * the two must be kept apart.
 */
const GNOME = ["mode 'manual'", "ignore-hosts ['*.plant']"]
  .map((line) => `org.gnome.system.proxy ${line}\n`)
  .concat(
    "org.gnome.system.proxy.http host ''\norg.gnome.system.proxy.https host 'gate'\norg.gnome.system.proxy.https port 81",
  )
  .join('');

// The same proxy is described in four ways: by variables, GNOME settings, macOS output and Windows
// registry output with its CRLF line ends. One expectation serves them all.
test.each<[NodeJS.Platform, NodeJS.ProcessEnv, string]>([
  ['linux', { HTTPS_PROXY: 'gate:81', no_proxy: '*.plant' }, ''],
  ['linux', {}, GNOME],
  [
    'darwin',
    {},
    '  ExceptionsList : <array> {\n    0 : *.plant\n  }\n  HTTPSEnable : 1\n  HTTPSPort : 81\n  HTTPSProxy : gate',
  ],
  [
    'win32',
    {},
    '  ProxyEnable  REG_DWORD  0x1\r\n  ProxyServer  REG_SZ  https=gate:81\r\n  ProxyOverride  REG_SZ  *.plant',
  ],
])('the proxy of %s is found, and never used for this computer', (platform, env, printed) => {
  expect(systemProxy(env, platform, () => printed)).toEqual({
    http_proxy: '',
    https_proxy: 'http://gate:81',
    no_proxy: 'localhost,127.0.0.1,[::1],*.plant',
  });
  // With no variables and a tool that fails, there is no proxy to report, which is null and not a
  // record of empty strings.
  expect(systemProxy({}, platform, () => null)).toBeNull();
});

function onLinux(home = tempFolder()) {
  // The mock is typed to allow null so that a test can make the tool fail.
  const tool = vi.fn((..._words: string[]): string | null => '');
  const registration = createRegistration('linux', {
    name: 'Ostrel',
    command: ['/opt/node', '/my 100% "$apps"/start.ts'],
    icon: '/icon.png',
    fileTypes: [{ extension: 'ostrel', mediaType: 'application/x-ostrel', label: 'SOP' }],
    folders: userFolders('Ostrel', { OSTREL_HOME: home }, 'linux'),
    tool,
  });
  return { home, tool, registration, system: createSystemActions('linux', registration) };
}

test('links and files get a desktop entry, about which the desktop is told until it has listened', () => {
  const { home, tool, registration } = onLinux();
  tool.mockReturnValue(null);
  expect(registration.claimLinks('ostrel')).toBe(false);
  tool.mockClear().mockReturnValue('');
  expect([registration.claimLinks('ostrel'), registration.claimLinks('ostrel')]).toEqual([true, true]);
  // Three claims were made, but the calls were cleared after the first, and the third stops at the
  // unchanged file, so one call is left.
  expect(tool.mock.calls.filter(([command]) => command === 'xdg-mime')).toEqual([
    ['xdg-mime', 'default', 'ostrel.desktop', 'x-scheme-handler/ostrel', 'application/x-ostrel'],
  ]);
  expect(readFileSync(path.join(home, '.local/share/applications/ostrel.desktop'), 'utf8')).toContain(
    String.raw`Exec=/opt/node "/my 100%% \\"\\$apps\\"/start.ts" %u`,
  );
});

test('the login item goes on and off, and throws where it cannot be written', () => {
  const { home, system } = onLinux();
  system.openAtLogin = true;
  // The login entry lies in its own folder, apart from the one in `applications`, though both have
  // the same file name.
  expect([system.openAtLogin, readdirSync(path.join(home, '.config/autostart'))]).toEqual([true, ['ostrel.desktop']]);
  system.openAtLogin = false;
  expect(system.openAtLogin).toBe(false);
  // With a file where the folder `.config` belongs, making `autostart` fails, and the error
  // reaches whoever set the property.
  expect(() => Object.assign(onLinux(tempFolder({ '.config': '' })).system, { openAtLogin: true })).toThrow();
});

test.runIf(process.platform === 'linux')(
  'the Trash takes exactly what is named, and a missing file fails',
  async () => {
    const { home, system } = onLinux(tempFolder({ '[a]/inner.txt': 'words', a: '' }));
    // The Trash lies beneath `XDG_DATA_HOME`, so this keeps the test out of the person's own. The
    // variables are restored even when an expectation fails.
    vi.stubEnv('HOME', home).stubEnv('XDG_DATA_HOME', path.join(home, 'share'));
    onTestFinished(() => void vi.unstubAllEnvs());
    await system.toTrash(path.join(home, '[a]'));
    const trash = path.join(home, 'share/Trash/files');
    expect(readFileSync(path.join(trash, readdirSync(trash).join(), 'inner.txt'), 'utf8')).toBe('words');
    expect(existsSync(path.join(home, 'a'))).toBe(true);
    // The first call moved the folder away, so the same path is now the missing file.
    await expect(system.toTrash(path.join(home, '[a]'))).rejects.toMatchObject({ code: 'ENOENT' });
  },
);
