/*
 * One table of addresses goes through fileRequestAllowed, each with the files it may reach and the
 * expected verdict.
 */
import { expect, test } from 'vitest';
import { type AllowedFiles, fileRequestAllowed } from './file-requests.ts';

const LINUX: AllowedFiles = { platform: 'linux', dirs: ['/app/fonts'], files: ['/tmp/print.html'] };
/**
 * The platform is passed in, so the Windows row runs on any machine; there "c:/app" has to match
 * "C:\App", while the Linux row with "Fonts" must fail.
 */
const WINDOWS: AllowedFiles = { platform: 'win32', dirs: ['C:\\App\\Fonts'] };

test.each<[string, AllowedFiles, boolean]>([
  ['data:text/plain,a', {}, true],
  [' FILE:///etc/passwd', {}, false],
  ['file:///app/fonts/a.ttf', LINUX, true],
  ['file:///tmp/print.html?x#y', LINUX, true],
  ['file:///app/fonts', LINUX, false],
  ['file:///app/fonts-private/a.ttf', LINUX, false],
  ['file:///app/fonts/../secret', LINUX, false],
  ['file:///app/Fonts/a.ttf', LINUX, false],
  ['file://server/app/fonts/a.ttf', LINUX, false],
  ['file:///c:/app/fonts/a.ttf', WINDOWS, true],
])('%s with %j: %s', (url, allowed, expected) => {
  expect(fileRequestAllowed(url, allowed)).toBe(expected);
});
