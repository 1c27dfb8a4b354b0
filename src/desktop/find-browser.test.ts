/*
 * Tries the search on made-up machines: an injected check answers from each row's file list, so
 * nothing installed here matters.
 */
import { expect, test } from 'vitest';
import { findBrowser } from './find-browser.ts';

const EDGE = 'C:\\PF\\Microsoft\\Edge\\Application\\msedge.exe';
const CHROME = '/Users/a/Applications/Google Chrome.app/Contents/MacOS/Google Chrome';

// In the second row both PATH entries, "." and the empty one, are dropped, so neither listed file
// is a candidate.
test.each<[NodeJS.Platform, NodeJS.ProcessEnv, string[], string | null]>([
  ['linux', { PATH: '/a:/b' }, ['/a/google-chrome', '/b/chromium'], '/b/chromium'],
  ['linux', { PATH: '.:' }, ['./chromium', '/chromium'], null],
  ['linux', { OSTREL_BROWSER: '/gone' }, ['/usr/bin/chromium'], null],
  ['darwin', { HOME: '/Users/a' }, [CHROME], CHROME],
  ['win32', { 'PROGRAMFILES(X86)': 'C:\\PF' }, [EDGE], EDGE],
])('on %s with %j', (platform, env, installed, found) => {
  expect(findBrowser({ platform, env, isProgram: (file) => installed.includes(file) })).toBe(found);
});
