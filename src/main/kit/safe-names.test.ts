/*
 * Puts each name through both tests at once, to show where the stem rule is wider than the token
 * rule.
 */
import { expect, test } from 'vitest';
import { isSafeFileStem, isSafeToken } from './safe-names.ts';

// The 201 letters pass as a token, which has no default limit, but exceed the stem's 200.
test.each([
  ['abc-1.2_x', true, true],
  ['console', true, true],
  ['CON.txt', false, true],
  ['step_1.', false, true],
  ['My SOP (draft) #2', false, true],
  ['étape 3', false, true],
  ['a..b', false, false],
  ['.', false, false],
  ['a/b', false, false],
  ['a\\b', false, false],
  ['a:b', false, false],
  ['a\nb', false, false],
  ['.x y', false, false],
  ['ends ', false, false],
  ['x'.repeat(201), true, false],
  [5, false, false],
])('%j is a token: %s, a file stem: %s', (name, token, stem) => {
  expect([isSafeToken(name), isSafeFileStem(name)]).toEqual([token, stem]);
});
