// Reading the event log against plainly reading its files, and a sweep that finds nothing new against a listing.

import { randomUUID } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { ingestPackage } from '../src/main/event-log/content/content-store.ts';
import { createEventLog } from '../src/main/event-log/event-log.ts';
import { readLog } from '../src/main/event-log/log/log-store.ts';
import { collectPackages } from '../src/main/library/collect-packages.ts';
import { systemClock } from '../src/shared/clock.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { type Line, medianMs, timed } from './line.ts';
import { fillLibrary, fillLog, recordsOf, versionOf } from './support/filled-library.ts';

const RUNS = 5;

async function measureReading(root: string): Promise<Line> {
  // Ten thousand records, each for a random id of its own. `fillLog` returns the folder whose
  // files the plain reading goes through.
  const month = await fillLog(
    root,
    Array.from({ length: 10_000 }, () => versionOf(randomUUID())),
  );
  const limit = await medianMs(3, async () => {
    // One file after another and without parsing, so this is the bare cost of getting the text
    // from disk.
    for (const name of await fs.readdir(month)) await fs.readFile(path.join(month, name), 'utf8');
  });
  const ours = await medianMs(3, () => readLog({ root }));
  return { name: 'reading 10,000 records', ours, limit, against: 'plainly reading the files', aim: 1.2 };
}

/** The dearest case: the content store holds every one of them. */
async function measureSweep(home: string): Promise<Line[]> {
  const root = path.join(home, 'library');
  await fillLibrary(root, 2000, 256);
  // Every package enters the content store before anything is timed, so the sweep finds all
  // content there and stores nothing new.
  for (const { abs } of await collectPackages(root)) await ingestPackage(root, abs);
  const { library, versions, given } = await startRoom({ home });
  // The log gets records for the lineages that the library lists, the other half of a sweep with
  // nothing to add.
  await fillLog(root, recordsOf(library.index.lineageIds()));
  const eventLog = createEventLog({
    ...given,
    library,
    appVersion: '',
    clock: systemClock,
    isShared: () => true,
    mayWrite: () => true,
  });
  // The sweep for drifted versions starts when that of the event log has ended, and the time
  // covers both.
  const sweep = () => eventLog.sweep('bench', () => {}).then(() => versions.drift.sweep('bench'));

  const limit = await medianMs(RUNS, library.getLibrary);
  const ours = await medianMs(RUNS, sweep);
  // The longest block comes from one more sweep after the timed ones, when everything has been
  // read before.
  return [
    { name: 'a sweep over 2,000 unchanged SOPs', ours, limit, against: 'a repeated listing', aim: 2 },
    { name: 'longest block in it', ours: (await timed(sweep)).blockMs, limit: 20, against: 'what is allowed', aim: 1 },
  ];
}

export async function measure(): Promise<Line[]> {
  const folder = await fs.mkdtemp(path.join(os.tmpdir(), 'ostrel-bench-'));
  try {
    // Separate folders keep the 10,000 records of the first measurement out of the log that the
    // sweep reads.
    return [await measureReading(path.join(folder, 'read')), ...(await measureSweep(path.join(folder, 'swept')))];
  } finally {
    await fs.rm(folder, { recursive: true, force: true });
  }
}
