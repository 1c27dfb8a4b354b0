import path from 'node:path';
import { expect, test } from 'vitest';
import { fakeClock } from '../../../../../test/support/fake-clock.ts';
import { tempFolder } from '../../../../../test/support/temp-folder.ts';
import { newBudget } from './byte-cursor.ts';
import type { StorageEntry } from './local-storage-read.ts';
import { unsnappy } from './snappy.ts';
import { moveViewState, sane } from './view-state-move.ts';

function computer(files = {}, entries: StorageEntry[] = [['ostrel_view', 'list']]) {
  const [clock, markerPath] = [fakeClock(), path.join(tempFolder(files), 'marker')];
  return {
    clock,
    start: (store = async () => 1) => moveViewState({ markerPath, clock, readOld: () => entries, store }),
  };
}

test('entries are moved once, and without any nothing waits', async () => {
  const { start } = computer();
  expect([await start(), start()]).toEqual(['moved 1 of 1', 'already moved']);
  expect(computer({}, []).start()).toBe('moved 0 of 0');
  // The broken JSON cannot be read, but the file exists, and that counts as done.
  expect(computer({ marker: '{"tri' }).start()).toBe('already moved');
});

test('a try that hangs or fails counts, and two are all there are', async () => {
  const { start, clock } = computer();
  // start sets its timer before the clock is advanced, and the rejection already has its handler
  // by then.
  await Promise.all([expect(start(() => new Promise(() => {}))).rejects.toThrow('timed out'), clock.advance(8000)]);
  await expect(start(() => Promise.reject(new Error('no page')))).rejects.toThrow('no page');
  // Both failures left their count in the marker, so this third start answers a plain string
  // without calling store.
  expect(start()).toBe('given up');
});

test('a huge value is passed over, and the list ends where it has grown too long', () => {
  // Name "0" is dropped before lengths are added up. The others count 1,048,577 each: four make
  // 4,194,308, a fifth passes 5,242,880. The total keeps what it refused, so the tiny "6" is out
  // too.
  const lengths = [2 ** 20 + 1, ...Array(5).fill(2 ** 20), 1];
  expect(sane(lengths.map((length, at) => [`${at}`, 'x'.repeat(length)])).map(([name]) => name)).toEqual([
    '1',
    '2',
    '3',
    '4',
  ]);
});

test('a Snappy copy may repeat its own output, but reach neither before its block nor past it', () => {
  const decoded = (...bytes: number[]) => unsnappy(Buffer.from(bytes), newBudget()).toString();
  // Size 7; tag 4 is a literal of 2 bytes, "ab"; tag 5 copies 5 bytes from 2 back, so it reads
  // bytes it has just written.
  expect(decoded(7, 4, 97, 98, 5, 2)).toBe('abababa');
  // In turn: 3 back with 2 made, 5 bytes where 4 fit, 7 made of 8 promised, and a literal of 2 for
  // a size of 1.
  for (const bytes of [
    [7, 4, 97, 98, 5, 3],
    [6, 4, 97, 98, 5, 2],
    [8, 4, 97, 98, 5, 2],
    [1, 4, 97, 98],
  ])
    expect(() => decoded(...bytes)).toThrow();
});
