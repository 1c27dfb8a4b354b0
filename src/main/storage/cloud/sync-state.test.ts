/*
 * Tests package detection, the recall cache, folder listing, hydrating and the wait for write
 * access together, on real files in a temporary folder. Platform, recall answers, listings and
 * opening are passed in as options, so the Windows and macOS cases need no such system. Fake
 * clocks let minutes of waiting pass without delay.
 */
import { appendFileSync, readdirSync, symlinkSync, truncateSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { fakeClock, hastyClock } from '../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { codedError } from '../../../shared/errors.ts';
import { readdirEntries } from './cloud-entries.ts';
import { hydratePackage } from './hydrate.ts';
import { waitUntilWritable } from './settle-writable.ts';
import { type CloudOptions, detectPackageState, EOCD_SIG } from './sync-state.ts';
import { createRecallCache, type RecallState } from './windows-recall.ts';

/**
 * The signature's 4 bytes and 18 zeros make 22, the length of an end record without a comment.
 */
const ZIP = Buffer.concat([EOCD_SIG, Buffer.alloc(18)]);

/**
 * Builds a new folder for each call, so a test may change its files. In `commented` the signature
 * lies 65,557 bytes from the end, the furthest that `hasZipEnd` looks.
 */
function cloudFolder() {
  const root = tempFolder({
    whole: ZIP,
    commented: Buffer.concat([ZIP, Buffer.alloc(65_535)]),
    cut: 'PK\x03',
    stubbed: ZIP,
    '.stubbed.icloud': '',
    hollow: '',
  });
  // Lengthens the empty file without writing data, which leaves a size of 5000 with no blocks
  // where the file system supports holes.
  truncateSync(path.join(root, 'hollow'), 5000);
  symlinkSync(path.join(root, 'whole'), path.join(root, 'link'));
  return { root, at: (name: string) => path.join(root, name) };
}

// An "unknown" recall state counts as a placeholder. In the last row the state "cloud" changes
// nothing, because without the `cloud` flag it is not asked for.
test.each<[string, CloudOptions, string]>([
  ['whole', {}, 'ready'],
  ['commented', {}, 'ready'],
  ['cut', {}, 'no-central-directory'],
  ['stubbed', {}, 'icloud-placeholder'],
  ['gone', {}, 'missing'],
  ['hollow', { platform: 'darwin' }, 'dataless'],
  ['hollow', { platform: 'linux' }, 'no-central-directory'],
  ['whole', { platform: 'win32', cloud: true, recallState: async () => 'unknown' }, 'cloud-placeholder'],
  ['whole', { platform: 'win32', cloud: true, recallState: async () => 'local' }, 'ready'],
  ['whole', { platform: 'win32', recallState: async () => 'cloud' }, 'ready'],
])('the package "%s" with %j is %s', async (name, options, reason) => {
  // The files were written just now, so they are not at rest, and a missing end record reads as
  // "no-central-directory", not "cut-off".
  expect(await detectPackageState(cloudFolder().at(name), options)).toMatchObject({
    reason,
    materialized: reason === 'ready',
  });
});

test('"local" is remembered until the file changes, "cloud" for ten seconds', async () => {
  const file = cloudFolder().at('whole');
  const clock = fakeClock();
  const answers: RecallState[] = ['cloud', 'local', 'unknown'];
  // Each probe uses up one answer, so the sequence seen below shows when the cache asked again.
  const recall = createRecallCache({ now: clock.elapsed, probe: async () => answers.shift() ?? 'unknown' });
  const seen = [];
  // The looks fall at 0, 9999, 10000 and 70000. The third is the first at which "cloud" has
  // expired; the fourth still gets the remembered "local".
  for (const ms of [0, 9999, 1, 60_000]) seen.push(await clock.advance(ms).then(() => recall(file)));
  appendFileSync(file, 'more');
  expect([...seen, await recall(file)]).toEqual(['cloud', 'cloud', 'local', 'local', 'unknown']);
});

test('Windows placeholders, listed as links, look like files; a real link stays one', async () => {
  const { root } = cloudFolder();
  const asLink = (name: string) => ({
    name,
    isFile: () => false,
    isDirectory: () => false,
    isSymbolicLink: () => true,
  });
  // Everything is listed as a link here, so only the look at the real file behind each name can
  // tell `whole` from `link`.
  const entries = await readdirEntries(root, { platform: 'win32', readdir: async () => readdirSync(root).map(asLink) });
  const [whole, link] = ['whole', 'link'].map((name) => entries.find((entry) => entry.name === name));
  expect([whole?.cloud, whole?.isFile(), link?.cloud, link?.isSymbolicLink()]).toEqual([true, true, undefined, true]);
});

describe('hydrating', () => {
  test.each([
    ['whole', 'ready'],
    ['cut', 'incomplete'],
    ['link', 'symlink'],
  ])('"%s" ends as %s', async (name, reason) => {
    const { root, at } = cloudFolder();
    expect(await hydratePackage(at(name), { root })).toMatchObject({ reason });
  });

  test.each(['timeout', 'cancelled'])('a file that hangs ends as %s', async (reason) => {
    const { root, at } = cloudFolder();
    const clock = fakeClock();
    const user = new AbortController();
    const hydrating = hydratePackage(at('whole'), {
      root,
      clock,
      signal: user.signal,
      // The open itself stays pending, so only the abort or the time limit can end the race.
      open: () => new Promise(() => {}),
    });
    // `hydrateFile` runs without a pause up to its race, so it is already listening when this
    // abort comes.
    if (reason === 'cancelled') user.abort();
    else await clock.advance(120_000);
    expect(await hydrating).toEqual({ ok: false, reason });
  });
});

// Thirty seconds is within `RECENT_MS` and earns the long budget; an hour is not. The unwritable
// file is answered on the first try.
test.each([
  [30_000, true, { busy: true, waitedMs: 60_000 }],
  [3_600_000, true, { busy: true, waitedMs: 15_000 }],
  [30_000, false, { readOnly: true, waitedMs: 0 }],
])('a held package saved %i ms ago (writable: %s) ends as %j', async (age, writable, expected) => {
  const file = cloudFolder().at('whole');
  // The clock is set from the file's own time, so the file need not be made older.
  const clock = hastyClock((await fs.stat(file)).mtimeMs + age);
  const openClose = () => Promise.reject(codedError('EPERM', 'held'));
  expect(await waitUntilWritable(file, { clock, openClose, isWritable: () => writable })).toMatchObject(expected);
});
