import { expect, test } from 'vitest';
import { createPasswordHasher } from './password-hash.ts';

test('a hash is salted, and opens under its own cost after the cost was raised', async () => {
  const earlier = createPasswordHasher({ N: 1024, r: 8, p: 1 });
  const stored = await earlier.hash('caf\u00e9 au lait, please');
  expect(await earlier.hash('caf\u00e9 au lait, please')).not.toBe(stored);

  const today = createPasswordHasher();
  // Here the accent is a separate character after the `e`. NFKC joins the two into the one letter
  // that was hashed. The cost comes from the stored text, not from `today`.
  expect(await today.matches('cafe\u0301 au lait, please', stored)).toBe(true);
  expect(await today.matches('cafe au lait, please', stored)).toBe(false);
  // Unpadded base64url turns 16 bytes of salt into 22 characters and 32 bytes of key into 43.
  expect(await today.hash('anything')).toMatch(/^scrypt\$32768\$8\$3\$[\w-]{22}\$[\w-]{43}$/);
});

test('an unknown address costs a hash too, and no more than four run at a time', async () => {
  const seen = { calls: 0, running: 0, most: 0 };
  const hasher = createPasswordHasher(undefined, async () => {
    seen.calls++;
    seen.most = Math.max(seen.most, ++seen.running);
    // Keeps the place occupied for a turn of the event loop, so that overlapping calls show up in
    // `most`.
    await new Promise(setImmediate);
    seen.running--;
    // As long as the stored key, because `timingSafeEqual` throws on unequal lengths.
    return Buffer.alloc(32);
  });
  const answers = await Promise.all(Array.from({ length: 10 }, () => hasher.matches('guess', null)));
  expect(answers).not.toContain(true);
  expect(seen).toEqual({ calls: 10, running: 0, most: 4 });
});
