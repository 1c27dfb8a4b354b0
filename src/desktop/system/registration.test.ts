/*
 * Checks link claims, login items, the Trash and the opening of addresses in temporary home
 * folders, with a mock in place of the system's tools. `registrationOn` builds a registration and
 * the actions that use it around one home, and hands back the mock so that a test can choose its
 * answers and count its calls. The platform is an argument, so the Windows branch needs no
 * Windows. The last two tests go past the mock, because the actions are never given it, and so run
 * only on Linux.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { userFolders } from '../folders.ts';
import { createSystemActions } from './actions.ts';
import { createRegistration } from './registration.ts';

function registrationOn(platform: NodeJS.Platform, home = tempFolder()) {
  // An empty string counts as success, since only null means that a tool failed.
  const tool = vi.fn((..._words: string[]): string | null => '');
  const registration = createRegistration(platform, {
    name: 'Ostrel',
    command: ['/opt/node', '/my 100% "$apps"/start.ts'],
    icon: '/icon.png',
    fileTypes: [{ extension: 'ostrel', mediaType: 'application/x-ostrel', label: 'SOP' }],
    folders: userFolders('Ostrel', { OSTREL_HOME: home }, 'linux'),
    tool,
  });
  return { home, tool, registration, system: createSystemActions(platform, registration) };
}

const onLinux = (home?: string) => registrationOn('linux', home);

test('links and files get a desktop entry, about which the desktop is told until it has listened', () => {
  const { home, tool, registration } = onLinux();
  // The refused claim leaves a marked entry on disk. The first of the next two claims therefore
  // tells the desktop again, and the second finds its own text unchanged, which makes one
  // `xdg-mime` call in all.
  tool.mockReturnValue(null);
  expect(registration.claimLinks('ostrel')).toBe(false);
  tool.mockClear().mockReturnValue('');
  expect([registration.claimLinks('ostrel'), registration.claimLinks('ostrel')]).toEqual([true, true]);
  expect(tool.mock.calls.filter(([command]) => command === 'xdg-mime')).toEqual([
    ['xdg-mime', 'default', 'ostrel.desktop', 'x-scheme-handler/ostrel', 'application/x-ostrel'],
  ]);
  expect(readFileSync(path.join(home, '.local/share/applications/ostrel.desktop'), 'utf8')).toContain(
    String.raw`Exec=/opt/node "/my 100%% \\"\\$apps\\"/start.ts" %u`,
  );
});

test('Windows opens links and double-clicked files with the program, and is told once', () => {
  const { tool, registration } = registrationOn('win32');
  const registry = new Map<string, string>();
  tool.mockImplementation((_reg, verb = '', key = '', ...rest) => {
    // The data follows `/d`, so the map keeps one value for each key. A query for a key not yet
    // added falls through to null, as a failed `reg query` would.
    if (verb === 'add') registry.set(key, rest[rest.indexOf('/d') + 1] ?? '');
    return registry.get(key) ?? null;
  });
  expect(registration.claimLinks('ostrel')).toBe(true);
  const classes = 'HKCU\\Software\\Classes';
  const command = '"/opt/node" "/my 100% "$apps"/start.ts" "%1"';
  expect(Object.fromEntries(registry)).toMatchObject({
    [`${classes}\\ostrel\\shell\\open\\command`]: command,
    [`${classes}\\.ostrel`]: 'Ostrel.ostrel',
    [`${classes}\\Ostrel.ostrel\\shell\\open\\command`]: command,
  });
  // The second claim needs a single query: the open command of the last file type is already
  // there.
  tool.mockClear();
  expect([registration.claimLinks('ostrel'), tool.mock.calls.length]).toEqual([true, 1]);
});

test('the login item goes on and off, and throws where it cannot be written', () => {
  const { home, system } = onLinux();
  system.openAtLogin = true;
  expect([system.openAtLogin, readdirSync(path.join(home, '.config/autostart'))]).toEqual([true, ['ostrel.desktop']]);
  system.openAtLogin = false;
  expect(system.openAtLogin).toBe(false);
  // Here `.config` is a file, so the autostart folder cannot be made beneath it. `Object.assign`
  // runs the setter inside an expression.
  expect(() => Object.assign(onLinux(tempFolder({ '.config': '' })).system, { openAtLogin: true })).toThrow();
});

test.runIf(process.platform === 'linux')(
  'the Trash takes exactly what is named, and a missing file fails',
  async () => {
    // As a glob, `[a]` would match its neighbour `a`, which has to survive.
    const { home, system } = onLinux(tempFolder({ '[a]/inner.txt': 'words', a: '' }));
    vi.stubEnv('HOME', home).stubEnv('XDG_DATA_HOME', path.join(home, 'share'));
    onTestFinished(() => void vi.unstubAllEnvs());
    await system.toTrash(path.join(home, '[a]'));
    const trash = path.join(home, 'share/Trash/files');
    // `join()` yields the name of a sole entry; with several, the path would not exist and the
    // read would fail.
    expect(readFileSync(path.join(trash, readdirSync(trash).join(), 'inner.txt'), 'utf8')).toBe('words');
    expect(existsSync(path.join(home, 'a'))).toBe(true);
    await expect(system.toTrash(path.join(home, '[a]'))).rejects.toMatchObject({ code: 'ENOENT' });
  },
);

test.runIf(process.platform === 'linux')('an address that no program opens is a failure', async () => {
  // The program `false` exits with a failure whatever address it is given.
  vi.stubEnv('BROWSER', 'false');
  onTestFinished(() => void vi.unstubAllEnvs());
  await expect(onLinux().system.openUrl('nobodys-scheme:x')).rejects.toThrow('opener failed');
});
