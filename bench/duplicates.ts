// Looking for duplicates among 2,000 SOPs whose fingerprints are made, and making one through the hidden page.

import fs from 'node:fs/promises';
import os from 'node:os';
import path from 'node:path';
import { ensureBuilt } from '../scripts/build-pages.ts';
import { createDuplicates } from '../src/main/duplicates/duplicates.ts';
import { EXPECTED_DIM } from '../src/main/duplicates/embedding/vector.ts';
import { createCatalogue } from '../src/main/duplicates/fingerprints/catalogue.ts';
import { fingerprintContentHash } from '../src/main/duplicates/fingerprints/embed-text.ts';
import {
  createFingerprintCache,
  FINGERPRINT_DIRNAME,
  makeFingerprint,
} from '../src/main/duplicates/fingerprints/fingerprint-cache.ts';
import { dot } from '../src/main/duplicates/ranking/similarity.ts';
import { RESOURCE_SCHEME } from '../src/main/shell/pages/resource-scheme.ts';
import { systemClock } from '../src/shared/clock.ts';
import type { StoredManifest } from '../src/shared/manifest.ts';
import { sum } from '../src/shared/numbers.ts';
import { startRig } from '../test/desktop/rig.ts';
import { startRoom } from '../test/support/documents-room.ts';
import { startEmbedEngine } from '../test/support/embed-rig.ts';
import { writeSop } from '../test/support/sop-package.ts';
import { tinyEmbedder } from '../test/support/tiny-embedder.ts';
import { type Line, median, medianMs, timed } from './line.ts';
import { fillLibrary, forEveryFile } from './support/filled-library.ts';

const SOPS = 2000;
/**
 * Ten minutes, far enough off that a scheduled sweep does not start between the timed questions.
 */
const LATER_MS = 600_000;
/**
 * Given wherever the duplicates code could ask for an embedding, a picture or a model. It rejects,
 * so none of that work can slip into the timings.
 */
const notNeeded = () => Promise.reject(new Error('Every fingerprint is in the cache.'));

async function comparing(home: string): Promise<Line[]> {
  await fillLibrary(path.join(home, 'library'), SOPS, 256);
  const room = await startRoom({ home });
  const cacheDir = path.join(room.given.userDataDir, FINGERPRINT_DIRNAME);
  await fs.mkdir(cacheDir);
  const vectors: Float32Array[] = [];
  // Writes a made fingerprint under the hash of the SOP's content, and the cache then holds an
  // entry for that content. The vector is also kept for the bare comparison.
  async function fingerprint(manifest: StoredManifest | null): Promise<void> {
    const hash = fingerprintContentHash(manifest ?? {});
    // The values lie on both sides of zero, so products of two such vectors average out at zero.
    // With positive values only, all SOPs would resemble each other.
    const vector = Float32Array.from({ length: EXPECTED_DIM }, () => Math.random() - 0.5);
    vectors.push(vector);
    await fs.writeFile(path.join(cacheDir, `${hash}.json`), JSON.stringify(makeFingerprint(vector, hash)));
  }
  // All fingerprints must be on disk before the first question is asked.
  await forEveryFile(room.root, async (file) => fingerprint(await room.packages.readManifest(file)));

  const duplicates = createDuplicates({
    ...room.given,
    library: room.library,
    documents: room.documents,
    embed: notNeeded,
    pictures: { sanitizeImage: notNeeded },
    ai: { messages: { create: notNeeded } },
    models: { ask: notNeeded, status: notNeeded, onChange: () => () => {} },
  });
  // Asked first, so that the reading falls here and not into the audit. Its longest block still
  // counts in the result below.
  const reading = await timed(() => room.ask('dup-activity'));
  const audit = await timed(() => room.ask('dup-audit', {}));
  // Compares each vector with those before it, n × (n − 1) / 2 pairs; 2,000 vectors make
  // 1,999,000. It has to run before the edits, which add more vectors.
  const bare = await timed(async () => sum(vectors.map((a, at) => sum(vectors.slice(0, at).map((b) => dot(a, b))))));
  const listingMs = await medianMs(5, () => room.ask('library-list'));

  const afterEdit: number[] = [];
  for (let edit = 0; edit < 5; edit++) {
    // Each round rewrites the same SOP with a new step text. New content means a new hash, so the
    // matching fingerprint is written before the change is announced.
    await fingerprint({ ...(await writeSop(path.join(room.root, 'a.ostrel'), { id: 'a', steps: [`Edit ${edit}`] })) });
    // Names the one changed file. The sweep itself is due much later, so the timed question has to
    // cope with the edit alone.
    duplicates.scheduleSweep('watcher', LATER_MS, { files: [path.join(room.root, 'a.ostrel')], onlyThese: true });
    afterEdit.push((await timed(() => room.ask('dup-flagged', {}))).ms);
  }
  // Stops the service while the sweeps scheduled above are still waiting.
  duplicates.stop();

  // A catalogue of its own over the same cache folder, so the work of a sweep can be timed apart
  // from the service.
  const catalogue = createCatalogue({
    ...room,
    cache: createFingerprintCache(cacheDir, systemClock),
    clock: systemClock,
  });
  // The first of the five runs may have to read everything; the median keeps that from showing.
  const sweepMs = await medianMs(5, async () => (await catalogue.refreshed()).sops.filter(catalogue.lacksFingerprint));
  const listing = { limit: listingMs, against: 'a repeated listing', aim: 2 };
  return [
    {
      name: 'first audit, less the reading',
      ours: audit.ms,
      limit: bare.ms,
      against: 'the bare dot products',
      aim: 1.3,
    },
    { name: 'longest block', ours: Math.max(reading.blockMs, audit.blockMs), limit: 20, against: 'a frame', aim: 1 },
    { name: 'flagged SOPs after one edit', ours: median(afterEdit), ...listing },
    { name: 'what a sweep does when nothing changed', ours: sweepMs, ...listing },
  ];
}

async function embedding(): Promise<Line> {
  await ensureBuilt();
  // Disposal runs in reverse order: the engine ends first, then the rig whose desktop it uses.
  await using cleanUp = new AsyncDisposableStack();
  const rig = cleanUp.adopt(await startRig({}, { schemes: [RESOURCE_SCHEME] }), (it) => it.stop());
  const modelDir = path.join(rig.home, 'model');
  // The model's files may lie in this subfolder, and `writeFile` does not create folders.
  await fs.mkdir(path.join(modelDir, 'onnx'), { recursive: true });
  for (const [name, content] of Object.entries(tinyEmbedder(['rinse'], 4)))
    await fs.writeFile(path.join(modelDir, name), content);
  const engine = startEmbedEngine(rig.desktop, () => modelDir, systemClock);
  cleanUp.defer(engine.dispose);

  const workerMs: number[] = [];
  // The running number makes each text different, so no answer can be a repeated one. `ms` is the
  // time the engine reports for the worker; what the whole call takes beyond it is the way there
  // and back.
  const embedOne = async () => workerMs.push((await engine.embedText(`${'rinse '.repeat(400)}${workerMs.length}`)).ms);
  const ours = await medianMs(15, embedOne);
  return { name: 'one text through the service', ours, limit: median(workerMs), against: 'the worker alone', aim: 1.2 };
}

export async function measure(): Promise<Line[]> {
  await using home = await fs.mkdtempDisposable(path.join(os.tmpdir(), 'ostrel-bench-'));
  // The comparison ends before the embedding starts, so they do not disturb each other's times.
  return [...(await comparing(home.path)), await embedding()];
}
