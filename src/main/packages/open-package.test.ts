/*
 * Opens and reads ordinary, foreign, lying and damaged packages through createPackages, then
 * compares the files on disk with what should be there. Ordinary packages come from writeSop,
 * while craft makes archives whose directory contradicts their content. Slow, counted or failing
 * disk calls are made by replacing single functions of diskFiles. The last group stops or fails
 * the renames that swap the old working folder for the new one, and then expects recoverWorkingDir
 * to leave exactly one of them, whole.
 */
import { spawnSync } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import * as fc from 'fast-check';
import { describe, expect, test } from 'vitest';
import yazl from 'yazl';
import { fakeClock, hastyClock } from '../../../test/support/fake-clock.ts';
import { writeSop, writeZip } from '../../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { codedError } from '../../shared/errors.ts';
import { stepsOf } from '../../shared/manifest.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import { isZipStructureError } from '../storage/cloud/package-integrity.ts';
import { createPackages } from './packages.ts';
import { findWorkingOrphans, recoverWorkingDir } from './working-folder.ts';
import type { EntryFacts } from './zip/zip-format.ts';
import { packEntry, planZip, writeZip as writePlan } from './zip/zip-writer.ts';

const MIB = 2 ** 20;

/**
 * Many tests list the parent of workingDir or the whole area, so that a staging folder left beside
 * it would show.
 */
function places() {
  const home = tempFolder();
  const area = path.join(home, 'working');
  return { home, area, file: path.join(home, 'report.ostrel'), workingDir: path.join(area, '_open', 'abc') };
}

/**
 * Lists files only, so an empty folder left behind does not appear. Sorting makes the result
 * independent of the order in which the disk lists them.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => path.relative(folder, path.join(entry.parentPath, entry.name)))
    .sort();

/**
 * A field given here replaces the true one in the archive's directory; without bytes, the entry
 * holds the single letter x.
 */
type Crafted = Partial<EntryFacts> & { name: string; bytes?: Buffer };
const MANIFEST: Crafted = { name: 'manifest.json', bytes: Buffer.from('{"title":"Crafted"}') };

/** An archive whose entries may have any name and may lie about themselves. */
async function craft(file: string, entries: Crafted[]): Promise<void> {
  const small = await packEntry('', Buffer.from('x'));
  // The given facts are spread last, so that a false size, crc or method wins over what packEntry
  // worked out.
  const pack = async ({ bytes, ...lies }: Crafted) => ({ ...(bytes ? await packEntry('', bytes) : small), ...lies });
  await using handle = await diskFiles.open(file, 'w');
  await writePlan(handle, planZip(await Promise.all(entries.map(pack))), () => Promise.reject());
}

/** The same archive, ending in a ZIP64 record with one extra field of the given length. */
function withZip64Field(file: string, fieldLength: number): void {
  const plain = readFileSync(file);
  // The end record is 22 bytes long when the archive has no comment, as here.
  const end = plain.subarray(-22);
  // A ZIP64 end record of 56 bytes, the 6-byte header of one extra field, and the 20-byte locator.
  const wide = Buffer.alloc(56 + 6 + 20);
  wide.writeUInt32LE(0x06064b50, 0);
  // The record's size leaves out its first 12 bytes: 56 + 6 - 12 = 50.
  wide.writeUInt32LE(50, 4);
  // The size and offset of the central directory move from their 4-byte places to the 8-byte ones;
  // the upper halves stay zero.
  end.copy(wide, 40, 12, 16);
  end.copy(wide, 48, 16, 20);
  // Signed, so that a test can write a negative length. The field's two-byte id at 56 stays zero.
  wide.writeInt32LE(fieldLength, 58);
  wide.writeUInt32LE(0x07064b50, 62);
  // The locator points to where the new record begins, which is where the old end record stood.
  wide.writeUInt32LE(plain.length - 22, 70);
  // 0xffff as the entry count is the mark that sends a reader to the ZIP64 record.
  end.writeUInt16LE(0xffff, 10);
  writeFileSync(file, Buffer.concat([plain.subarray(0, -22), wide, end]));
}

