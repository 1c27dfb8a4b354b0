/*
 * Checks the switches that depend on the user, and the preferences as they land on disk. The
 * preference tests put a file into a temporary folder, let writePreferences rewrite it and read it
 * back, so parsing, merging and the filing of window places are tested together.
 */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { commonSwitches, writePreferences } from './switches.ts';

test('only root runs without the sandbox', () => {
  // The empty env matters: with both display variables set, Linux would add a switch and the exact
  // list would differ.
  expect(commonSwitches({ folder: '/p', env: {} }, false)).toEqual(['--user-data-dir=/p']);
  expect(commonSwitches({ folder: '/p', env: {} }, true)).toContain('--no-sandbox');
});

test.each([
  ['{"translate":{"enabled":true,"other":1}}', { enabled: false, other: 1 }],
  ['{"torn', { enabled: false }],
])('our preferences are laid over %s', (kept, translate) => {
  const folder = tempFolder({ 'Default/Preferences': kept });
  writePreferences(folder);
  expect(JSON.parse(readFileSync(path.join(folder, 'Default/Preferences'), 'utf8')).translate).toEqual(translate);
});

test('a window’s place is filed where the browser looks it up: centred on the last screen, in its own size', () => {
  const screen = { work_area_left: 0, work_area_top: 20, work_area_right: 1600, work_area_bottom: 1020 };
  const moved = { ...screen, left: 5, top: 25, right: 305, bottom: 225, maximized: true };
  const app_window_placement = { empty: { site: { 'localhost_/900x600': moved } } };
  const folder = tempFolder({ 'Default/Preferences': JSON.stringify({ browser: { app_window_placement } }) });
  writePreferences(folder);
  const { browser } = JSON.parse(readFileSync(path.join(folder, 'Default/Preferences'), 'utf8'));
  // The work area is 1600 by 1000 and begins at y 20, so left is (1600 - 900) / 2 = 350 and top is
  // 20 + (1000 - 600) / 2 = 220.
  expect(browser.app_window_placement['empty.site.localhost_/900x600']).toEqual({
    ...screen,
    left: 350,
    top: 220,
    right: 1250,
    bottom: 820,
    maximized: false,
  });
});
