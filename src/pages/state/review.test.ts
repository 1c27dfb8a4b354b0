/*
 * Checks that the list of read arrivals is stored for both readers together yet shown to each one
 * separately, with a map in place of `localStorage`.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createReviewStore } from './review.ts';

test('two people at one computer each see what they have read themselves', () => {
  const stored = new Map<string, string>();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: stored.set.bind(stored),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  let reader = 'ada';
  const review = createReviewStore(() => reader);
  const read = () => {
    // Entering the hall rebuilds `reviewed` from storage for the current reader.
    review.enterHall();
    return [...review.get().reviewed];
  };
  review.markReviewed('vat', 'monday');

  reader = 'bo';
  expect(read()).toEqual([]);
  review.markReviewed('vat', 'tuesday');
  expect(read()).toEqual([['vat', 'tuesday']]);

  reader = 'ada';
  expect(read()).toEqual([['vat', 'monday']]);
});
