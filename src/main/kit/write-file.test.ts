/*
 * Writes into temporary folders and mostly compares the whole folder afterwards, so a temporary
 * left behind fails a test just as a wrong target does. Trouble comes from content that throws or
 * from file operations that fail with a chosen code.
 */
import { chmodSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { filesFailing } from '../../../test/support/failing-files.ts';
import { hastyClock } from '../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { codedError } from '../../shared/errors.ts';
import { diskFiles } from './files.ts';
import { type Content, type WriteOptions, writeFileSafely } from './write-file.ts';

const contents = (folder: string) =>
  Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(path.join(folder, name), 'utf8')]));

/**
 * Fails after a first piece is written, so that there is a temporary to clear away.
 */
const halfThenFull: Content = async (file) => {
  await file.write('ne');
  throw codedError('ENOSPC', 'full');
};

// In the last row the link fails with EPERM, so the refusal has to come from the look at the
// target just before the rename.
test.each<[string, Content, WriteOptions, string]>([
  ['a full disk', halfThenFull, {}, 'ENOSPC'],
  ['a target that stays busy', 'new', { files: filesFailing('rename', 'EBUSY') }, 'EBUSY_TIMEOUT'],
  ['a name that is taken', 'new', { createOnly: true }, 'EEXIST'],
  [
    'a name that is taken, without hard links',
    'new',
    { createOnly: true, files: filesFailing('link', 'EPERM') },
    'EEXIST',
  ],
])('%s leaves the old file and nothing else', async (_, content, options, code) => {
  const folder = tempFolder({ a: 'old' });
  const writing = writeFileSafely(path.join(folder, 'a'), content, { clock: hastyClock(), ...options });
  await expect(writing).rejects.toMatchObject({ code });
  expect(contents(folder)).toEqual({ a: 'old' });
});

test.each([diskFiles, filesFailing('link', 'ENOTSUP')])(
  'a new file is placed with or without hard links',
  async (files) => {
    const folder = tempFolder();
    await writeFileSafely(path.join(folder, 'a'), 'new', { createOnly: true, files });
    expect(contents(folder)).toEqual({ a: 'new' });
  },
);

test('the guard looks again before every try, so a file that lands during the retries survives', async () => {
  const folder = tempFolder({ a: 'old' });
  const target = path.join(folder, 'a');
  const writing = writeFileSafely(target, 'ours', {
    clock: hastyClock(),
    files: filesFailing('rename', 'EBUSY', 2),
    // The foreign write lands between two tries. The guard of the next try reads 'theirs' and
    // throws before the rename could replace it.
    onRetry: (_, attempt) => attempt === 2 && writeFileSync(target, 'theirs'),
    beforeRename() {
      if (readFileSync(target, 'utf8') !== 'old') throw new Error('changed');
    },
  });
  await expect(writing).rejects.toThrow('changed');
  expect(contents(folder)).toEqual({ a: 'theirs' });
});

// A usual umask of 0o022 would cut 0o666 to 0o644 when the temporary is created, so that case
// needs the later chmod.
test.skipIf(process.platform === 'win32').each([0o600, 0o666])('a file of mode %i keeps it', async (mode) => {
  const file = path.join(tempFolder({ a: 'old' }), 'a');
  chmodSync(file, mode);
  await writeFileSafely(file, 'new');
  expect(statSync(file).mode & 0o777).toBe(mode);
});

test('a name that is as long as the system allows leaves room for the temporary', async () => {
  // Both names just fit into 255 bytes: 83 characters of three bytes plus `.json` make 254, and
  // 250 letters plus `.json` make 255. With the temporary's ending they would not, so its name
  // starts with `long-name.json` instead.
  const names = ['手'.repeat(83), 'x'.repeat(250)].map((stem) => `${stem}.json`);
  const folder = tempFolder(Object.fromEntries(names.map((name) => [name, 'old'])));
  for (const name of names) await writeFileSafely(path.join(folder, name), 'new');
  expect(contents(folder)).toEqual(Object.fromEntries(names.map((name) => [name, 'new'])));
});
