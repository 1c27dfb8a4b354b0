/*
 * Pins captureKey's results for a Windows path, an overlong name and an empty one.
 */
import { expect, test } from 'vitest';
import { captureKey } from '../../shared/capture-key.ts';

// Of the 81 characters in the second name, the last 80 remain.
test.each([
  ['C:\\shots\\a b.c.png', 'a_b_c'],
  [`/x/a${'b'.repeat(80)}.png`, 'b'.repeat(80)],
  ['', 'f'],
])('the capture key of %j', (file, key) => expect(captureKey(file)).toBe(key));
