/*
 * These tests run the frame protocol against real temporary folders. The first ones give single
 * URLs to resolveFrameRequest and check the path or the refusal. The later ones go through
 * serveFrames and findFrame, where the purpose of a request and a folder swap in progress change
 * the answer.
 */
import { symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeProfile } from '../../../../test/support/fake-desktop.ts';
import { pngPicture, writeSop } from '../../../../test/support/sop-package.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { watchedFiles } from '../../../../test/support/watched-files.ts';
import type { FindFile } from '../../../desktop/desktop.ts';
import { fieldsOf, listOf, textOr } from '../../../shared/plain.ts';
import { createPackages } from '../../packages/packages.ts';
import { findFrame, resolveFrameRequest, serveFrames } from './frame-protocol.ts';

function resolve(name: string, ending = '') {
  // Only "root" is a frame root. "rooted" begins with the same letters, so a bare comparison of
  // prefixes would let it in.
  const top = tempFolder({ 'root/a?#1.png': '', 'root/prefs.json': '', 'outside/secret.png': '', 'rooted/b.png': '' });
  // One link stands for a file and one for a folder: the first is refused as "symlink", a path
  // through the second as "confinement".
  symlinkSync(path.join(top, 'outside/secret.png'), path.join(top, 'root/link.png'));
  symlinkSync(path.join(top, 'outside'), path.join(top, 'root/door'));
  // The path is encoded whole, so its own "?" and "#" become %3F and %23, and only those in the
  // ending are cut off.
  const url = `ostrel://frame/${encodeURIComponent(`${top}/${name}`)}${ending}`;
  return { top, answer: resolveFrameRequest(url, { roots: [path.join(top, 'root')], baseDir: top }) };
}

test('a picture under a root is served, whatever follows its path', () => {
  const { top, answer } = resolve('root/a?#1.png', '?v=2#top');
  expect(answer).toEqual({ path: path.join(top, 'root/a?#1.png') });
});

test.each([
  ['root/prefs.json', 'not-an-image'],
  ['outside/secret.png', 'out-of-root'],
  ['root/../outside/secret.png', 'out-of-root'],
  ['rooted/b.png', 'out-of-root'],
  ['root/link.png', 'symlink'],
  ['root/door/secret.png', 'confinement'],
  ['root/missing.png', 'confinement'],
])('%s is refused as %s', (name, blocked) => {
  // toMatchObject passes over filePath, which a refusal also carries.
  expect(resolve(name).answer).toMatchObject({ error: -6, blocked });
});

test('a malformed escape is a fault, not a refusal', () => {
  // "%E0%A4" begins a three-byte character and lacks its last byte, so decoding throws before any
  // root is checked.
  expect(resolve('root/a.png', '%E0%A4').answer).toEqual({ error: -2 });
});

test('a page draws a smaller copy of a huge picture, and reads the picture itself, as for Undo', async () => {
  const root = tempFolder({ 'a.png': '' });
  const finders: FindFile[] = [];
  // The fake profile keeps the finder that serveFrames registers, so the test can call it as the
  // web engine would.
  serveFrames(
    { ...fakeProfile(), serveFiles: (_, find) => void finders.push(find) },
    {
      folders: () => ({ roots: [root], baseDir: root }),
      swapOver: () => undefined,
      fileToShow: async () => 'smaller.jpg',
      print() {},
    },
  );
  // The relative "a.png" is resolved against baseDir. Only the purpose "image" is passed to
  // fileToShow.
  const found = ['image', 'empty'].map((purpose) => finders[0]?.('ostrel://frame/a.png', purpose));
  expect(await Promise.all(found)).toEqual([{ path: 'smaller.jpg' }, { path: path.join(root, 'a.png') }]);
});

test('a picture’s path answers at every moment while its folder is replaced', async () => {
  const home = tempFolder();
  const [pkg, wd] = [path.join(home, 'vat.ostrel'), path.join(home, 'working')];
  await writeSop(pkg, { steps: [{ picture: pngPicture() }] });
  const { steps } = (await createPackages().openPackage(pkg, wd)).doc;
  const picture = textOr(fieldsOf(listOf(steps)[0]).frame_path);

  const answers: unknown[] = [];
  const folders = () => ({ roots: [wd], baseDir: home });
  // packages is declared on the next line, which works because look first runs during the second
  // opening.
  const look = () => findFrame(`ostrel://frame/${picture}`, folders, packages.swapOver).then((it) => answers.push(it));
  const packages = createPackages({ files: watchedFiles(({ name }) => void (name === 'rename' && look())) });
  await packages.openPackage(pkg, wd);
  // Two renames are expected, each with one look. Nothing awaits the looks, so both must have
  // settled by the time the opening resolves.
  expect(answers).toEqual([{ path: picture }, { path: picture }]);
});
