import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { openLibrary } from '../../../test/support/open-library.ts';
import { shellRig } from '../../../test/support/shell-rig.ts';
import { putFiles } from '../../../test/support/temp-folder.ts';
import { moveFavorites } from './settings/favorites.ts';
import { createPreferencesStore } from './settings/preferences-file.ts';
import type { ReplaceShortcuts } from './settings/shortcut-requests.ts';

const jsonIn = (file: string) => JSON.parse(readFileSync(file, 'utf8'));
/**
 * Matches a whole refusal by a part of its message. Under toEqual any further key with a defined
 * value, such as a list, would fail the test.
 */
const failed = (words: string) => ({ ok: false, error: expect.stringContaining(words) });

describe('favourites', () => {
  function withFolders() {
    const rig = shellRig();
    putFiles(rig.root, { 'Plant/Pumps/a': '', 'Lab/Pumps/a': '', 'Lab/Acids/a': '', '.hidden/a': '', file: '' });
    return { ...rig, ...rig.launched() };
  }

  test('are listed by name, as far as they are folders of the open library', async () => {
    const { ask, root, prefsFile } = withFolders();
    putFiles(`${root}-2`, { 'Other/a': '' });
    // Only three of these may come back. The trailing slash makes a second spelling of Lab/Pumps
    // that must collapse into the first, and the dot stands for the root itself. The folder beside
    // the root shares its leading characters, so a prefix test without the separator would let it
    // in. Both Pumps folders sort equal and therefore keep their stored order, Plant before Lab.
    const inRoot = ['Plant/Pumps', 'Lab/Pumps', 'Lab/Pumps/', 'Lab/Acids', 'Gone', '.hidden', 'file', '.'];
    writeFileSync(
      prefsFile,
      JSON.stringify({ favorites: [`${root}-2/Other`, ...inRoot.map((rel) => path.join(root, rel))] }),
    );

    expect(await ask('favorites-list')).toEqual({
      ok: true,
      favorites: [
        { rel: 'Lab/Acids', name: 'Acids' },
        { rel: 'Plant/Pumps', name: 'Pumps' },
        { rel: 'Lab/Pumps', name: 'Pumps' },
      ],
    });
  });

  test('go with their folder when the library renames it', async () => {
    const { ask, root, prefsFile } = withFolders();
    // Lab 2 begins with the same letters as Lab but is not below it, so the rename must leave it
    // alone.
    putFiles(root, { 'Lab 2/a': '' });
    for (const rel of ['Lab', 'Lab/Acids', 'Lab 2']) await ask('favorites-add', { rel });
    // The move goes through a store of its own on the same file, so the rig's list has to pick it
    // up from there.
    const onMoved = (from: string, to: string) => moveFavorites(createPreferencesStore(prefsFile), from, to);
    await openLibrary({ root: () => root, onMoved }).ask('folder-rename', { rel: 'Lab', newName: 'Works' });
    const favorites = ['Works/Acids', 'Lab 2', 'Works'].map((rel) => ({ rel }));
    expect(await ask('favorites-list')).toMatchObject({ favorites });
  });

  test('are added once, survive a page that saves its old settings, and can be removed when their folder is gone', async () => {
    const { ask, root, prefsFile } = withFolders();
    writeFileSync(prefsFile, '{"favorites":["/another/library/Docs"]}');
    await ask('favorites-add', { rel: 'Lab' });
    expect(await ask('favorites-add', { rel: 'Lab' })).toEqual({ ok: true, favorites: [{ rel: 'Lab', name: 'Lab' }] });
    // The empty list plays the outdated copy of a page. It must be dropped while the appearance
    // beside it is saved.
    await ask('prefs-save', { appearance: 'dark', favorites: [] });
    expect(jsonIn(prefsFile)).toMatchObject({
      appearance: 'dark',
      favorites: ['/another/library/Docs', path.join(root, 'Lab')],
    });

    // With the folder gone the list would hide the entry anyway, so the stored file is checked to
    // see that it was really removed.
    rmSync(path.join(root, 'Lab'), { recursive: true });
    await ask('favorites-remove', { rel: 'Lab' });
    expect(jsonIn(prefsFile).favorites).toEqual(['/another/library/Docs']);
  });

  // A missing payload ends at the root itself. The folder .hidden does exist, so its refusal comes
  // from the rule on names and not from the check on disk.
  test.each([
    [undefined, 'The library root is always available.'],
    [{ rel: 'file' }, 'That folder no longer exists.'],
    [{ rel: '.hidden' }, 'Folder names can’t start with a dot.'],
    [{ rel: '../userData' }, ''],
  ])('%j is refused', async (payload, words) => {
    expect(await withFolders().ask('favorites-add', payload)).toEqual(failed(words));
  });
});

