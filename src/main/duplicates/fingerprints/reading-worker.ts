// The thread that reads a library. One file at a time, so that it never takes the disk from whoever is saving.

import fs from 'node:fs/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { systemClock } from '../../../shared/clock.ts';
import { createPackages } from '../../packages/packages.ts';
import { placeholderReason } from '../../storage/cloud/sync-state.ts';
import { describe } from './described.ts';
import { createFingerprintCache } from './fingerprint-cache.ts';
import type { ReadingOrder, ReadSop } from './reading-thread.ts';

const AT_A_TIME = 100;

const { files, cacheDir }: ReadingOrder = workerData;
const { readManifest } = createPackages();
const cache = createFingerprintCache(cacheDir, systemClock);

async function read(file: string): Promise<ReadSop | null> {
  // Since the listing it may have gone back to the cloud, and reading it would download it.
  const found = await fs.stat(file).catch(() => null);
  if (!found || (await placeholderReason(file, found, { platform: process.platform }))) return null;
  const manifest = await readManifest(file).catch(() => null);
  const sop = manifest && describe(manifest);
  return sop && { sop, vector: sop.hash !== null && !sop.ownVector ? await cache.get(sop.hash) : null };
}

let some: (ReadSop | null)[] = [];
for (const [at, file] of files.entries()) {
  some.push(await read(file));
  if (some.length < AT_A_TIME && at < files.length - 1) continue;
  parentPort?.postMessage(some);
  some = [];
}