describe('opening', () => {
  test('replaces all that the folder held, and points the references into it', async () => {
    const { file, workingDir } = places();
    const picture = randomBytes(300_000);
    // Each of these must come back as an empty reference. 'frames/A~1' is turned away for its
    // tilde, before safeRelativePath is asked.
    const refused = [
      '/etc/passwd',
      '../x.png',
      'frames/.x',
      'Report.JSON',
      'C:x.png',
      'frames/A~1',
      'frames\\..\\..\\x',
    ];
    const steps = [{ picture }, ...['frames/absent.png', ...refused].map((frame_path) => ({ frame_path }))];
    await writeSop(file, { steps });
    putFiles(workingDir, { 'old.json': '{}', '.ostrel-baseline.json': '{}' });

    const { doc, slug } = await createPackages().openPackage(file, workingDir);

    expect(filesIn(path.dirname(workingDir))).toEqual(['abc/frames/shot_1.png', 'abc/report.json']);
    expect(readFileSync(path.join(workingDir, 'frames/shot_1.png')).equals(picture)).toBe(true);
    expect(JSON.parse(readFileSync(path.join(workingDir, `${slug}.json`), 'utf8'))).toEqual(doc);
    // References are judged by their spelling, not by whether the picture exists, so absent.png
    // still gets an absolute path. The empty string holds for frame_path; a refused edited_path
    // would get the edited-unavailable path instead.
    expect(stepsOf(doc).map((step) => step.frame_path)).toEqual([
      path.join(workingDir, 'frames/shot_1.png'),
      path.join(workingDir, 'frames/absent.png'),
      ...refused.map(() => ''),
    ]);
  });

  test('writes nothing outside, nothing hidden and no second manifest', async () => {
    const { home, file, workingDir } = places();
    // Unsafe names do not fail the open: their entries are skipped, and the rest of the package is
    // still unpacked.
    const names = ['../up', 'a/../../up', `${home}/abs`, '.ostrel-baseline.json', 'frames/.dot', '..\\up', 'a:b', ''];
    await craft(file, [
      ...[...names, 'other.json', 'report.json/x', 'notes/a.txt'].map((name) => ({ name })),
      MANIFEST,
    ]);
    await createPackages().openPackage(file, workingDir);
    expect(filesIn(home)).toEqual(['report.ostrel', 'working/_open/abc/notes/a.txt', 'working/_open/abc/report.json']);
  });

  test('reads what other writers make: stored entries, folders, trailing sizes, ZIP64, a long comment', async () => {
    const { file, workingDir } = places();
    const zip = new yazl.ZipFile();
    zip.addBuffer(Buffer.from('{"title":"Foreign"}'), 'manifest.json', { forceZip64Format: true });
    zip.addEmptyDirectory('frames');
    zip.addBuffer(Buffer.from('stored'), 'frames/ü.png', { compress: false });
    // addFile streams the content, so its sizes and checksum are known only afterwards and follow
    // the data. The comment of 65,000 characters below pushes the end record far from the end of
    // the file.
    zip.addFile(import.meta.filename, 'frames/streamed.png');
    zip.end({ forceZip64Format: true, comment: 'x'.repeat(65_000) });
    writeFileSync(file, await buffer(zip.outputStream));

    expect((await createPackages().openPackage(file, workingDir)).doc).toEqual({ title: 'Foreign' });
    expect(readFileSync(path.join(workingDir, 'frames/ü.png'), 'utf8')).toBe('stored');
    expect(readFileSync(path.join(workingDir, 'frames/streamed.png'))).toEqual(readFileSync(import.meta.filename));
  });

  const many = (count: number, size = 1) => Array.from({ length: count }, (_, at) => ({ name: `frames/${at}`, size }));
  // These failures are told apart by reason, since they share one code.
  const damaged = (reason: string) => ({ code: 'EPKGDAMAGED', reason });
  const corrupted = { message: expect.stringContaining('Corrupted zip') };

  // The size rows declare more than the single byte they hold, so they are refused on the declared
  // figures: 12 entries of 64 MiB each pass alone but claim 768 MiB together. The bombs do the
  // reverse, declaring 9 bytes for 65 MiB, so only the unpacking can notice. In unpack, the
  // exclusive 'wx' flag turns a second write to one path into duplicate-entry. The 600,000 empty
  // objects are only about 1.8 MB of text, so it is not the byte size that is refused.
  test.each<[string, Crafted[], object]>([
    ['too many entries', [...many(2000), MANIFEST], { message: 'Package has too many entries (2001)' }],
    ['an entry too large', [...many(1, 64 * MIB + 1), MANIFEST], { message: 'Package entry too large: frames/0' }],
    ['too much in all', [...many(12, 64 * MIB), MANIFEST], { message: 'Package expands past the size limit' }],
    ['a bomb', [{ name: 'a', bytes: Buffer.alloc(65 * MIB), size: 9 }, MANIFEST], { code: 'EPKGTOOLARGE' }],
    ['a larger bomb', [{ name: 'a', bytes: Buffer.alloc(2 * MIB), size: MIB }, MANIFEST], { code: 'EPKGTOOLARGE' }],
    ['fewer bytes than declared', [{ name: 'a', size: 9 }, MANIFEST], corrupted],
    ['a wrong checksum', [{ name: 'a', crc: 1 }, MANIFEST], corrupted],
    ['an unknown compression', [{ name: 'a', method: 14 }, MANIFEST], corrupted],
    ['a name twice', [MANIFEST, MANIFEST], damaged('duplicate-entry')],
    ['two names for one file', [{ name: 'a/b' }, { name: 'a//b' }, MANIFEST], damaged('duplicate-entry')],
    ['no manifest', [{ name: 'a' }], damaged('no-manifest')],
    [
      'millions of values',
      [{ ...MANIFEST, bytes: Buffer.from(`{"a":[${'{},'.repeat(600_000)}0]}`) }],
      { code: 'EPKGTOOLARGE' },
    ],
    ['a manifest that is a list', [{ ...MANIFEST, bytes: Buffer.from('[]') }], damaged('manifest-not-a-record')],
  ])('refuses %s, and the old working folder stays', async (_what, entries, failure) => {
    const { area, file, workingDir } = places();
    putFiles(workingDir, { 'report.json': 'edits' });
    await craft(file, entries);
    await expect(createPackages().openPackage(file, workingDir)).rejects.toMatchObject(failure);
    // Looks at the whole area, so this also proves that the staging folder was removed after the
    // failure.
    expect(filesIn(area)).toEqual(['_open/abc/report.json']);
  });

  test('takes what other programs make of a package: names that begin with "./", a byte-order mark', async () => {
    const { area, file, workingDir } = places();
    // JSON.parse does not accept a leading byte-order mark, so it has to be dropped before
    // parsing.
    const manifest = { name: './manifest.json', bytes: Buffer.from('\ufeff{"title":"Re-packed"}') };
    await craft(file, [{ name: './' }, { name: './frames/' }, { name: './frames/a.png' }, manifest]);
    expect((await createPackages().openPackage(file, workingDir)).doc.title).toBe('Re-packed');
    expect(filesIn(area)).toContain('_open/abc/frames/a.png');
  });

  test('opens of one folder take turns, also after one that fails', async () => {
    const { home, area, workingDir } = places();
    await writeSop(path.join(home, 'big.ostrel'), { steps: [{ picture: randomBytes(2 * MIB) }] });
    await writeSop(path.join(home, 'small.ostrel'));
    const packages = createPackages();
    // All three start without waiting. Were they not queued, the small package could finish before
    // the big one and be replaced by it; in turn, the last call decides what the folder holds.
    const opens = ['big', 'absent', 'small'].map((stem) => packages.openPackage(`${home}/${stem}.ostrel`, workingDir));
    expect((await Promise.allSettled(opens)).map(({ status }) => status)).toEqual([
      'fulfilled',
      'rejected',
      'fulfilled',
    ]);
    expect(filesIn(area)).toEqual(['_open/abc/small.json']);
  });
});

