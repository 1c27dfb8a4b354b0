import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { commonSwitches, writePreferences } from './switches.ts';

test('only root runs without the sandbox', () => {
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
