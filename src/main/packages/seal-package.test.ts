/*
 * Runs sealing, replacing and stamping against real files in a temporary folder, and reads the
 * outcome back with a separate package reader. Most tests start from one opened SOP whose rename
 * and open calls can be swapped later to imitate a held target, a full disk or a colleague who
 * saves at the same moment. The signature gained on opening is what the first save expects to find
 * at the target; a further save has to pass the signature that the one before it returned. After a
 * refusal the tests look at two things: what now lies at the target, and whether temporary files
 * were left.
 */
import { randomBytes } from 'node:crypto';
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import sharp from 'sharp';
import { describe, expect, test } from 'vitest';
import { hastyClock } from '../../../test/support/fake-clock.ts';
import { readSop, writeSop } from '../../../test/support/sop-package.ts';
import { putFiles, tempFolder } from '../../../test/support/temp-folder.ts';
import { codedError } from '../../shared/errors.ts';
import { type StoredManifest, stepsOf } from '../../shared/manifest.ts';
import { BUSY_MESSAGE } from '../kit/busy-retry.ts';
import { diskFiles, type Files } from '../kit/files.ts';
import { statSignature } from '../storage/cloud/package-integrity.ts';
import { createPackages } from './packages.ts';
import type { SealOptions } from './seal-package.ts';

/** An SOP with two pictures, opened into a working folder. `disk` can be made to fail afterwards. */
async function openedSop() {
  const home = tempFolder();
  const library = path.join(home, 'library');
  const file = path.join(library, 'Team', 'report.ostrel');
  const workingDir = path.join(home, 'data', 'open');
  const pictures = [randomBytes(200_000), randomBytes(3000)] as const;
  await writeSop(file, { steps: pictures.map((picture) => ({ instruction: 'Look', picture })) });

  // The packages get `files`, which looks up `disk.rename` and `disk.open` at the time of each
  // call. A test can therefore replace either one after opening, without disturbing the opening
  // itself.
  const disk: Files = { ...diskFiles };
  const files: Files = {
    ...diskFiles,
    rename: (from, to) => disk.rename(from, to),
    open: (...args) => disk.open(...args),
  };
  // Names each file read that is not JSON. A picture carried over from the old package is not read
  // from the working folder, so an empty list shows that nothing was packed again.
  const readPictures: string[] = [];
  Object.assign(files, {
    readFile(name: string) {
      if (!name.endsWith('.json')) readPictures.push(path.basename(name));
      return diskFiles.readFile(name);
    },
  });
  const packages = createPackages({ libraryRoot: () => library, files, clock: hastyClock() });
  const { doc, signature } = await packages.openPackage(file, workingDir);
  // `changes` are laid over the manifest as it was opened, not as last saved, so a second call
  // drops the changes of the first. It also needs its own `expect`, because the first save gave
  // the file a new signature.
  const seal = (changes: StoredManifest = {}, options: Partial<SealOptions> = {}, to = file) =>
    packages.sealPackage(workingDir, 'report', to, {
      expect: signature,
      allowedRoots: [path.join(home, 'data')],
      manifest: { ...doc, ...changes },
      ...options,
    });
  // Searches the whole temporary home, so a leftover is found beside the target as well as in the
  // working folder.
  const temporaries = () => readdirSync(home, { recursive: true }).filter((name) => name.includes('.tmp.'));
  return { home, file, workingDir, pictures, disk, readPictures, packages, doc, signature, seal, temporaries };
}

