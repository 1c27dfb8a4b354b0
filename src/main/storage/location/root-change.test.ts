import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { watchedFiles } from '../../../../test/support/watched-files.ts';
import { rendererIdentity } from '../identity/identity-view.ts';
import { withoutIdentity } from '../identity/library-identity.ts';
import { createRootChange } from './root-change.ts';

const SOPS = { 'a.ostrel': 'a', 'b.ostrel': 'b' };

/** The user changes the library's place as soon as the first file of half a copy is looked at. */
async function changedWhileClearing(mode: 'create' | 'move') {
  const [library, half, next] = [tempFolder(SOPS), tempFolder(SOPS), tempFolder()];
  const notes = tempFolder({ 'moves.json': JSON.stringify([{ source: library, target: half, folders: [], pid: 1 }]) });
  const identity = rendererIdentity({ ...withoutIdentity('refused', ''), duplicates: [], nesting: [], movedTo: null });
  const leftAtSwitch: string[][] = [];
  let root = library;
  let changing: Promise<unknown> | undefined;
  const change = createRootChange({
    storage: {
      resolution: () => ({ root, configuredRoot: root, isDefault: false, available: true }),
      useRoot(to) {
        root = to;
        leftAtSwitch.push(readdirSync(half));
      },
      forgetOldPlaces: async () => {},
      identity: { current: () => identity },
    },
    withoutWrites: (work) => work(),
    isShared: () => false,
    trash: async () => {},
    steps: [],
    movesFile: path.join(notes, 'moves.json'),
    tellMove() {},
    clock: fakeClock(),
    log() {},
    files: watchedFiles(({ file }) => {
      if (file === path.join(half, 'a.ostrel')) changing ??= change.setStorageRoot(next, { mode });
    }),
  });
  await change.clearHalfCopies();
  expect(await changing).toMatchObject({ ok: true, activeRoot: next });
  expect(leftAtSwitch).toEqual([Object.keys(SOPS)]);
  return { change, half, next };
}

test('a new library does not wait until half a copy is cleared away, which is done later', async () => {
  const { change, half, next } = await changedWhileClearing('create');
  await change.clearHalfCopies(next);
  expect(readdirSync(half)).toEqual(Object.keys(SOPS));
  await change.clearHalfCopies(half);
  expect(readdirSync(half)).toEqual([]);
});

test('neither does a move, which clears it away while the old folder still tells what it is', async () => {
  const { half, next } = await changedWhileClearing('move');
  expect([readdirSync(half), readdirSync(next)]).toEqual([[], Object.keys(SOPS)]);
});
