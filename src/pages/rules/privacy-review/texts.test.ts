/*
 * These cases run only the sentence of `scanStatus`, passing null for the scan so that the
 * percentage has to come from the trust list itself.
 */
import { expect, test } from 'vitest';
import { scanStatus } from './texts.ts';
import type { ScreenTrust } from './view.ts';

const LOOK = 'yourself before you continue.';

// One quick or unclear screen gives all doubted ones the milder wording: unread plus quick counts
// as 2 that couldn’t be fully read.
test.each<[ScreenTrust[], string]>([
  [['read', 'waiting', 'waiting'], 'Reading screens · 33%'],
  [['read', 'read'], 'Matching on all 2 screens'],
  [['unread'], `1 screen couldn’t be read, so your blurs aren’t matched on it. Look at it ${LOOK}`],
  [
    ['unread', 'unread'],
    `None of the 2 screens could be read, so your blurs aren’t matched on them. Look at each one ${LOOK}`,
  ],
  [['read', 'unclear'], `1 screen couldn’t be fully read, so your blurs may miss small text there. Look at it ${LOOK}`],
  [
    ['read', 'unread', 'quick'],
    `2 screens couldn’t be fully read, so your blurs may miss small text there. Look at them ${LOOK}`,
  ],
])('screens that are %j: %s', (trusts, text) => {
  expect(scanStatus(null, trusts).text).toBe(text);
});