test('settings that cannot be read are not passed off as the defaults', async () => {
  const { launched, prefsFile } = shellRig();
  // A folder where the file should be makes reading fail in a way that differs from a file not yet
  // written, which would rightly give the defaults.
  mkdirSync(prefsFile);
  expect(await launched().ask('prefs-get')).toMatchObject({ ok: false });
  expect(await launched().ask('prefs-save', { intro_seen: true })).toMatchObject({ ok: false });
});

test('the agreement is remembered with its time', async () => {
  const { launched, userData } = shellRig();
  const { ask } = launched();
  expect(await ask('eula-get-acceptance')).toEqual({ ok: true, acceptance: null });
  expect(await ask('eula-accept')).toMatchObject({ ok: false });

  const acceptance = { version: '3', acceptedAt: '2026-03-05T12:00:00.000Z' };
  // The strict comparison also rejects a termsVersion key that is present but undefined.
  expect(await ask('eula-accept', '3', '')).toStrictEqual({ ok: true, acceptance });
  await ask('eula-accept', '3', 't1');
  expect(await ask('eula-get-acceptance')).toEqual({ ok: true, acceptance: { ...acceptance, termsVersion: 't1' } });

  // A record cut off in the middle must give ok false, so that it can be told from an agreement
  // never accepted, which is ok true with null.
  writeFileSync(path.join(userData, 'eula_acceptance.json'), '{"vers');
  expect(await ask('eula-get-acceptance')).toMatchObject({ ok: false, acceptance: null });
});

describe('shortcuts', () => {
  const PAIR = { primary: 'F9', secondary: 'Alt+S' };
  // Plays the system's three answers: F1 throws, F2 as the secondary is taken, and other pairs are
  // accepted. The thrown words must not reach the reply.
  const replaceShortcuts: ReplaceShortcuts = ({ primary, secondary }) => {
    if (primary === 'F1') throw new Error('raw words of the system');
    return secondary === 'F2' ? { ok: false, which: 'secondary' } : { ok: true };
  };

  test('a new pair is kept', async () => {
    const { ask } = shellRig({ replaceShortcuts }).launched();
    await ask('update-shortcuts', PAIR);
    expect(await ask('get-shortcuts')).toEqual({ ok: true, ...PAIR });
  });

  test.each([
    [{ primary: 'A', secondary: '' }, 'primary', 'Hold Ctrl'],
    [{ primary: 'F9' }, 'secondary', 'No shortcut was recorded.'],
    [{ primary: 'Alt+S', secondary: 'option+s' }, 'secondary', 'the same shortcut'],
    [{ ...PAIR, secondary: 'F2' }, 'secondary', 'already used by another app'],
    [{ ...PAIR, primary: 'F1' }, undefined, 'The shortcut couldn’t be changed.'],
  ])('%j leaves the old pair in place', async (pair, which, words) => {
    const { ask } = shellRig({ replaceShortcuts }).launched();
    expect(await ask('update-shortcuts', pair)).toEqual({ ...failed(words), which });
    expect(await ask('get-shortcuts')).toEqual({ ok: true, primary: 'Control+D', secondary: 'Control+L' });
  });

  test('a pair that could not be saved is not reported as a success', async () => {
    const { launched, prefsFile } = shellRig({ replaceShortcuts });
    mkdirSync(prefsFile);
    expect(await launched().ask('update-shortcuts', PAIR)).toEqual(failed('couldn’t be saved'));
  });
});

