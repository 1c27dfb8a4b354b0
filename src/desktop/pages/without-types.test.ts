/*
 * Runs the stripped scripts and compares their results, so that a stale or damaged cache file
 * would show as a wrong number or a failed run.
 */
import { readdirSync, truncateSync } from 'node:fs';
import path from 'node:path';
import { runInNewContext } from 'node:vm';
import { expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { withoutTypes } from './without-types.ts';

test('neither a changed source, a torn cache file nor a missing cache gives the wrong script', () => {
  const cache = tempFolder();
  const resultOf = (number: number, folder = cache) =>
    runInNewContext(withoutTypes(`const n: number = ${number}; n`, folder));
  expect([resultOf(1), resultOf(2), resultOf(1)]).toEqual([1, 2, 1]);
  // Ten bytes leave no room for the closing line, so the next call must strip the source again.
  for (const name of readdirSync(cache)) truncateSync(path.join(cache, name), 10);
  expect([resultOf(1), resultOf(3, path.join(cache, 'missing'))]).toEqual([1, 3]);
});
