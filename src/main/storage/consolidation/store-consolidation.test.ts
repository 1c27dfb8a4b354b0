/*
 * Plays whole consolidation runs on temporary libraries and checks the reason each run gives and
 * what then lies on disk. A run moves a root on by one phase at most, so the tests call it several
 * times over the same state folder. Between runs they add stubs, late records, rewritten files or
 * links, and the last two tests add a second computer and a killed process.
 */
import fs from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { runChildScript } from '../../../../test/support/child-script.ts';
import { filesFailing } from '../../../../test/support/failing-files.ts';
import { putFiles, tempFolder } from '../../../../test/support/temp-folder.ts';
import type { Files } from '../../kit/files.ts';
import { consolidateRoot } from './store-consolidation.ts';

const ZIP = `PK\x05\x06${'\0'.repeat(18)}`;
/**
 * One record for each kind of unit: a package in a subfolder of the versions store, and a JSON
 * file in a flat store.
 */
const RECORDS = [
  { legacy: '.versions/lin/v1.ostrel', moved: '.ostrel_library/versions/lin/v1.ostrel', content: ZIP },
  { legacy: '.verdicts/a.json', moved: '.ostrel_library/verdicts/a.json', content: '{"a":1}' },
];

const legacyLibrary = (more = {}) =>
  tempFolder({ ...Object.fromEntries(RECORDS.map(({ legacy, content }) => [legacy, content])), ...more });

const read = (root: string, name: string) =>
  fs.existsSync(path.join(root, name)) ? fs.readFileSync(path.join(root, name), 'utf8') : null;

const legacyIntact = (root: string) => RECORDS.every(({ legacy, content }) => read(root, legacy) === content);

/**
 * Listing the root proves that the emptied legacy folders are gone too, not just their records.
 */
function expectAllMoved(root: string): void {
  expect(fs.readdirSync(root)).toEqual(['.ostrel_library']);
  for (const { moved, content } of RECORDS) expect(read(root, moved)).toBe(content);
}

/**
 * Each computer has a state folder of its own, so two of them can share a root while each keeps
 * its own phase. Its Trash notes the content before removing the file, which shows which version
 * was thrown away.
 */
function computer(root: string) {
  const stateDir = tempFolder();
  const trashed: string[] = [];
  async function trash(file: string) {
    trashed.push(fs.readFileSync(file, 'utf8'));
    fs.rmSync(file);
  }
  const run = async (files?: Files) => (await consolidateRoot({ root, stateDir, trash, files, log() {} })).reason;
  return { stateDir, trashed, run };
}

test('one run copies, the next deletes, and then nothing is looked at again', async () => {
  const root = legacyLibrary({ '.versions/.DS_Store': '' });
  const { run, trashed } = computer(root);
  expect([await run(), legacyIntact(root)]).toEqual(['copy-complete', true]);
  // A busy error from unlink does not spoil the second run, since deletes are retried. The Trash
  // stays empty because both copies equal their sources.
  expect([await run(filesFailing('unlink', 'EBUSY', 1)), await run(), trashed]).toEqual(['reaped', 'marker', []]);
  expectAllMoved(root);
});

// The first two cases wait in the settle phase until the files arrive. The late record is on this
// disk but was never copied, so the root goes back to copying.
test.each([
  ['a copy', { '.ostrel_library/verdicts/.a.json.icloud': '' }, 'unsettled'],
  ['a legacy record', { '.verdicts/.b.json.icloud': '' }, 'unsettled'],
  ['the copy of a late record', { '.verdicts/late.json': '{}' }, 'reenter-copy'],
])('while %s is not on this disk, nothing at all is deleted', async (_, files, reason) => {
  const root = legacyLibrary();
  const { run } = computer(root);
  await run();
  putFiles(root, files);
  expect([await run(), legacyIntact(root)]).toEqual([reason, true]);
});

test('a record that was rewritten after its copy goes to the Trash, not away for good', async () => {
  const root = legacyLibrary();
  const { run, trashed } = computer(root);
  await run();
  putFiles(root, { '.verdicts/a.json': '{"a":2}' });
  // The digests differ, so the old file is moved to the Trash while the earlier copy stays in the
  // new place.
  expect([await run(), trashed]).toEqual(['reaped', ['{"a":2}']]);
});

test('a legacy folder that is a link is left alone, and the root is never done', async () => {
  const [root, elsewhere] = [legacyLibrary(), tempFolder({ 'b.json': '{}' })];
  fs.symlinkSync(elsewhere, path.join(root, '.crossrefs'));
  const { run } = computer(root);
  // The link does not hold up copying, but it sets `refused`, and that keeps the root in the
  // settle phase however often it runs.
  expect([await run(), await run(), await run()]).toEqual(['copy-complete', 'reap-deferred', 'reap-deferred']);
  expect(fs.readdirSync(elsewhere)).toEqual(['b.json']);
});

test('two computers work on one library at the same moment', async () => {
  const root = legacyLibrary();
  const both = [computer(root), computer(root)];
  // Copying and deleting take at least two rounds; the third leaves room for a computer that had
  // to put off a step because of the other.
  for (let start = 0; start < 3; start++) await Promise.all(both.map(({ run }) => run()));
  expect(await Promise.all(both.map(({ run }) => run()))).toEqual(['marker', 'marker']);
  expectAllMoved(root);
});

// Each pass lets the child make one more file change before it is killed, and the loop ends with
// the first child that survives both of its runs. With `kills` at 0 the very first change is cut
// off; at 3, three succeed and the fourth does not happen.
test('killed before any one file change of either phase, no record is lost and later runs finish', async () => {
  let kills = 0;
  for (let killed = true; killed; kills++) {
    const root = legacyLibrary();
    const { run, stateDir } = computer(root);
    ({ killed } = await runChildScript(`
      import fs from 'node:fs/promises';
      import { consolidateRoot } from ${JSON.stringify(import.meta.resolve('./store-consolidation.ts'))};
      let left = ${kills};
      for (const name of ['link', 'rename', 'unlink', 'rm', 'rmdir']) {
        const real = fs[name];
        fs[name] = (...args) => (left-- ? real(...args) : process.kill(process.pid, 'SIGKILL'));
      }
      for (const _ of [1, 2]) await consolidateRoot({ ...${JSON.stringify({ root, stateDir })}, log() {} });`));

    // After a kill the record must be whole in its new place or, if nothing is there yet, in its
    // old one.
    for (const { legacy, moved, content } of RECORDS) expect(read(root, moved) ?? read(root, legacy)).toBe(content);
    // These runs share the child's state folder, so they go on from the phase it had stored. Two
    // are enough even when it died before storing any.
    await run();
    await run();
    expectAllMoved(root);
  }
  // The count ends one above the number of changes cut off, so this proves at least ten kills and
  // shows that the patched functions were really in use.
  expect(kills).toBeGreaterThan(10);
});
