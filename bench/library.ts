// Listing a library of 2,000 SOPs of 1 MB, against touching the same bytes with a plain loop.

import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { createLibrary } from '../src/main/library/library.ts';
import { createPackages } from '../src/main/packages/packages.ts';
import { allDocs } from '../src/shared/listing.ts';
import { fakeGate } from '../test/support/fake-gate.ts';
import { type Line, medianMs } from './line.ts';
import { fillLibrary, forEveryFile, readManifestBytes } from './support/filled-library.ts';

/**
 * Times listings of one filled folder in two ways: by a library made anew for each run, and by one
 * that is kept and asked again. Each has its own plain loop over the same files as a limit. Memory
 * is then compared around 50 more listings by the kept one.
 */
const SOPS = 2000;

/**
 * Each call makes a library that has listed nothing yet, so whoever keeps the returned function
 * also keeps whatever that library remembers.
 */
function newLister(root: string): () => Promise<void> {
  const { guardedHandle, ask } = fakeGate();
  createLibrary({
    guardedHandle,
    packages: createPackages(),
    root: () => root,
    isDefaultRoot: () => false,
    userDataDir: root,
    log() {},
    startupLog() {},
    resolvePackage: async () => null,
    underLineageLock: (_lineageId, work) => work(),
  });
  return async () => {
    const listed = allDocs((await ask('library-list')).tree).filter((row) => !row.syncing).length;
    // Rows still syncing are not counted, so a listing that is incomplete stops the bench instead
    // of looking fast.
    if (listed !== SOPS) throw new Error(`${listed} of ${SOPS} SOPs were listed.`);
  };
}

function memoryInUseMb(): number {
  setFlagsFromString('--expose-gc');
  runInNewContext('gc(); gc()');
  const { heapUsed, external } = process.memoryUsage();
  return (heapUsed + external) / 2 ** 20;
}

export async function measure(): Promise<Line[]> {
  const root = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    await fillLibrary(root, SOPS, 2 ** 18);
    // The lister is made inside the timed work, so each run is a first listing, even the ones
    // after the warm-up.
    const first = await medianMs(5, () => newLister(root)());
    const plainRead = await medianMs(5, () => forEveryFile(root, readManifestBytes));
    const list = newLister(root);
    // The warm-up run inside `medianMs` does the first listing, so the nine that count are
    // repeats.
    const again = await medianMs(9, list);
    const plainStat = await medianMs(9, () => forEveryFile(root, fs.stat));
    const memoryBefore = memoryInUseMb();
    for (let count = 0; count < 50; count++) await list();
    const memoryAfter = memoryInUseMb();
    // This call keeps the lister in use past the second reading. Without it the engine would be
    // free to collect the library earlier, and its memory would be missing from the result.
    await list();

    return [
      {
        name: 'first listing of 2,000 SOPs',
        ours: first,
        limit: plainRead,
        against: 'reading the same bytes in turn',
        aim: 1.5,
      },
      { name: 'listing them again', ours: again, limit: plainStat, against: 'a stat of every file in turn', aim: 2 },
      {
        name: 'memory after 50 more listings',
        ours: memoryAfter,
        limit: memoryBefore,
        against: 'before them',
        unit: 'MB',
        aim: 1.1,
      },
    ];
  } finally {
    await fs.rm(root, { recursive: true, force: true });
  }
}
