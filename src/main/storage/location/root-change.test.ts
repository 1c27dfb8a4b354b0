import { cpSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { rendererIdentity } from '../identity/identity-view.ts';
import { withoutIdentity } from '../identity/library-identity.ts';
import { createRootChange, type RootChangeDeps } from './root-change.ts';

/**
 * The names are in alphabetical order, so `Object.keys(SOPS)` can be compared directly with what
 * `readdirSync` lists.
 */
const SOPS = { 'a.ostrel': 'a', 'b.ostrel': 'b' };

/**
 * Without a `movesFile` of its own, each call gets a fresh one, so two calls share no record of
 * moves unless a test passes the same path.
 */
function rootChange(deps: Partial<RootChangeDeps> = {}, [library, next] = [tempFolder(SOPS), tempFolder()]) {
  const identity = rendererIdentity({ ...withoutIdentity('refused', ''), duplicates: [], nesting: [], movedTo: null });
  let root = library;
  const change = createRootChange({
    storage: {
      resolution: () => ({ root, configuredRoot: root, isDefault: false, available: true }),
      useRoot(to) {
        root = to;
      },
      forgetOldPlaces: async () => {},
      identity: { current: () => identity },
    },
    withoutWrites: (work) => work(),
    isShared: () => false,
    // The old folder stays on the disk even after a move that succeeded.
    trash: async () => {},
    steps: [],
    movesFile: path.join(tempFolder(), 'moves.json'),
    tellMove() {},
    clock: fakeClock(),
    log() {},
    ...deps,
  });
  return { change, library, next };
}

test('a library in which something is still half done stays where it is', async () => {
  const { change, library, next } = rootChange({ beforeMove: async () => false });
  await expect(change.setStorageRoot(next, { mode: 'move' })).rejects.toThrow('Nothing was moved');
  expect([readdirSync(library), readdirSync(next)]).toEqual([Object.keys(SOPS), []]);
});

test('a move clears away what an earlier one has left elsewhere, while the old folder still tells what it is', async () => {
  const [movesFile, half] = [path.join(tempFolder(), 'moves.json'), tempFolder()];
  const { change, library, next } = rootChange({ movesFile });
  // The times are kept so that the copies agree with the size and `mtimeMs` that are recorded
  // below.
  cpSync(library, half, { recursive: true, preserveTimestamps: true });
  const copies = Object.keys(SOPS).map((file) => {
    const { size, mtimeMs } = statSync(path.join(library, file));
    return { file, size, mtimeMs };
  });
  // The record that an unfinished move to `half` would have left, listing both copies.
  writeFileSync(movesFile, JSON.stringify([{ source: library, target: half, folders: [], copies, mark: 1 }]));
  // Clearing alone leaves `half` as it was; the move that follows is what empties it.
  await change.clearHalfCopies(next);
  expect(readdirSync(half)).toEqual(Object.keys(SOPS));
  expect(await change.setStorageRoot(next, { mode: 'move' })).toMatchObject({ ok: true, activeRoot: next });
  expect([readdirSync(half), readdirSync(next)]).toEqual([[], Object.keys(SOPS)]);
});

test('after a way back that was killed no earlier text returns', async () => {
  const [library, next] = [tempFolder({ ...SOPS, '.ostrel_library/library.json': '{}' }), tempFolder()];
  // Shared, so the old folder is kept and the way back meets an old copy with the text `a`.
  await rootChange({ isShared: () => true }, [library, next]).change.setStorageRoot(next, { mode: 'move' });
  const write = (text: string) => writeFileSync(path.join(next, 'a.ostrel'), text);
  write('edited');
  const copied = Promise.withResolvers<void>();
  // Reports that copying is done and then never settles, which holds the move at this point as if
  // the program had been killed.
  const afterCopy = () => {
    copied.resolve();
    return new Promise(() => {});
  };
  // Not awaited, because it can't finish.
  void rootChange({ afterCopy }, [next, library]).change.setStorageRoot(library, { mode: 'move' });
  await copied.promise;
  // By now the killed try has carried over `edited`, so three texts are in play: `a`, `edited` and
  // this one, which alone may survive.
  write('edited again');
  await rootChange({}, [next, library]).change.setStorageRoot(library, { mode: 'move' });
  // Other entries, such as the hidden folder, are filtered out; no additional library file may
  // have been left behind by the two tries.
  expect(readdirSync(library).filter((name) => name.endsWith('.ostrel'))).toEqual(Object.keys(SOPS));
  expect(readFileSync(path.join(library, 'a.ostrel'), 'utf8')).toBe('edited again');
});
