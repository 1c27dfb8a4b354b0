/*
 * Uses strings, which the default estimate counts as 8 bytes a character, so a limit of 80 bytes
 * holds ten characters.
 */
import { expect, test } from 'vitest';
import { createLruCache } from './lru-cache.ts';

test('the least recently used entry goes first, by count or by size', () => {
  const cache = createLruCache<string, string>({ maxEntries: 2, maxBytes: 80 });
  cache.set('a', 'x');
  cache.set('b', 'x');
  // Reading "a" makes "b" the oldest, so "c" pushes "b" out.
  cache.get('a');
  cache.set('c', 'x');
  expect(['a', 'b', 'c'].map(cache.has)).toEqual([true, false, true]);
  // These 80 bytes fill the cache alone, so "a" and "c" go as well, which makes three evictions.
  cache.set('d', 'x'.repeat(10));
  expect(cache.stats()).toMatchObject({ entries: 1, approxBytes: 80, evictions: 3 });
});

test('a value too large to keep also takes the older one away', () => {
  const cache = createLruCache<string, string>({ maxBytes: 80 });
  cache.set('a', 'old');
  // Eleven characters come to 88 bytes.
  expect([cache.set('a', 'x'.repeat(11)), cache.has('a')]).toEqual([false, false]);
});