describe('what goes into the package', () => {
  test('text, unknown fields and pictures come back as another reader sees them', async () => {
    const { file, workingDir, pictures, packages, doc, signature } = await openedSop();
    // No `manifest` option is passed below, so the seal has to read this working file. The title
    // holds a character beyond the 16-bit range and `newer` is a field the program does not know;
    // both must survive.
    writeFileSync(path.join(workingDir, 'report.json'), JSON.stringify({ ...doc, title: 'Größe 𠮷', newer: [1] }));

    const sealed = await packages.sealPackage(workingDir, 'report', file, {
      expect: signature,
      allowedRoots: [workingDir],
    });

    const stored = await readSop(file);
    expect(stored.manifest).toMatchObject({ title: 'Größe 𠮷', newer: [1] });
    expect(stored.manifest.steps.map((step) => stored.pictures.get(step.frame_path ?? ''))).toEqual(pictures);
    expect(sealed).toEqual({ signature: await statSignature(file), dropped: [] });
  });

  test('a photo enters without what it says beside its pixels, and so does one of an older file', async () => {
    const { home, file, workingDir, seal } = await openedSop();
    const photo = sharp({ create: { width: 9, height: 5, channels: 3, background: '#cde' } });
    // The artist's name lies in the Exif block, outside the pixels, and can be searched for as
    // plain bytes in the stored picture.
    const signed = await photo
      .jpeg()
      .withExif({ IFD0: { Artist: 'Rosalind' } })
      .toBuffer();
    putFiles(workingDir, { 'frames/new.jpg': signed });
    await seal({ steps: [{ frame_path: 'frames/new.jpg' }] });
    const stored = async (name: string) => Buffer.concat([...(await readSop(name)).pictures.values()]);
    expect((await stored(file)).includes('Rosalind')).toBe(false);

    const older = path.join(home, 'library', 'older.ostrel');
    // This package is written with the Exif block still in its picture. Opening and sealing it
    // without any edit must be enough to lose the block, so carrying the old entry over as it
    // stands would fail here.
    await writeSop(older, { steps: [{ instruction: 'Look', picture: signed }] });
    const packages = createPackages({ libraryRoot: () => path.join(home, 'library'), clock: hastyClock() });
    const { doc, signature } = await packages.openPackage(older, path.join(home, 'data', 'older'));
    const options = { expect: signature, allowedRoots: [path.join(home, 'data')], manifest: doc };
    await packages.sealPackage(path.join(home, 'data', 'older'), 'older', older, options);
    expect((await stored(older)).includes('Rosalind')).toBe(false);
  });

  test('a large package, which is flushed in two halves, is whole', async () => {
    const { file, workingDir, pictures, doc, seal } = await openedSop();
    // Random bytes do not compress, so the package really grows by about 5 MB. The comparison
    // below covers the order of the pictures as well as their content.
    const large = randomBytes(5 * 2 ** 20);
    putFiles(workingDir, { 'frames/large.png': large });
    await seal({ steps: [...stepsOf(doc), { frame_path: 'frames/large.png' }] });
    const stored = Buffer.concat([...(await readSop(file)).pictures.values()]);
    expect(stored.equals(Buffer.concat([...pictures, large]))).toBe(true);
  });

  test('pictures get safe, distinct names, and one that is named twice is stored once', async () => {
    const { home, file, seal } = await openedSop();
    // 'b/shot.png' differs from the first name only in case, so it gets the prefix '1_'. The third
    // is the first reference again and shares its entry. In the others ':' and '~' become '_', and
    // the leading dots go.
    const names = ['a/Shot.png', 'b/shot.png', 'a/Shot.png', 'a/12:30 ~é.png', 'a/..hidden.png'];
    // Each file contains its own name, so the stored bytes tell which source ended up under which
    // entry name.
    putFiles(path.join(home, 'data'), Object.fromEntries(names.map((name) => [name, name])));
    const steps = names.map((name) => ({ frame_path: path.join(home, 'data', name) }));

    await seal({ steps, original_frames: [] });

    const { manifest, pictures } = await readSop(file);
    const expected = ['Shot.png', '1_shot.png', 'Shot.png', '12_30 _é.png', 'hidden.png'];
    expect(manifest.steps.map((step) => step.frame_path)).toEqual(expected.map((name) => `frames/${name}`));
    expect([...pictures.values()].map(String)).toEqual([...new Set(names)]);
    // The seal rewrites references in a clone; the caller's manifest must keep its own paths.
    expect(steps[0]?.frame_path).toBe(path.join(home, 'data', 'a/Shot.png'));
  });

  test('references that cannot be honoured are blanked and reported', async () => {
    const { home, file, workingDir, seal } = await openedSop();
    // Only 'data' is an allowed root. 'outside.png' lies beyond it, and 'link.png' leads out of
    // it. 'token.txt' lies within, but `imagesOnly` lets nothing except pictures out of that
    // folder. 'scan.dat' is accepted despite its extension, because it lies in the working
    // folder's own frames.
    putFiles(home, { 'outside.png': 'private', 'data/token.txt': 'secret', 'data/open/frames/scan.dat': 'own' });
    symlinkSync(path.join(home, 'outside.png'), path.join(home, 'data/link.png'));
    const at = (name: string) => path.join(home, name);
    const steps = [
      ...['outside.png', 'data/link.png', 'data/token.txt', 'data/gone.png'].map((name) => ({ frame_path: at(name) })),
      { frame_path: at('data/open/frames/scan.dat'), edited_path: at('data/edit.png') },
      { edited_path: path.join(workingDir, 'frames/edited-unavailable') },
    ];

    const { dropped } = await seal({ steps, original_frames: [], frames_dir: home }, { imagesOnly: [at('data')] });

    // Seven references are given and five are reported: 'scan.dat' was taken, and the marker of an
    // edited picture lost earlier is not reported a second time.
    expect(dropped.map((frame) => `${frame.reason} ${path.basename(frame.path)}`)).toEqual([
      'unconfined outside.png',
      'unconfined link.png',
      'unconfined token.txt',
      'missing gone.png',
      'missing edit.png',
    ]);
    const { manifest, pictures } = await readSop(file);
    expect([...pictures.keys()]).toEqual(['frames/scan.dat']);
    // A lost `frame_path` becomes empty, while a lost `edited_path` becomes the marker, so the
    // step still shows that an edit existed.
    expect(manifest.steps.slice(3)).toEqual([
      { frame_path: '' },
      { frame_path: 'frames/scan.dat', edited_path: 'frames/edited-unavailable' },
      { edited_path: 'frames/edited-unavailable' },
    ]);
    // `frames_dir` was set to the home folder too; no local path may travel inside the package.
    expect(JSON.stringify(manifest)).not.toContain(home);
  });

  test.each([
    [1, 64 * 2 ** 20 + 1, 'This SOP is too large to save: one image is over 64 MB.'],
    [13, 60 * 2 ** 20, 'This SOP is too large to save (780 MB).'],
    [2000, 0, 'This SOP is too large to save (0 MB, 2001 files).'],
  ])('%i pictures of %i bytes are refused, and the old file stays', async (count, size, message) => {
    const { file, workingDir, signature, seal } = await openedSop();
    // The rows each cross a different limit: one byte over 64 MB for a single picture, 13 × 60 =
    // 780 MB in total, and 2000 empty pictures plus the manifest, which makes 2001 files.
    const steps = Array.from({ length: count }, (_, index) => ({ frame_path: path.join(workingDir, `${index}.png`) }));
    for (const { frame_path } of steps) {
      writeFileSync(frame_path, '');
      // Extends the empty file to its size without writing data. That is enough, because the
      // limits are checked against the sizes from stat before any picture is read.
      truncateSync(frame_path, size);
    }
    await expect(seal({ steps, original_frames: [] })).rejects.toMatchObject({ code: 'EPKGTOOLARGE', message });
    expect(await statSignature(file)).toEqual(signature);
  });
});

