// SOP packages for tests, written and read by other ZIP libraries than the program's own code.

import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { crc32, deflateSync } from 'node:zlib';
import yauzl from 'yauzl';
import yazl from 'yazl';
import type { Manifest, Step } from '../../src/shared/manifest.ts';

/** A text is a step's instruction; `picture` becomes its captured frame. */
export type StepDraft = string | (Step & { picture?: Uint8Array });

export type SopDraft = Partial<Omit<Manifest, 'steps'>> & { steps?: StepDraft[] };

export type WrittenSop = Manifest & { lineage_id: string };

export const SOP_TIME = '2026-01-15T09:30:00.000Z';

/** Writes a settled first version, with the folders above it. Steps get the ids "step-1", "step-2" … */
export async function writeSop(file: string, draft: SopDraft = {}): Promise<WrittenSop> {
  // The draft's id is taken if it has one, and the same id names the lineage, as a first version
  // has no parent to take one from.
  const id = draft.id ?? randomUUID();
  const pictures: Record<string, Uint8Array> = {};
  let counted = 0;
  const steps = (draft.steps ?? []).map((given, index): Step => {
    const { picture, ...fields }: Exclude<StepDraft, string> =
      typeof given === 'string' ? { instruction: given } : given;
    // The name counts positions from 1, headers included, so the picture of a step behind one
    // header is frames/shot_2.png though its step_number is 1.
    const frame_path = picture ? `frames/shot_${index + 1}.png` : '';
    if (picture) pictures[frame_path] = picture;
    // A section header gets null and leaves the count alone: header, step, step become null, 1, 2
    // under the ids step-1 to step-3.
    const step_number = fields.is_section_header ? null : ++counted;
    return { id: `step-${index + 1}`, step_number, has_screenshot: Boolean(picture), frame_path, ...fields };
  });
  // The draft overrides the defaults, while `steps` follows it, so that the finished steps are
  // stored and not the drafts with their picture bytes.
  const manifest: WrittenSop = {
    id,
    lineage_id: id,
    parent_version_id: null,
    version_seq: 1,
    version: '1.0',
    title: path.basename(file, '.ostrel'),
    created_at: SOP_TIME,
    updated_at: SOP_TIME,
    original_frames: steps
      .filter((step) => step.frame_path)
      .map(({ id, step_number, frame_path }) => ({ step_id: id, step_number, original_path: frame_path })),
    ...draft,
    steps,
  };
  await writeZip(file, { ...pictures, 'manifest.json': JSON.stringify(manifest, null, 2) });
  return manifest;
}

/** Any archive, put in place in one step as a sync client would. */
export async function writeZip(file: string, entries: Record<string, string | Uint8Array>): Promise<void> {
  const zip = new yazl.ZipFile();
  for (const [name, content] of Object.entries(entries)) zip.addBuffer(Buffer.from(content), name);
  zip.end();
  // The hidden name lies in the target's own folder, so the rename stays on one file system and a
  // reader of `file` finds the old archive or the whole new one, not half of it.
  const arriving = path.join(path.dirname(file), `.${randomUUID()}`);
  const bytes = await buffer(zip.outputStream);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(arriving, bytes);
  renameSync(arriving, file);
}

/** The manifest as stored, and every other entry by its name. */
export async function readSop(file: string): Promise<{ manifest: Manifest; pictures: Map<string, Buffer> }> {
  // The file stays open until the `finally` below closes it, which also runs when a checksum
  // fails.
  const zip = await yauzl.openPromise(file, { autoClose: false });
  const pictures = new Map<string, Buffer>();
  try {
    for await (const entry of zip.eachEntry()) {
      const bytes = await buffer(await zip.openReadStreamPromise(entry));
      if (crc32(bytes) !== entry.crc32) throw new Error(`${entry.fileName} fails its checksum`);
      pictures.set(entry.fileName, bytes);
    }
  } finally {
    zip.close();
  }
  // An archive without manifest.json ends here with a parse error, as the text is then
  // "undefined".
  const manifest: Manifest = JSON.parse(String(pictures.get('manifest.json')));
  pictures.delete('manifest.json');
  return { manifest, pictures };
}

/** A real PNG of one colour. */
export function pngPicture(width = 64, height = 36, [red, green, blue] = [94, 203, 161]): Buffer {
  // A chunk is length, type, data and CRC. The length counts the data alone, the CRC covers type
  // and data: the 13 bytes of IHDR make a chunk of 25, with the CRC over 17 of them written at
  // offset 21.
  const chunk = (type: string, data: Buffer) => {
    const framed = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)]);
    framed.writeUInt32BE(data.length);
    framed.writeUInt32BE(crc32(framed.subarray(4, -4)), framed.length - 4);
    return framed;
  };
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0]);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Each row starts with filter byte 0, for none, and has three bytes a pixel: at width 64 that is
  // 193 bytes, and 36 rows make 6948 before deflating.
  const row = Buffer.concat([Buffer.alloc(1), Buffer.alloc(width * 3, Buffer.from([red, green, blue]))]);
  return Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(Buffer.alloc(row.length * height, row))),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