describe('the logo', () => {
  // The eight signature bytes followed by zeros. A size below eight cuts the signature short:
  // png(7) lacks its last byte.
  const png = (size: number) =>
    Uint8Array.from({ length: size }, (_, at) => [137, 80, 78, 71, 13, 10, 26, 10][at] ?? 0);
  // Answers with bytes unlike its input, so the stored file shows which of the two was written. It
  // refuses exactly eight bytes, a bare signature without a picture.
  const sanitizeImage = async (bytes: Uint8Array) =>
    bytes.length > 8 ? Buffer.from('clean') : Promise.reject(new Error('no'));

  test('is stored only as the decoder gave it back', async () => {
    const { launched, userData } = shellRig({ sanitizeImage });
    const logoPath = path.join(userData, 'branding', 'logo.png');
    // 262,144 bytes are 256 times 1024, the largest size still accepted; the table below tries one
    // byte more.
    expect(await launched().ask('branding-set-logo', { bytes: png(262_144) })).toEqual({ ok: true, logoPath });
    expect(readFileSync(logoPath, 'utf8')).toBe('clean');
    await launched().ask('branding-clear-logo');
    expect(readdirSync(path.dirname(logoPath))).toEqual([]);
  });

  test.each([
    ['No bytes provided', 'a text'],
    ['Logo exceeds 256 KB', png(262_145)],
    ['Logo must be a PNG image', png(7)],
    ['That image could not be read', png(8)],
  ])('%s', async (error, bytes) => {
    expect(await shellRig({ sanitizeImage }).launched().ask('branding-set-logo', { bytes })).toEqual({
      ok: false,
      error,
    });
  });
});

// The second column is either the address as the URL parser writes it or the error. Plain http
// passes for port 27431 but not for port 631 on the same machine, and a blob address is refused
// although it contains the accepted one.
test.each([
  ['HTTPS://example.org/a', 'https://example.org/a'],
  [' ht\ntps://example.org', 'https://example.org/'],
  ['mailto:ada@example.org', 'mailto:ada@example.org'],
  ['http://127.0.0.1:27431/privacy', 'http://127.0.0.1:27431/privacy'],
  ['http://127.0.0.1:631/admin', 'URL scheme not allowed'],
  ['blob:http://127.0.0.1:27431/x', 'URL scheme not allowed'],
  ['file:///bin/sh', 'URL scheme not allowed'],
  ['example', 'Invalid URL'],
])('opening %j outside: %s', async (url, outcome) => {
  const { launched, seen } = shellRig();
  const reply = await launched().ask('open-external', url);
  // An error text does not parse as a URL, which selects the expectation. Comparing the opened
  // addresses as well proves that a refused one never reached the system.
  expect([reply, seen.openedUrls]).toEqual(
    URL.canParse(outcome) ? [{ ok: true }, [outcome]] : [{ ok: false, error: outcome }, []],
  );
});

test('plain http is not opened for a service on another computer', async () => {
  // Being the configured service is not enough for plain http when its host is another computer.
  const { ask } = shellRig({ serviceAddress: () => 'http://team.example' }).launched();
  expect(await ask('open-external', 'http://team.example/privacy')).toMatchObject({ ok: false });
});

test('the login item says so when the system did not take it', async () => {
  const { launched, desktop } = shellRig();
  const { ask } = launched();
  await ask('set-login-item', { openAtLogin: true });
  expect(await ask('get-login-item')).toEqual({ ok: true, openAtLogin: true });
  // The system now reports the item as off whatever was set, so the handler has to read the state
  // back to notice.
  vi.spyOn(desktop.system, 'openAtLogin', 'get').mockReturnValue(false);
  expect(await ask('set-login-item', { openAtLogin: true })).toMatchObject({ ok: false });
});

test('a capture trigger is written under the user’s data', async () => {
  const { launched, userData, run } = shellRig();
  await launched().ask('menubar-trigger');
  // The name can be worked out afterwards because the rig's clock has not moved since the request.
  const file = path.join(userData, 'tasks', 'pending', `menubar_capture_${run.clock.now()}.json`);
  expect(jsonIn(file)).toEqual({ action: 'capture', ts: '2026-03-05T12:00:00.000Z' });
});
