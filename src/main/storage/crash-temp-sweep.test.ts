/*
 * Sweeps one folder that holds left-overs beside ordinary files, first just before and then just
 * after they turn a week old. Several names come from temporaryBeside, so the sweep's patterns are
 * held to the names that the writer really makes.
 */
import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { folderWith } from '../../../test/support/temp-folder.ts';
import { temporaryBeside } from '../kit/write-file.ts';
import { sweepCrashTemps, WEEK_MS } from './crash-temp-sweep.ts';

const LEFT_OVER = [
  temporaryBeside('sub/plan.osproc'),
  temporaryBeside('.ostrel_library/library.json'),
  temporaryBeside('.ostrel_library/moved.txt'),
  temporaryBeside('.ostrel_library/.consolidated'),
  '.ostrel_library/.sync-conflict-20240501-181834-WOEA5XC.consolidated',
  '.ostrel_library/versions/l/a.ostrel.ver-tmp.12.0123abcd',
  '.ostrel_library/verdicts/a.json.varch-tmp.12.1700000000000',
  '.big.ostrel.move-tmp.12.0123456789ab',
];
/**
 * The last name fits a pattern but lies in a hidden folder, which the sweep does not enter.
 */
const SOMEBODYS = ['a.ostrel', 'notes.tmp.txt', '.git/a.ostrel.ver-tmp.12.0123abcd'];

test('left-overs go once they are a week old, and nothing else ever does', async () => {
  const all = [...LEFT_OVER, ...SOMEBODYS];
  const root = folderWith(...all);
  // The clock is moved instead of the files, because the sweep also looks at the change time,
  // which a test cannot set back.
  expect((await sweepCrashTemps(root, { now: Date.now() + WEEK_MS - 60_000 })).removed).toBe(0);
  await sweepCrashTemps(root, { now: Date.now() + WEEK_MS + 60_000 });
  expect(all.filter((name) => existsSync(path.join(root, name)))).toEqual(SOMEBODYS);
});
