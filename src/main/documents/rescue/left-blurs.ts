// Blurs that the program's end kept from being written wait for the next edit of their SOP. Work that comes back beside
// it has other pictures in it, perhaps new ones, and so gets them written at once.

import path from 'node:path';
import type { StoredManifest } from '../../../shared/manifest.ts';
import type { StepView } from '../../../shared/sop-view.ts';
import { hurrySignal } from '../../gate/running-writes.ts';
import { unlessCancelled } from '../../kit/cancelled.ts';
import { confinedRealFileUnderRoots } from '../../kit/path-confine.ts';
import { digestIn, readDataUri, type SentPicture, writeEditedImage } from '../content/edited-picture.ts';
import { mergeSteps } from '../content/merge-steps.ts';
import { getDocument } from '../content/view.ts';
import type { DocumentsSurroundings } from '../surroundings.ts';
import { blursKeptWith, tagOf } from './at-risk.ts';

const shownFile = (step: StepView) => (step.image_edited ? step.edited_path : step.frame_path) || null;

/**
 * The manifest with its pictures as the editor last showed them; the folder's own stays as it is. A new picture on which
 * the blurs cannot be found again is hidden whole, and the clear one goes to the Recycle Bin.
 */
export async function withLeftBlurs(
  wd: string,
  doc: StoredManifest,
  around: DocumentsSurroundings,
): Promise<StoredManifest> {
  const { files, trash, frameRoots } = around;
  const log = (line: string) => around.log(`[working-rescue] ${line}`);
  const blurs = await blursKeptWith(wd, doc, around);
  if (!blurs || !around.coversLeft) return doc;

  async function load(step: StepView): Promise<Uint8Array> {
    const inline = readDataUri(step.image_data ?? '');
    if (inline) return Buffer.from(inline.base64, 'base64');
    const found = confinedRealFileUnderRoots(path.resolve(wd, shownFile(step) ?? ''), frameRoots());
    if (!found.ok) throw new Error('its file is not there');
    return files.readFile(found.safePath);
  }
  const { steps } = await getDocument({ wd, slug: '', doc }, around.preferences(), files);
  const photos = steps
    .filter((step) => step.image_data || shownFile(step))
    .map((step) => ({ key: step.id, load: () => load(step) }));
  const covers = await unlessCancelled(hurrySignal(), around.coversLeft(blurs, photos));
  if (covers.size === 0) return doc;

  const clear = new Set<string>();
  const storePicture = (picture: SentPicture) => writeEditedImage(wd, picture, around);
  const edits = await Promise.all(
    steps.map(async (step) => {
      const cover = covers.get(step.id);
      if (!cover) return step;
      const inline = readDataUri(step.image_data ?? '');
      const file = inline ? await storePicture(inline) : shownFile(step);
      const isNew = file !== null && digestIn(file) !== null;
      if (cover.hidesAll && !isNew) return step;
      if (cover.hidesAll && file) clear.add(file);
      return { ...step, image_data: `data:image/png;base64,${cover.png.toString('base64')}`, blurred: true };
    }),
  );
  const merged = await mergeSteps(doc, edits, { wd, storePicture, log });
  for (const file of clear) await trash(file);
  if (clear.size > 0) log(`${clear.size} new pictures of ${tagOf(wd)} could not be blurred: moved to the Recycle Bin`);
  return { ...doc, ...merged };
}