describe('reading a manifest', () => {
  test('touches only the end of the file, and leaves no file open', async () => {
    const { file } = places();
    // Random bytes do not compress, so the package really is over 4 MiB and reading the picture
    // would show in the count.
    await writeSop(file, { steps: [{ picture: randomBytes(4 * MIB) }] });
    const seen = { bytes: 0, open: 0 };
    const open: Files['open'] = async (...args) => {
      const handle = await diskFiles.open(...args);
      // Bound before Object.assign puts the counting versions on the same handle; otherwise these
      // would call themselves without end.
      const [read, close] = [handle.read.bind(handle), handle.close.bind(handle)];
      seen.open++;
      return Object.assign(handle, {
        read: (into: Buffer, at: number, length: number, position: number) => {
          // Counts the length asked for, not the bytes that arrived.
          seen.bytes += length;
          return read(into, at, length, position);
        },
        close: () => close().then(() => void seen.open--),
      });
    };
    expect(await createPackages({ files: { ...diskFiles, open } }).readManifest(file)).toMatchObject({
      title: 'report',
    });
    // One request for 16 KiB, or several adding up to it, has to cover both directory and manifest
    // of this small listing.
    expect(seen).toEqual({ bytes: 16 * 1024, open: 0 });
  });

  test('no manifest is null; too large a manifest or file is refused unread', async () => {
    const { file } = places();
    const { readManifest } = createPackages();
    await writeZip(file, { 'a.txt': 'a' });
    expect(await readManifest(file)).toBeNull();
    // The manifest is really a few bytes long; the declared size alone has it refused.
    await craft(file, [{ ...MANIFEST, size: 64 * MIB + 1 }]);
    await expect(readManifest(file)).rejects.toThrow(`Package too large: manifest of ${file}`);
    // Lengthens the file with zeros to 536,870,913 bytes, one over 512 MiB, without writing them
    // out.
    truncateSync(file, 512 * MIB + 1);
    await expect(readManifest(file)).rejects.toThrow(`Package too large: ${file} is 536870913 bytes`);
  });

  test('end-record fields that lead in a circle are damage; ones that run off the end are not', async () => {
    const { file } = places();
    const read = async (fieldLength: number) => {
      await craft(file, [{ name: 'a', bytes: randomBytes(100_000) }, MANIFEST]);
      withZip64Field(file, fieldLength);
      return createPackages().readManifest(file);
    };
    // A step is the 6-byte header plus the length, so -6 moves by 0 bytes and would read the same
    // field for ever. A length of 1000 leaves the record, which just ends the search.
    await expect(read(-6)).rejects.toMatchObject({ code: 'EPKGDAMAGED', reason: 'zip64-loop' });
    expect(await read(1000)).toEqual({ title: 'Crafted' });
  });

  test('a file that is cut or garbled anywhere gives the true manifest or a failure that we can name', async () => {
    const { file } = places();
    await writeSop(file, { steps: [{ picture: randomBytes(40) }] });
    const whole = readFileSync(file);
    const { readManifest } = createPackages();
    const truth = await readManifest(file);
    const place = fc.nat(whole.length - 1);
    // A number replaces the byte at that place; null cuts the file off there.
    const property = fc.asyncProperty(place, fc.option(fc.nat(255), { freq: 8 }), async (at, byte) => {
      writeFileSync(file, byte === null ? whole.subarray(0, at) : whole.with(at, byte));
      await readManifest(file).then(
        (manifest) => expect(manifest ?? truth).toEqual(truth),
        (error) => expect(isZipStructureError(error) || /^EPKG/.test(error.code), error.stack).toBe(true),
      );
    });
    await fc.assert(property, { numRuns: 600 });
  });

  test('a read that stands still counts as syncing, and nobody is sent after it until it returns', async () => {
    const { file } = places();
    await writeSop(file);
    const clock = fakeClock();
    const download = Promise.withResolvers<void>();
    // Stands still until the test resolves download, like a file whose content has yet to arrive.
    const open: Files['open'] = (...args) => download.promise.then(() => diskFiles.open(...args));
    const { readManifest } = createPackages({ clock, files: { ...diskFiles, open } });

    // The catch is attached at once, because the rejection comes while the clock is being advanced
    // and would otherwise count as unhandled.
    const first = readManifest(file).catch((error: unknown) => error);
    await clock.advance(60_000);
    expect(await first).toMatchObject({ code: 'EPKGTIMEOUT', syncing: true });
    // While the first read is still stuck, a second one fails at once instead of waiting its own
    // full time.
    await expect(readManifest(file)).rejects.toThrow('did not arrive within 0ms');

    download.resolve();
    // The stuck read needs a moment to finish after the release, and reads before that may still
    // fail, hence the polling.
    await expect.poll(() => readManifest(file).catch(() => null)).toMatchObject({ title: 'report' });
  });
});

