import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { shellRig } from '../../../test/support/shell-rig.ts';

test.each([
  ['HTTPS://example.org/a', 'https://example.org/a'],
  [' ht\ntps://example.org', 'https://example.org/'],
  ['mailto:ada@example.org', 'mailto:ada@example.org'],
  ['http://127.0.0.1:27431/privacy', 'http://127.0.0.1:27431/privacy'],
  ['/org', 'http://127.0.0.1:27431/org'],
  ['/auth/logout', 'Invalid URL'],
  ['http://127.0.0.1:631/admin', 'URL scheme not allowed'],
  ['blob:http://127.0.0.1:27431/x', 'URL scheme not allowed'],
  ['file:///bin/sh', 'URL scheme not allowed'],
  ['example', 'Invalid URL'],
])('opening %j outside: %s', async (url, outcome) => {
  const { launched, seen } = shellRig();
  const reply = await launched().ask('open-external', url);
  expect([reply, seen.openedUrls]).toEqual(
    URL.canParse(outcome) ? [{ ok: true }, [outcome]] : [{ ok: false, error: outcome }, []],
  );
});

test('plain http is not opened for a service on another computer', async () => {
  const { ask } = shellRig({ serviceAddress: () => 'http://team.example' }).launched();
  expect(await ask('open-external', 'http://team.example/privacy')).toMatchObject({ ok: false });
});

test('an address that no program opens is told', async () => {
  const { launched, desktop } = shellRig();
  const { ask } = launched();
  vi.spyOn(desktop.system, 'openUrl').mockRejectedValue(new Error('no mail program'));
  expect(await ask('open-external', 'mailto:ada@example.org')).toMatchObject({ ok: false });
});

test('the login item says so when the system did not take it', async () => {
  const { launched, desktop } = shellRig();
  const { ask } = launched();
  await ask('set-login-item', { openAtLogin: true });
  expect(await ask('get-login-item')).toEqual({ ok: true, openAtLogin: true });
  vi.spyOn(desktop.system, 'openAtLogin', 'get').mockReturnValue(false);
  expect(await ask('set-login-item', { openAtLogin: true })).toMatchObject({ ok: false });
});

test('a capture trigger is written under the user’s data', async () => {
  const { launched, userData, run } = shellRig();
  await launched().ask('menubar-trigger');
  const file = path.join(userData, 'tasks', 'pending', `menubar_capture_${run.clock.now()}.json`);
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ action: 'capture', ts: '2026-03-05T12:00:00.000Z' });
});