describe('pictures that did not change', () => {
  test('are not packed again, save after save, wherever they move in the package', async () => {
    const { file, pictures, readPictures, doc, seal } = await openedSop();
    // Reversing the steps moves the pictures to other places in the package. The second save goes
    // back to the opened order, and it must find them in the package that the first one wrote.
    const first = await seal({ steps: stepsOf(doc).toReversed(), original_frames: [] });
    await seal({ title: 'Again' }, { expect: first.signature });

    expect(readPictures).toEqual([]);
    expect([...(await readSop(file)).pictures.values()]).toEqual(pictures);
  });

  test('are told from one that was overwritten at once with as many bytes', async () => {
    const { file, workingDir, readPictures, seal } = await openedSop();
    let { signature } = await seal();
    for (const fill of [1, 2]) {
      // Has the same 3000 bytes in length as the picture it replaces and is written right after a
      // save, so neither size nor a coarse timestamp is enough to notice it.
      writeFileSync(path.join(workingDir, 'frames/shot_2.png'), Buffer.alloc(3000, fill));
      ({ signature } = await seal({}, { expect: signature }));
      expect((await readSop(file)).pictures.get('frames/shot_2.png')).toEqual(Buffer.alloc(3000, fill));
    }
    // One read for each overwrite: the first picture is carried over every time, and the save
    // before the loop reads nothing.
    expect(readPictures).toEqual(['shot_2.png', 'shot_2.png']);
  });

  test('are never taken from a package that somebody else wrote', async () => {
    const { file, pictures, seal } = await openedSop();
    // The first picture has the same size as ours but other content. The seal is told to expect
    // this foreign file, so it may replace it, yet it must pack the working folder's pictures and
    // not reuse entries found there.
    await writeSop(file, { steps: [{ picture: randomBytes(200_000) }, { picture: randomBytes(3001) }] });
    await seal({}, { expect: (await statSignature(file)) ?? 'absent' });
    expect([...(await readSop(file)).pictures.values()]).toEqual(pictures);
  });
});

