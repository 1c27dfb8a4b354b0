// Moving a library against a plain loop that does the least that is safe, and the download's walk against plain looks.

import { createHash, randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { walkLibrary } from '../src/main/storage/download/download-walk.ts';
import { moveLibraryTree } from '../src/main/storage/location/move/move-tree.ts';
import { type Line, medianMs } from './line.ts';

/**
 * Times the move of a mixed library against a loop that copies, flushes and checks each file, then
 * the walk over 2,000 small files against one `lstat` for each. `medianMs` adds a warm-up, so
 * three runs mean four moves on each side.
 */
const RUNS = 3;

async function fill(folder: string, sizes: number[]): Promise<string[]> {
  await fs.mkdir(folder);
  const names = sizes.map((_, at) => `${at}.ostrel`);
  for (const [at, name] of names.entries()) await fs.writeFile(path.join(folder, name), randomBytes(sizes[at] ?? 0));
  return names;
}

async function measureMove(folder: string): Promise<Line[]> {
  const sourceRoot = path.join(folder, 'moved');
  // 200 files of 1 MiB and 1,000 of 4,000 bytes come to about 214 MB: the large ones weigh on the
  // copying, the small ones on the work for each file.
  const names = await fill(sourceRoot, [...Array(200).fill(2 ** 20), ...Array(1000).fill(4000)]);
  // Each run gets an empty folder of its own, so none finds the files of the run before.
  const newTarget = () => fs.mkdtemp(path.join(folder, 'target-'));
  const hash = (bytes: Buffer) => createHash('sha256').update(bytes).digest();

  const limit = await medianMs(RUNS, async () => {
    const target = await newTarget();
    for (const name of names) {
      const bytes = await fs.readFile(path.join(sourceRoot, name));
      // `flush` makes the write wait until the data has been handed to the disk, which is a large
      // part of the cost of a careful copy.
      await fs.writeFile(path.join(target, name), bytes, { flush: true });
      // The answer is not used. What counts here is the time to read the copy back and hash both.
      hash(bytes).equals(hash(await fs.readFile(path.join(target, name))));
    }
  });
  // One monitor spans the warm-up and all three runs, so its maximum is the worst block of four
  // moves and not a median.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  const ours = await medianMs(RUNS, async () => moveLibraryTree({ sourceRoot, target: await newTarget(), log() {} }));
  delay.disable();
  return [
    {
      name: 'moving 200 large and 1,000 small files',
      ours,
      limit,
      against: 'copying, flushing and hashing in a loop',
      aim: 1,
    },
    { name: 'longest block in moving them', ours: delay.max / 1e6, limit: 20, against: 'what is allowed', aim: 1 },
  ];
}

async function measureWalk(folder: string): Promise<Line> {
  const root = path.join(folder, 'walked');
  const names = await fill(root, Array(2000).fill(4000));
  const limit = await medianMs(RUNS, async () => {
    for (const name of names) await fs.lstat(path.join(root, name));
  });
  // The platform is fixed, so the walk is given the same one on whatever machine the bench runs.
  const ours = await medianMs(RUNS, () => walkLibrary(root, { platform: 'darwin' }));
  return { name: 'the download’s walk over 2,000 local SOPs', ours, limit, against: 'a look at each file', aim: 1.5 };
}

export async function measure(): Promise<Line[]> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    // The move has finished before the walk begins, so they don't compete for the disk.
    return [...(await measureMove(folder)), await measureWalk(folder)];
  } finally {
    await fs.rm(folder, { recursive: true, force: true });
  }
}
