// Packing 30 new pictures (20 MB) must leave the main process free to answer.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { createPackages } from '../src/main/packages/packages.ts';
import { type Line, median } from './line.ts';

/**
 * Packs the same 30 pictures five times and watches how long the event loop is held up in each
 * run. The median of the five maxima is reported, so one unlucky pause doesn't decide the result.
 * No warm-up run is left out.
 */
const RUNS = 5;

export async function measure(): Promise<Line[]> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    const steps = Array.from({ length: 30 }, (_, at) => ({ frame_path: path.join(folder, `${at}.png`) }));
    // Random bytes can't be compressed, so all 21 MB go into each package.
    for (const { frame_path } of steps) await fs.writeFile(frame_path, randomBytes(700_000));
    const { sealPackage } = createPackages();

    const blocks: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      // A new name for each run, because `expect` says that the file must not exist yet.
      const file = path.join(folder, `${run}.ostrel`);
      // A new monitor for each run, started after the pictures are written, so preparing them is
      // not counted as a block.
      const delay = monitorEventLoopDelay({ resolution: 1 });
      delay.enable();
      await sealPackage(folder, 'report', file, { expect: 'absent', allowedRoots: [folder], manifest: { steps } });
      delay.disable();
      blocks.push(delay.max / 1e6);
    }
    const name = 'longest block in packing 30 new pictures';
    return [{ name, ours: median(blocks), limit: 20, against: 'what is allowed', aim: 1 }];
  } finally {
    await fs.rm(folder, { recursive: true, force: true });
  }
}
