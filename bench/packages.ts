// Sealing and opening an SOP with 30 pictures (20 MB), against moving the same bytes in the plainest way.

import { randomBytes } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { pipeline } from 'node:stream/promises';
import yauzl from 'yauzl';
import { createPackages } from '../src/main/packages/packages.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { type Line, median, medianMs } from './line.ts';

const RUNS = 11;

/** Like a screenshot's file, it shrinks a little, so that packing and unpacking have real work to do. */
const picture = () => randomBytes(700_000).map((byte) => byte % 160);

async function unzipPlainly(file: string, folder: string): Promise<void> {
  await fs.mkdir(path.join(folder, 'frames'), { recursive: true });
  const zip = await yauzl.openPromise(file);
  for await (const entry of zip.eachEntry()) {
    await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(path.join(folder, entry.fileName)));
  }
}

async function longestPauseMs(work: () => Promise<unknown>): Promise<number> {
  const pauses: number[] = [];
  for (let run = 0; run < 5; run++) {
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    await work();
    delays.disable();
    pauses.push(delays.max / 1e6);
  }
  return median(pauses);
}

export async function measure(): Promise<Line[]> {
  const home = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    const library = path.join(home, 'library');
    const file = path.join(library, 'report.ostrel');
    const workingDir = path.join(home, 'open');
    let count = 0;
    const freshPath = () => path.join(home, `scratch-${count++}`);
    await writeSop(file, { steps: Array.from({ length: 30 }, () => ({ instruction: 'Look', picture: picture() })) });
    const bytes = await fs.readFile(file);
    const packages = createPackages({ libraryRoot: () => library });

    const open = await medianMs(RUNS, () => packages.openPackage(file, workingDir));
    const unzip = await medianMs(RUNS, () => unzipPlainly(file, freshPath()));

    let { doc, signature } = await packages.openPackage(file, workingDir);
    const allowed = { allowedRoots: [library, home], imagesOnly: [home] };
    const seal = await medianMs(RUNS, async () => {
      doc = { ...doc, title: `${doc.title}x` };
      ({ signature } = await packages.sealPackage(workingDir, 'report', file, {
        ...allowed,
        manifest: doc,
        expect: signature,
      }));
    });
    const write = await medianMs(RUNS, () => fs.writeFile(freshPath(), bytes, { flush: true }));
    const pause = await longestPauseMs(() =>
      packages.sealPackage(workingDir, 'report', freshPath(), { ...allowed, expect: 'absent' }),
    );

    return [
      {
        name: 'sealing one more letter, 30 pictures',
        ours: seal,
        limit: write,
        against: 'writing and flushing as much',
        aim: 2,
      },
      { name: 'opening it', ours: open, limit: unzip, against: 'plain unzipping', aim: 1.3 },
      {
        name: 'longest pause while packing it all anew',
        ours: pause,
        limit: 20,
        against: 'what nobody notices',
        aim: 1,
      },
    ];
  } finally {
    await fs.rm(home, { recursive: true, force: true });
  }
}
