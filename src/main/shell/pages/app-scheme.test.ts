import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeProfile } from '../../../../test/support/fake-desktop.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { serveAppScheme } from './app-scheme.ts';

async function request(url: string, method = 'GET') {
  const names = [
    'dist/pages/index.html',
    'dist/pages/a b.PNG',
    'dist/pages/x.bin',
    'dist/pages/.env',
    'dist/pages/assets/a.js',
    'package.json',
    'dist/pages/setup/assets/font.woff2',
    'assets/icon.png',
  ];
  const app = tempFolder(Object.fromEntries(names.map((name) => [name, name])));
  symlinkSync('index.html', path.join(app, 'dist/pages/link.html'));
  const profile = fakeProfile();
  const logged: string[] = [];
  serveAppScheme(profile, app, (line) => logged.push(line));
  const response = await profile.answers.get('ostrel-app')?.(new Request(url, { method }));
  return {
    status: response?.status,
    headers: Object.fromEntries(response?.headers ?? []),
    body: await response?.text(),
    logged,
  };
}

test.each([
  ['app/index.html?theme=dark', 'dist/pages/index.html', 'text/html; charset=utf-8'],
  ['app/assets/a.js', 'dist/pages/assets/a.js', 'text/javascript; charset=utf-8'],
  ['app/a%20b.PNG', 'dist/pages/a b.PNG', 'image/png'],
  ['app/x.bin', 'dist/pages/x.bin', 'application/octet-stream'],
  ['setup/assets/font.woff2', 'dist/pages/setup/assets/font.woff2', 'font/woff2'],
])('%s is served', async (address, body, type) => {
  const headers = { 'content-type': type, 'x-content-type-options': 'nosniff', 'cache-control': 'no-cache' };
  expect(await request(`ostrel-app://${address}`)).toEqual({ status: 200, body, headers, logged: [] });
});

test.each([
  'app',
  'app/assets',
  'app/assets/',
  'app/.env',
  'app/link.html',
  'app/..%2F..%2Fpackage.json',
  'app/assets%5Ca.js',
  'app/index.html%00',
  'app/%E0%A4',
  'app:1/index.html',
  'other/index.html',
  'setup/package.json',
  'setup/assets/icon.png',
  'setup/index.html',
])('%s is not', async (address) => {
  expect(await request(`ostrel-app://${address}`)).toMatchObject({
    status: 404,
    body: '',
    logged: ['[app-scheme] refused GET (404)'],
  });
});

test('HEAD tells the size, and no other method is answered', async () => {
  expect(await request('ostrel-app://app/x.bin', 'HEAD')).toMatchObject({
    status: 200,
    body: '',
    headers: { 'content-length': '16' },
  });
  expect(await request('ostrel-app://app/index.html', 'POST')).toMatchObject({ status: 405, body: '' });
});
