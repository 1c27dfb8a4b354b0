/*
 * Runs titles through the check against two taken names, comparing either the cleaned title or the
 * error.
 */
import { expect, test } from 'vitest';
import { checkNewSopTitle } from './sop-title.ts';

const TAKEN = 'An SOP with this name already exists. Choose another name.';

// "𠮷" takes two UTF-16 units, so 200 of them pass only because code points are counted.
test.each([
  ['  Closing up ', 'Closing up'],
  ['𠮷'.repeat(200), '𠮷'.repeat(200)],
  ['x'.repeat(201), 'Use 200 characters or fewer.'],
  [' \u2028', 'Give the new SOP a name.'],
  ['a\u200bb', 'The name has a character that can’t be used.'],
  ['ONBOARDING', TAKEN],
  ['Cafe\u0301', TAKEN],
])('the title %j', (title, expected) => {
  const verdict = checkNewSopTitle(title, ['on\u200dboar\u00adding ', 'café']);
  expect(verdict.ok ? verdict.title : verdict.error).toBe(expected);
});
