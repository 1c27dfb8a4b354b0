// Our reader of the page storage's database, on files that the real browser wrote.

import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { readOriginStorage } from '../../src/main/shell/pages/page-storage/local-storage-read.ts';
import { storeAsFilePage } from '../support/old-page-storage.ts';
import { tempFolder } from '../support/temp-folder.ts';

// The database is written in three sessions, so that old and new values of an entry lie in
// different files. Then its files are damaged at random, one at a time.
test('the newest value of each entry is read from tables and logs, and no damage makes the reader fail', async () => {
  const browser = tempFolder();
  const profile = path.join(browser, 'Default');
  const database = path.join(profile, 'Local Storage', 'leveldb');
  // Close to a million characters, enough to make the database write tables beside its log.
  const long = (word: string) => Array.from({ length: 100_000 }, (_, at) => `${word} ${at % 977}`).join();
  await storeAsFilePage(browser, { kept: long('first'), changed: 'old', removed: 'old', größe: '→ 大' });
  await storeAsFilePage(browser, { changed: long('second'), removed: null });
  await storeAsFilePage(browser, { latest: 'new' });

  const files = readdirSync(database).filter((name) => /\.(log|ldb)$/.test(name));
  // Both kinds of file must be there, or one half of the reader would go untested.
  expect(new Set(files.map((name) => path.extname(name)))).toEqual(new Set(['.log', '.ldb']));
  const entries = { changed: long('second'), größe: '→ 大', kept: long('first'), latest: 'new' };
  expect(readOriginStorage(profile, 'file://')).toEqual(Object.entries(entries));
  // The beginning of an origin's name must not match the origin.
  expect(readOriginStorage(profile, 'file:/')).toEqual([]);

  // A table's footer and index lie at its end, so half of the damage goes there.
  const place = fc.oneof(fc.nat(), fc.integer({ min: -120, max: -1 }));
  // Either cuts the file at the first place or overwrites the places with one byte.
  const damage = fc.record({
    name: fc.constantFrom(...files),
    cut: fc.boolean(),
    places: fc.array(place, { minLength: 1 }),
    byte: fc.nat(255),
  });
  await fc.assert(
    fc.property(damage, ({ name, cut, places, byte }) => {
      const file = path.join(database, name);
      const whole = readFileSync(file);
      // Brings any number into the file: with 1000 bytes, -1 becomes 999 and 2345 becomes 345.
      const offsets = places.map((at) => ((at % whole.length) + whole.length) % whole.length);
      const damaged = Buffer.from(whole);
      for (const offset of offsets) damaged[offset] = byte;
      writeFileSync(file, cut ? whole.subarray(0, offsets[0]) : damaged);
      // Each file holds some entry, and the damage stays in its own.
      expect(readOriginStorage(profile, 'file://').length).toBeGreaterThan(0);
      // Put back whole, so that damage does not add up from run to run.
      writeFileSync(file, whole);
    }),
    { numRuns: 100 },
  );
});
