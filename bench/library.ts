// Listing a library of 2,000 SOPs of 1 MB, against touching the same bytes with a plain loop.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { createLibrary } from '../src/main/library/library.ts';
import { createPackages } from '../src/main/packages/packages.ts';
import { packEntry, planZip, writeZip } from '../src/main/packages/zip/zip-writer.ts';
import { allDocs } from '../src/shared/listing.ts';
import { fakeGate } from '../test/support/fake-gate.ts';
import { type Line, medianMs } from './line.ts';

const SOPS = 2000;
const FOLDERS = 40;

async function fillLibrary(root: string): Promise<void> {
  const pictures = await Promise.all([1, 2, 3, 4].map((at) => packEntry(`frames/${at}.png`, randomBytes(2 ** 18))));
  for (let count = 0; count < SOPS; count++) {
    const id = crypto.randomUUID();
    const updated_at = new Date(Date.UTC(2026, 0, 1) + Math.random() * 1e10).toISOString();
    const steps = Array.from({ length: 12 }, (_, at) => ({
      id: crypto.randomUUID(),
      step_number: at + 1,
      instruction: randomBytes(60).toString('hex'),
      frame_path: `frames/${(at % 4) + 1}.png`,
    }));
    const manifest = { id, lineage_id: id, title: `SOP ${count}`, department: `Team ${count % 9}`, updated_at, steps };
    const text = await packEntry('manifest.json', Buffer.from(JSON.stringify(manifest, null, 2)));
    const folder = path.join(root, `Folder ${count % FOLDERS}`);
    await fs.mkdir(folder, { recursive: true });
    await using file = await fs.open(path.join(folder, `sop_${count}.ostrel`), 'w');
    await writeZip(file, planZip([...pictures, text]), () => Promise.reject());
  }
}

async function forEveryFile(root: string, work: (file: string) => Promise<unknown>): Promise<void> {
  for (const folder of await fs.readdir(root)) {
    for (const name of await fs.readdir(path.join(root, folder))) await work(path.join(root, folder, name));
  }
}

/** Reads end record, directory and manifest, and understands only where they lie. */
async function readManifestBytes(file: string): Promise<void> {
  await using handle = await fs.open(file);
  const read = async (at: number, length: number) =>
    (await handle.read(Buffer.allocUnsafe(length), 0, length, at)).buffer;
  const end = await read((await handle.stat()).size - 22, 22);
  const directory = await read(end.readUInt32LE(16), end.readUInt32LE(12));
  const manifestAt = directory.readUInt32LE(directory.length - 'manifest.json'.length - 4);
  await read(manifestAt, end.readUInt32LE(16) - manifestAt);
}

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
    await fillLibrary(root);
    const first = await medianMs(5, () => newLister(root)());
    const plainRead = await medianMs(5, () => forEveryFile(root, readManifestBytes));
    const list = newLister(root);
    const again = await medianMs(9, list);
    const plainStat = await medianMs(9, () => forEveryFile(root, fs.stat));
    const memoryBefore = memoryInUseMb();
    for (let count = 0; count < 50; count++) await list();
    const memoryAfter = memoryInUseMb();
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