describe('the working folder stays whole', () => {
  const OLD = { 'old.json': 'edits', 'frames/a.png': 'a' };
  const whole = { old: ['abc/frames/a.png', 'abc/old.json'], new: ['abc/frames/shot_1.png', 'abc/report.json'] };

  // The first rename sets the old folder aside and the second puts the new one in its place.
  // Between them no folder has the working name, and recovery must bring the old one back.
  test.each([
    ['before', 1, 'old'],
    ['after', 1, 'old'],
    ['after', 2, 'new'],
  ] as const)('when the process is killed %s rename %i', async (when, count, survivor) => {
    const { area, file, workingDir } = places();
    await writeSop(file, { steps: [{ picture: randomBytes(10) }] });
    putFiles(workingDir, OLD);
    // Runs in a process of its own, since SIGKILL leaves no chance for any cleanup. With -e there
    // is no script path in argv, so the two arguments begin at index 1.
    const script = `
      import fs from 'node:fs/promises';
      import { createPackages } from ${JSON.stringify(new URL('./packages.ts', import.meta.url))};
      let renames = 0;
      const dieIf = (when) => when === '${when}' && renames === ${count} && process.kill(process.pid, 'SIGKILL');
      const rename = async (from, to) => { renames++; dieIf('before'); await fs.rename(from, to); dieIf('after'); };
      await createPackages({ files: { ...fs, rename } }).openPackage(...process.argv.slice(1));`;
    const killed = spawnSync(process.execPath, ['--input-type=module', '-e', script, file, workingDir]);
    expect(killed.signal, String(killed.stderr)).toBe('SIGKILL');

    // Each of these deaths leaves a folder beside the working one, so the search must find
    // something before recovery runs.
    expect(await findWorkingOrphans(area)).not.toEqual([]);
    await recoverWorkingDir(workingDir);
    expect(filesIn(path.dirname(workingDir))).toEqual(whole[survivor]);
  });

  // The number counts calls of rename, retries included. A failure that passes still ends with the
  // new folder; one that lasts rejects the open and must keep the old one, even when it was
  // already set aside.
  test.each<[string, (nth: number) => boolean, keyof typeof whole]>([
    ['the first rename fails', (nth) => nth === 1, 'new'],
    ['the second rename fails', (nth) => nth === 2, 'new'],
    ['putting the old folder back fails, too', (nth) => nth === 2 || nth === 3, 'new'],
    ['the old folder is held for good', () => true, 'old'],
    ['everything is held once the old folder is aside', (nth) => nth > 1, 'old'],
  ])('when %s', async (_what, fails, survivor) => {
    const { file, workingDir } = places();
    await writeSop(file, { steps: [{ picture: randomBytes(10) }] });
    putFiles(workingDir, OLD);
    let renames = 0;
    const rename: Files['rename'] = (from, to) =>
      fails(++renames) ? Promise.reject(codedError('EBUSY', 'held')) : diskFiles.rename(from, to);
    const opening = createPackages({ files: { ...diskFiles, rename }, clock: hastyClock() }).openPackage(
      file,
      workingDir,
    );

    // The promise has to agree with the disk: it may resolve only where the new folder survives.
    expect(
      await opening.then(
        () => 'new',
        () => 'old',
      ),
    ).toBe(survivor);
    // Called without the failing files, so the recovery's own renames are not held up.
    await recoverWorkingDir(workingDir);
    expect(filesIn(path.dirname(workingDir))).toEqual(whole[survivor]);
  });
});
