/*
 * Tries the path guards on real folders and symbolic links in a temporary directory, because the
 * text of a path cannot show where a link leads. The fixture builds one library with links of
 * several kinds, and each test that needs it makes its own copy.
 */
import { readdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { tempFolder } from '../../../test/support/temp-folder.ts';
import { isInProofStore } from './internal-folder.ts';
import {
  confinedRealFile,
  confinedRealFileUnderRoots,
  isLexicallyUnder,
  isOtherThanImageUnder,
  safeJoinUnder,
  safeMkdirpUnderAsync,
} from './path-confine.ts';

function libraryWithLinks() {
  const top = tempFolder({
    'lib/sub/a.png': '',
    'lib/notes.json': '',
    'lib/.ostrel_library/proof/secret.png': '',
    'outside/b.png': '',
  });
  const at = (name: string) => path.join(top, name);
  // Four cases: a folder link that stays inside, one that leaves, a link at the file itself, and a
  // harmless name leading to the proof store.
  symlinkSync(at('lib/sub'), at('lib/inward'));
  symlinkSync(at('outside'), at('lib/outward'));
  symlinkSync(at('lib/sub/a.png'), at('lib/link.png'));
  symlinkSync(at('lib/.ostrel_library/proof'), at('lib/innocent'));
  return at;
}

test('a name that merely begins like the root is not under it', () => {
  // The root is compared with a separator added, so '/library' does not match '/lib/'; '/' already
  // ends in one and gets no second.
  expect([
    isLexicallyUnder('/library', '/lib'),
    isLexicallyUnder('/lib/a', '/lib'),
    isLexicallyUnder('/a', '/'),
  ]).toEqual([false, true, true]);
  expect(safeJoinUnder('/lib', ['..', 'x'])).toBeNull();
});

describe('with real links', () => {
  // A linked parent folder is followed and then confined, but a link at the file is refused even
  // though its target lies inside. A folder is no file, hence 'missing'.
  test.each([
    ['lib/inward/a.png', 'ready'],
    ['lib/outward/b.png', 'confinement'],
    ['lib/link.png', 'symlink'],
    ['lib/sub', 'missing'],
  ])('%s is %s', (file, reason) => {
    const at = libraryWithLinks();
    expect(confinedRealFile(at(file), at('lib'))).toMatchObject({
      reason,
      ...(reason === 'ready' && { safePath: at('lib/sub/a.png') }),
    });
  });

  test('the proof store is never given out, by whatever name', () => {
    const at = libraryWithLinks();
    const roots = [at('outside'), at('lib')];
    expect(confinedRealFileUnderRoots(at('lib/sub/a.png'), roots).ok).toBe(true);
    // The text never names the store; the refusal comes from the resolved safePath.
    expect(confinedRealFileUnderRoots(at('lib/innocent/secret.png'), roots).reason).toBe('confinement');
    expect(isInProofStore(at('lib/innocent/not-yet'))).toBe(true);
    expect(isInProofStore('/x/.OSTREL_LIBRARY/proof./a')).toBe(true);
    expect(isInProofStore('/x/.ostrel_library/proofs/a')).toBe(false);
  });

  test('folders are not made through a link or a file', async () => {
    const at = libraryWithLinks();
    // mkdir fails on the existing link, and lstat sees a link rather than a folder, so the walk
    // stops before 'new'.
    expect(await safeMkdirpUnderAsync(at('lib'), ['outward', 'new'])).toBeNull();
    expect(await safeMkdirpUnderAsync(at('lib'), ['notes.json'])).toBeNull();
    expect(readdirSync(at('outside'))).toEqual(['b.png']);
  });

  test('a pictures-only folder keeps its other files, except from their owner', () => {
    const at = libraryWithLinks();
    expect(isOtherThanImageUnder(at('lib/notes.json'), [at('lib')])).toBe(true);
    // The third argument is the asker's own folder, whose files are exempt from the pictures-only
    // rule.
    expect(isOtherThanImageUnder(at('lib/notes.json'), [at('lib')], at('lib'))).toBe(false);
    expect(isOtherThanImageUnder(at('lib/sub/a.png'), [at('lib')])).toBe(false);
  });
});

test('two first writers at once both get the folder', async () => {
  const root = tempFolder();
  // A call that loses the race has its mkdir fail, finds a real folder there and carries on.
  const made = await Promise.all([1, 2, 3].map(() => safeMkdirpUnderAsync(root, ['a', 'b'])));
  expect(new Set(made)).toEqual(new Set([path.join(root, 'a', 'b')]));
});