describe('replacing the file', () => {
  /** Fails that many renames; `meanwhile` runs during the last of them. */
  function holdTarget(disk: Files, times: number, meanwhile: () => unknown = () => {}, code = 'EBUSY') {
    let left = times;
    // With `times` at 4, tries one to three fail, the fourth runs `meanwhile` and then fails, and
    // the fifth would really rename. `meanwhile` is awaited before the error is thrown, so the
    // target has already changed when the writer decides whether to try again.
    disk.rename = async (from, to) => {
      if (left === 0) return diskFiles.rename(from, to);
      if (--left === 0) await meanwhile();
      throw codedError(code, 'held');
    };
  }

  test.each(['EBUSY', 'EAGAIN', 'EEXIST'])('outlasts a target that is held for a while (%s)', async (code) => {
    const { file, disk, seal } = await openedSop();
    holdTarget(disk, 5, undefined, code);
    await seal({ title: 'Ours' });
    expect((await readSop(file)).manifest.title).toBe('Ours');
  });

  test('gives up on one that stays held, in words, and leaves nothing behind', async () => {
    const { file, disk, signature, seal, temporaries } = await openedSop();
    // Far more failures than the writer has patience for, so the seal ends by giving up and not by
    // a rename that succeeds.
    holdTarget(disk, 1000);
    await expect(seal()).rejects.toMatchObject({
      code: 'EBUSY_TIMEOUT',
      message: `Couldn’t save report.ostrel. ${BUSY_MESSAGE}`,
    });
    expect([await statSignature(file), temporaries()]).toEqual([signature, []]);
  });

  // Checking the target once before the first rename would not do: the next try would succeed and
  // overwrite the colleague's file. The expectation has to be checked again after each failed try.
  test.each([1, 4])('a colleague’s file that arrives during try %i survives', async (tries) => {
    const { file, disk, seal, temporaries } = await openedSop();
    holdTarget(disk, tries, () => writeSop(file, { title: 'Theirs' }));
    await expect(seal({ title: 'Ours' })).rejects.toMatchObject({ code: 'EPKGCHANGED' });
    expect([(await readSop(file)).manifest.title, temporaries()]).toEqual(['Theirs', []]);
  });

  test('a file that lands right after ours is not taken for ours', async () => {
    const { file, disk, seal } = await openedSop();
    // Their file takes the place before our rename has even returned. A signature read from the
    // path afterwards would be theirs, and the next save would then expect their file and replace
    // it.
    disk.rename = async (from, to) => {
      await diskFiles.rename(from, to);
      await writeSop(file, { title: 'Theirs' });
    };
    expect((await seal()).signature).not.toEqual(await statSignature(file));
  });

  test.each([
    ['a deleted SOP', (file: string) => rmSync(file)],
    ['a renamed folder', (file: string) => renameSync(path.dirname(file), `${path.dirname(file)} 2`)],
  ])('%s does not come back', async (_what, takeAway) => {
    // The target disappears either before the seal starts or during its second failed rename. In
    // both cases a missing target counts as changed, and neither the file nor its folder is
    // created anew.
    for (const duringTries of [false, true]) {
      const { file, disk, seal, temporaries } = await openedSop();
      if (duringTries) holdTarget(disk, 2, () => takeAway(file));
      else takeAway(file);
      await expect(seal()).rejects.toMatchObject({ code: 'EPKGCHANGED' });
      expect([existsSync(file), temporaries()]).toEqual([false, []]);
    }
  });

  test('a disk that fills up leaves the old file', async () => {
    const { file, disk, signature, seal, temporaries } = await openedSop();
    disk.open = async (name, flags) => {
      const handle = await diskFiles.open(name, flags);
      // Each opened file takes 1000 bytes. The first write is cut short and reports fewer bytes
      // than it was given, as a real disk may do; only the write after it fails with ENOSPC. The
      // writer therefore has to carry on after a partial write to meet the error.
      let room = 1000;
      return Object.assign(handle, {
        async writev(pieces: Buffer[], position: number) {
          if (room === 0) throw codedError('ENOSPC', 'no space left on device');
          const taken = Buffer.concat(pieces).subarray(0, room);
          room -= taken.length;
          return handle.write(taken, 0, taken.length, position);
        },
      });
    };
    await expect(seal()).rejects.toMatchObject({ code: 'ENOSPC' });
    expect([await statSignature(file), temporaries()]).toEqual([signature, []]);
  });

  test('of two new SOPs with one name only one is placed; a folder is made only when asked for', async () => {
    const { file, seal, temporaries } = await openedSop();
    const fresh = path.join(path.dirname(file), 'New', 'plan.ostrel');
    // The folder 'New' does not exist yet, and without `createFolder` the seal must not make it.
    await expect(seal({}, { expect: 'absent' }, fresh)).rejects.toMatchObject({ code: 'ENOENT' });

    const place = (title: string) => seal({ title }, { expect: 'absent', createFolder: true }, fresh);
    // Both seals start before either has finished, and both expect no file. A success turns into
    // its title and a failure into its code, so neither rejection ends the test early.
    const outcomes = await Promise.all(
      ['A', 'B'].map((title) =>
        place(title).then(
          () => title,
          (error) => error.code,
        ),
      ),
    );

    // 'A' and 'B' both sort before 'EEXIST'. Comparing with the stored title proves that the one
    // told of success is the one whose file is there.
    expect(outcomes.toSorted()).toEqual([(await readSop(fresh)).manifest.title, 'EEXIST']);
    expect(temporaries()).toEqual([]);
  });

  test('earlier bytes can be put back, but not over a file that has changed since', async () => {
    const { home, file, packages, signature, seal } = await openedSop();
    const snapshot = path.join(home, 'snapshot');
    writeFileSync(snapshot, readFileSync(file));
    const saved = await seal({ title: 'Edited' });

    // This is the signature from before the edit, so putting the snapshot back with it would
    // silently discard the save made since. The signature which that save returned is accepted.
    const stale = packages.replacePackage(file, snapshot, { expect: signature });
    await expect(stale).rejects.toMatchObject({ code: 'EPKGCHANGED' });
    await packages.replacePackage(file, snapshot, { expect: saved.signature });
    expect(readFileSync(file).equals(readFileSync(snapshot))).toBe(true);
  });
});

