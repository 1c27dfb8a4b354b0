// A library of many SOPs, and the plain loops over it that listing is measured against.

import { randomBytes } from 'node:crypto';
import fs from 'node:fs/promises';
import path from 'node:path';
import { makeRecord, type RecordSpec } from '../../src/main/event-log/log/record.ts';
import { packEntry, planZip, writeZip } from '../../src/main/packages/zip/zip-writer.ts';

/**
 * Writes libraries and event logs straight to disk, and offers simple loops that read them back as
 * a baseline. fillLibrary() answers the ids from which recordsOf() makes the records that
 * fillLog() stores. readManifestBytes() depends on how fillLibrary() lays out a package, so the
 * two must change together.
 */
const FOLDERS = 40;

/** Answers the ids of their lineages. */
export async function fillLibrary(root: string, sops: number, pictureBytes: number): Promise<string[]> {
  const ids: string[] = [];
  // The four pictures are packed once and shared by all packages, so filling a large library costs
  // little more than its manifests.
  const pictures = await Promise.all(
    [1, 2, 3, 4].map((at) => packEntry(`frames/${at}.png`, randomBytes(pictureBytes))),
  );
  for (let count = 0; count < sops; count++) {
    const id = crypto.randomUUID();
    ids.push(id);
    const updated_at = new Date(Date.UTC(2026, 0, 1) + Math.random() * 1e10).toISOString();
    const steps = Array.from({ length: 12 }, (_, at) => ({
      id: crypto.randomUUID(),
      step_number: at + 1,
      instruction: randomBytes(60).toString('hex'),
      frame_path: `frames/${(at % 4) + 1}.png`,
    }));
    const manifest = { id, lineage_id: id, title: `SOP ${count}`, department: `Team ${count % 9}`, updated_at, steps };
    const text = await packEntry('manifest.json', Buffer.from(JSON.stringify(manifest, null, 2)));
    // SOPs are dealt out in turn: number 45 goes to Folder 5.
    const folder = path.join(root, `Folder ${count % FOLDERS}`);
    await fs.mkdir(folder, { recursive: true });
    await using file = await fs.open(path.join(folder, `sop_${count}.ostrel`), 'w');
    // The manifest must stay the last entry, because readManifestBytes() looks for it at the end
    // of the directory.
    await writeZip(file, planZip([...pictures, text]), () => Promise.reject());
  }
  return ids;
}

export const versionOf = (id: string): RecordSpec => ({
  type: 'version',
  subject: { lineage_id: id, version_id: id, parent_version_id: null, seq: 1, content_sha256: 'a'.repeat(64) },
});

export async function fillLog(root: string, specs: RecordSpec[]): Promise<string> {
  const month = path.join(root, '.ostrel_library', 'log', 'device', '202601');
  await fs.mkdir(month, { recursive: true });
  // The position in the list becomes the record's lc, so the order of the specs is the order of
  // the log.
  for (const [lc, spec] of specs.entries()) {
    const { name, body } = makeRecord({ ...spec, device_id: 'device', lc });
    await fs.writeFile(path.join(month, name), JSON.stringify(body));
  }
  return month;
}

const placementOf = (lineage_id: string): RecordSpec => ({
  type: 'placement',
  subject: { lineage_id, folder: '', stem: 'sop' },
});

/** Two of each lineage. */
export const recordsOf = (lineageIds: string[]): RecordSpec[] =>
  lineageIds.flatMap((id) => [versionOf(id), placementOf(id)]);

export async function forEveryFile(root: string, work: (file: string) => Promise<unknown>): Promise<void> {
  // Only the numbered folders are entered, which leaves out the .ostrel_library folder. Files are
  // worked on one at a time.
  for (const folder of (await fs.readdir(root)).filter((name) => name.startsWith('Folder'))) {
    for (const name of await fs.readdir(path.join(root, folder))) await work(path.join(root, folder, name));
  }
}

/** Reads end record, directory and manifest, and understands only where they lie. */
export async function readManifestBytes(file: string): Promise<void> {
  await using handle = await fs.open(file);
  const read = async (at: number, length: number) =>
    (await handle.read(Buffer.allocUnsafe(length), 0, length, at)).buffer;
  // A ZIP without a comment ends in a record of 22 bytes, with the directory's length at offset 12
  // and its position at 16.
  const end = await read((await handle.stat()).size - 22, 22);
  const directory = await read(end.readUInt32LE(16), end.readUInt32LE(12));
  // In a directory entry, the position of the file's data stands in the 4 bytes before its name.
  // Counting back 13 + 4 = 17 bytes from the end finds it, provided that the manifest is last and
  // has no extra field or comment.
  const manifestAt = directory.readUInt32LE(directory.length - 'manifest.json'.length - 4);
  // As the last entry, the manifest reaches up to where the directory begins.
  await read(manifestAt, end.readUInt32LE(16) - manifestAt);
}
