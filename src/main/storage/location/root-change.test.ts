import { cpSync, readdirSync, statSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../test/support/temp-folder.ts';
import { rendererIdentity } from '../identity/identity-view.ts';
import { withoutIdentity } from '../identity/library-identity.ts';
import { createRootChange } from './root-change.ts';

test('a move clears away what an earlier one has left elsewhere, while the old folder still tells what it is', async () => {
  const SOPS = { 'a.ostrel': 'a', 'b.ostrel': 'b' };
  const [library, half, next] = [tempFolder(SOPS), tempFolder(), tempFolder()];
  cpSync(library, half, { recursive: true, preserveTimestamps: true });
  const copies = Object.keys(SOPS).map((file) => ({ file, ...sizeAndTime(path.join(library, file)) }));
  const notes = tempFolder({
    'moves.json': JSON.stringify([{ source: library, target: half, folders: [], copies, mark: 1 }]),
  });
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
    trash: async () => {},
    steps: [],
    movesFile: path.join(notes, 'moves.json'),
    tellMove() {},
    clock: fakeClock(),
    log() {},
  });
  await change.clearHalfCopies(next);
  expect(readdirSync(half)).toEqual(Object.keys(SOPS));
  expect(await change.setStorageRoot(next, { mode: 'move' })).toMatchObject({ ok: true, activeRoot: next });
  expect([readdirSync(half), readdirSync(next)]).toEqual([[], Object.keys(SOPS)]);
});

function sizeAndTime(file: string) {
  const { size, mtimeMs } = statSync(file);
  return { size, mtimeMs };
}