describe('stamping', () => {
  // Anything but a whole number counts as 0 and so does a negative one, before 1 is added: -4 and
  // 2.5 both give 1, while 7 gives 8.
  test.each([
    [undefined, 1],
    [-4, 1],
    [2.5, 1],
    [7, 8],
  ])('revision %s becomes %i; fields are laid over or removed; pictures stay', async (manifest_rev, next) => {
    const file = path.join(tempFolder(), 'report.ostrel');
    const picture = randomBytes(50_000);
    await writeSop(file, { manifest_rev, edit_of: 'x', steps: [{ picture }] });

    expect(await createPackages().stampManifest(file, () => ({ version: '2.0', edit_of: undefined }))).toBe(true);

    const { manifest, pictures } = await readSop(file);
    expect(manifest).toMatchObject({ title: 'report', version: '2.0', manifest_rev: next });
    expect(manifest).not.toHaveProperty('edit_of');
    expect([...pictures.values()]).toEqual([picture]);
  });

  test('leaves the file alone when nothing is asked for', async () => {
    const { file, packages, signature } = await openedSop();
    expect(await packages.stampManifest(file, () => undefined)).toBe(false);
    expect(await statSignature(file)).toEqual(signature);
  });

  test('starts again on a colleague’s file that arrives meanwhile', async () => {
    const { home, file, packages } = await openedSop();
    const theirs = path.join(home, 'theirs.ostrel');
    await writeSop(theirs, { title: 'Theirs' });
    // The swap happens after the package was read and before it is written, so the first try fails
    // with EPKGCHANGED. The stamper then reads again and asks again; by now `theirs` has been
    // moved away, so the second try succeeds and lays the field over the colleague's manifest.
    await packages.stampManifest(file, () => {
      if (existsSync(theirs)) renameSync(theirs, file);
      return { version_pending: false };
    });
    expect((await readSop(file)).manifest).toMatchObject({ title: 'Theirs', version_pending: false });
  });
});
